#include "core/constants.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/files.h"

namespace zarn {
namespace {

namespace fs = std::filesystem;

TEST(Constants, PatternsMatchWholeTexts) {
    const std::string label63(63, 'a');
    const std::string longest =
        label63 + "." + label63 + "." + label63 + "." + std::string(58, 'a');
    struct Case {
        const char* name;
        const Pattern& pattern;
        std::vector<std::string> good, bad;
    };
    for (const auto& [name, pattern, good, bad] : std::vector<Case>{
             {"user name",
              USERNAME_RE,
              {"a", "_", "al-ice_9", std::string(32, 'a')},
              {"", "9a", "-a", "Alice", "a.b", "a\n", "ă", std::string(33, 'a')}},
             {"folder",
              FOLDER_RE,
              {"a", "9", "My files", "a..b_-c", std::string(64, 'a')},
              {"", ".", "..", " a", "_a", "a/b", "a\n", std::string("a\0b", 3),
               std::string(65, 'a')}},
             {"job",
              JOB_NAME_RE,
              {"Nightly 1", std::string(48, 'a')},
              {"", "-a", std::string(49, 'a')}},
             {"address",
              EMAIL_RE,
              {"a@b.c", "ă.b+c@d..e", "a@.b.c", "a-@b.c"},
              {"", "a", "@b.c", "-a@b.c", "a@b", "a@.b", "a@b.", "a@b@c.d", "a b@c.d", "a@b.c\n",
               "a\u00a0@b.c", "a'@b.c", "a\"@b.c", "a`@b.c", "<a@b.c>", "a=@b.c"}},
             {"host",
              HOSTNAME_RE,
              {"a.bc", "x-1.Example.COM", longest + ".aa"},
              {"", "a", "a.b", "a.b1", "a..bc", ".a.bc", "a.bc.", "-a.bc", "a-.bc", "a_b.cd",
               "1.2.3.4", label63 + "a.bc", longest + ".aaa", "a.bc\n"}},
             {"datastore",
              DS_RE,
              {"datastore1", "datastore007"},
              {"datastore", "Datastore1", "datastore1a", "datastore-1", "datastore1\n",
               "adatastore1"}},
         }) {
        for (const auto& text : good) EXPECT_TRUE(pattern.matches(text)) << name << ": " << text;
        for (const auto& text : bad) EXPECT_FALSE(pattern.matches(text)) << name << ": " << text;
    }
}

class Environment : public ::testing::Test {
  protected:
    void set(const char* name, const std::string& value) {
        if (!before_.contains(name))
            before_[name] = getenv(name) ? std::optional(getenv(name)) : std::nullopt;
        setenv(name, value.c_str(), 1);
    }
    ~Environment() override {
        for (auto& [name, value] : before_)
            value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
        read_environment();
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
    for (auto port : {"", "http", "80 80"}) {
        set("ZARN_BIND_PORT", port);
        EXPECT_THROW(read_environment(), ValueError) << port;
    }
}

TEST_F(Environment, OnlyTheUploadFolderItselfIsPrivate) {
    set("ZARN_UPLOAD_TMP", folder + "/new/uploads");
    read_environment();
    EXPECT_EQ(fs::status(folder + "/new/uploads").permissions(), fs::perms(0700));
    EXPECT_EQ(fs::status(folder + "/new").permissions(), fs::perms(0755));
    EXPECT_EQ(spool_folder(), folder + "/new/uploads");

    set("ZARN_UPLOAD_TMP", "/proc/no-folder-can-be-made-here");
    EXPECT_NO_THROW(read_environment());
    EXPECT_NE(spool_folder(), UPLOAD_TMP);
}

}  // namespace
}  // namespace zarn
