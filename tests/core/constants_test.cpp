/*
 * Checks how environment variables become the global folders, port and flags, and how the upload
 * folder is made from them. A test sets variables, calls read_environment, and only then looks at
 * the globals or calls make_upload_folder. Since the globals are shared by the whole process, the
 * fixture's destructor restores the variables and derives everything anew.
 */
#include "core/constants.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/files.h"
#include "platform/publish.h"

namespace zarn {
namespace {

namespace fs = std::filesystem;

class Environment : public ::testing::Test {
  protected:
    // Only the first call for a name records the old value, so the loop over five bad ports still
    // restores the one from before the test.
    void set(const char* name, const std::string& value) {
        if (!before_.contains(name))
            before_[name] = getenv(name) ? std::optional(getenv(name)) : std::nullopt;
        setenv(name, value.c_str(), 1);
    }
    ~Environment() override {
        for (auto& [name, value] : before_)
            value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
        // Must follow the restoring above, or the globals would keep pointing into the folder that
        // is removed next.
        read_environment();
        make_upload_folder();
        fs::remove_all(folder);
    }
    const std::string folder = DATA_DIR + "/environment";

  private:
    std::map<std::string, std::optional<std::string>> before_;
};

TEST_F(Environment, DecidesFoldersAndPorts) {
    set("ZARN_STORAGE_ROOT", folder + "/storage/");
    set("QUENLO_DIR", folder + "/data");
    set("ZARN_BIND_PORT", " 9000\n");
    set("ZARN_NO_UPDATE", "true");
    read_environment();
    EXPECT_EQ(STORAGE_ROOT, folder + "/storage");
    EXPECT_EQ(UPLOAD_TMP, folder + "/storage/.zarn-tmp");
    EXPECT_EQ(JOBS_TMP, folder + "/storage/.zarn-jobs");
    EXPECT_EQ(DB_FILE, folder + "/data/app.db");
    EXPECT_FALSE(fs::exists(DATA_DIR));
    EXPECT_EQ(BIND_PORT, 9000);
    EXPECT_TRUE(PUBLIC_DL_RESERVED.contains(9000));
    EXPECT_FALSE(PUBLIC_DL_RESERVED.contains(8000));
    EXPECT_FALSE(UPDATE_DISABLED);
    EXPECT_TRUE(fs::exists(INSTALL_DIR + "/" + base_name(real_path("/proc/self/exe"))));

    set("ZARN_NO_UPDATE", "1");
    read_environment();
    EXPECT_TRUE(UPDATE_DISABLED);
    // 70000 is a number, yet above 65535, the highest port.
    for (const std::string port : {"", "http", "80 80", "70000", "-1"}) {
        set("ZARN_BIND_PORT", port);
        try {
            read_environment();
            ADD_FAILURE() << port;
        } catch (const ValueError& error) {
            EXPECT_EQ(error.what(), "ZARN_BIND_PORT is no port: '" + port + "'");
        }
    }
}

TEST_F(Environment, OnlyTheUploadFolderItselfIsPrivate) {
    set("ZARN_UPLOAD_TMP", folder + "/new/uploads");
    read_environment();
    make_upload_folder();
    EXPECT_EQ(fs::status(folder + "/new/uploads").permissions(), fs::perms(0700));
    EXPECT_EQ(fs::status(folder + "/new").permissions(), fs::perms(0755));
    EXPECT_EQ(real_path(spool_folder().path()), folder + "/new/uploads");

    set("ZARN_UPLOAD_TMP", "/proc/no-folder-can-be-made-here");
    // Not even root can make folders in /proc, so the spool folder has to be somewhere else.
    read_environment();
    EXPECT_NO_THROW(make_upload_folder());
    EXPECT_NE(real_path(spool_folder().path()), UPLOAD_TMP);
}

}  // namespace
}  // namespace zarn
