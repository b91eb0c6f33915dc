#include "update/repairs.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <future>

#include "core/constants.h"
#include "core/db.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/groups.h"
#include "storage/owners.h"
#include "support/panel.h"
#include "update/host_setup.h"

namespace zarn::update {
namespace {

using namespace zarn::testing;

constexpr const char* COMMANDS = "/dev/shm/host/commands";  // of the host's stand-ins
constexpr const char* TOOLS = "/usr/local/lib/zarnstorage";

class Repairs : public ::testing::Test {
  protected:
    Repairs() {
        init_db();
        CONFIG.update([](json_object& all) { all.clear(); });
        INSTALL_DIR = folder.path;
        replace_file(COMMANDS, "");
    }
    // What the host was told; questions and the commands of single units are left out.
    static std::string commands() {
        std::string told;
        for (const std::string& line : split(read_file(COMMANDS), "\n"))
            if (!line.empty() && !line.starts_with("systemd-run") &&
                !line.starts_with("systemctl show"))
                told += line + "\n";
        replace_file(COMMANDS, "");
        return told;
    }
    static struct stat status(const std::string& path) { return lstat_of(path).value(); }

    const TempFolder folder;
};

int runs = 0;
std::string counts() {
    runs++;
    return "";
}
std::string fails_once() {
    if (runs++ == 0) throw std::runtime_error("not yet");
    return "a note";
}

TEST_F(Repairs, RunUntilTheyHaveSucceededOnce) {
    CONFIG.set("repairs_done", json_array{"1.0-gone"});
    const std::vector<Repair> repairs{{"2-b", fails_once}, {"2-a", counts}};
    runs = 0;
    run_pending_repairs(repairs);
    EXPECT_EQ(CONFIG.get("repairs_done"), json({"1.0-gone", "2-a"}));
    for (int i = 0; i < 2; i++) run_pending_repairs(repairs);
    EXPECT_EQ(runs, 3);
    const auto saved = db([](Db& d) {
        return d.one("SELECT value FROM settings WHERE key = 'repairs_done'").value()[0].text();
    });
    EXPECT_EQ(saved, R"(["1.0-gone", "2-a", "2-b"])");
}

TEST_F(Repairs, BringTheHostUpToDate) {
    const auto payload = [&](const char* place, const char* name, int version_status) {
        make_folders(folder / place);
        replace_file(folder / place + "/" + name, format("#!/bin/sh\nexit %d\n", version_status),
                     0755);
    };
    make_folders(folder / "deploy");
    run({"cp", "deploy/install-companion", folder / "deploy"});
    payload("deploy/ntp/zarn-ntp-sync.dist", "zarn-ntp-sync", 2);
    std::string failure;
    try {
        repair_infra_refresh();
    } catch (const std::runtime_error& error) {
        failure = error.what();
    }
    EXPECT_TRUE(failure.starts_with("the health watchdog: no payload found at ")) << failure;
    EXPECT_TRUE(is_file("/usr/local/sbin/zarn-ntp-sync"));
    EXPECT_EQ(commands(), "systemctl daemon-reload\n");

    payload("deploy/watchdog/zarn-watchdog.dist", "zarn-watchdog", 0);
    payload("deploy/ntp/zarn-ntp-sync.dist", "more", 0);
    const std::string half_made = std::string(TOOLS) + "/zarn-watchdog.new";  // before a power cut
    make_folders(half_made);
    replace_file(half_made + "/zarn-watchdog", "an old one", 0755);
    std::atomic<bool> done = false;
    auto missed = std::async(std::launch::async, [&] {
        int times = 0;
        while (!done) times += !is_file("/usr/local/sbin/zarn-ntp-sync");
        return times;
    });
    EXPECT_EQ(repair_infra_refresh(), "");
    done = true;
    EXPECT_EQ(missed.get(), 0) << "an old one is there until the new one is";
    EXPECT_EQ(real_path("/usr/local/sbin/zarn-watchdog"),
              std::string(TOOLS) + "/zarn-watchdog/zarn-watchdog");
    EXPECT_EQ(read_file("/usr/local/sbin/zarn-watchdog"), "#!/bin/sh\nexit 0\n");
    EXPECT_TRUE(is_file(std::string(TOOLS) + "/zarn-ntp-sync/more"));
    EXPECT_EQ(list_folder(TOOLS).size(), 2u);
    EXPECT_EQ(commands(), "systemctl daemon-reload\n");
    payload("deploy/watchdog/zarn-watchdog.dist", "zarn-watchdog", 3);
    EXPECT_THROW(repair_infra_refresh(), std::runtime_error);
}

// A package may lack its server today.
TEST_F(Repairs, SetUpTheHostUntilItHasEverything) {
    const std::string deploy = join_path(folder.path, "deploy"), to_do = join_path(deploy, "to-do");
    make_folders(deploy);
    replace_file(to_do, "");
    for (const std::string failing : {"install-packages", "set-up-host", "none"}) {
        for (const std::string script : {"install-packages", "set-up-host"})
            replace_file(join_path(deploy, script),
                         script == failing ? "#!/bin/false\n" : "#!/bin/true\n", 0755);
        set_up_host();
        EXPECT_EQ(exists(to_do), failing != "none") << failing;
    }
}

TEST_F(Repairs, GiveTenantsTimeWhoseFilesCountMoreThanBefore) {
    constexpr int64_t HALF = GB / 2;
    json_object users{{"boss", {{"role", "admin"}, {"quota_gb", 1}}}};
    const auto tenant = [&](const std::string& name, int quota, int64_t home, int64_t vault) {
        users[name] = {{"role", "tenant"}, {"quota_gb", quota}};
        for (const auto& [place, size] : {std::pair{name, home}, {name + ".vault", vault}}) {
            make_folders(join_path(STORAGE_ROOT, place));
            const std::string file = join_path(STORAGE_ROOT, place + "/data");
            replace_file(file, "");
            ASSERT_EQ(::truncate(file.c_str(), size), 0);
        }
    };
    tenant("full", 1, GB, 1);
    tenant("over", 1, GB + 1, 1);
    tenant("fits", 1, HALF, HALF);
    tenant("free", 0, GB, GB);
    CONFIG.update([&](json_object& all) {
        all = {{"web_users", users}, {"quota_grace_days", 7}, {"quota_vault_notice", "kept"}};
    });
    replace_file(FSTAB, format("UUID=0 %s ext4 nofail 0 0\n", STORAGE_ROOT));
    EXPECT_THROW(repair_vault_quota_notice(), OsError) << "its disk comes later";
    replace_file(FSTAB, "");
    repair_vault_quota_notice();
    EXPECT_EQ(CONFIG.get("quota_vault_notice"), json({"full"}));
    const json saved = CONFIG.get("web_users");
    EXPECT_NEAR(real_of(member(member(saved, "full"), "quota_grace_until")), now() + 604800, 60);
    EXPECT_TRUE(member(member(saved, "over"), "quota_grace_until").is_null());

    // And so do those whose small files count more than before.
    tenant("small", 1, 1, 1);
    tenant("large", 1, 1, 200'000);
    for (const char* name : {"small", "large"}) users[name].as_object()["quota_gb"] = 0.0001;
    for (int i = 0; i < 50; i++) make_folders(join_path(STORAGE_ROOT, format("small/%d", i)));
    CONFIG.set("web_users", users);
    CONFIG.set("quota_grace_days", 0);
    repair_small_files();
    const json after = CONFIG.get("web_users");
    EXPECT_NEAR(real_of(member(member(after, "small"), "quota_grace_until")), now() + 604800, 60);
    EXPECT_TRUE(member(member(after, "large"), "quota_grace_until").is_null());
}

}  // namespace
}  // namespace zarn::update
