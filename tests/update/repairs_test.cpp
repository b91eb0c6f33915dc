/*
 * Runs the work that follows an update: repairs that are recorded once they succeed, the script
 * that installs a companion program, the set-up of the host, and the extra time for tenants whose
 * storage is now counted differently. The tests work on the real settings, database and system
 * folders, so they need a host of their own. Settings are cleared before each test, and
 * INSTALL_DIR leads to a temporary folder. What must survive a failure is checked by failing first
 * and then trying again.
 */
#include "update/repairs.h"

#include <gtest/gtest.h>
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
#include "support/panel.h"
#include "update/host_setup.h"

namespace zarn::update {
namespace {

using namespace zarn::testing;

constexpr const char* TOOLS = "/usr/local/lib/zarnstorage";

class Repairs : public ::testing::Test {
  protected:
    Repairs() {
        init_db();
        CONFIG.update([](json_object& all) { all.clear(); });
        INSTALL_DIR = folder.path;
    }
    const TempFolder folder;
};

int runs = 0;
void counts() {
    runs++;
}
// Throws only while the counter is still 0, so it has to be the first repair in the list to fail.
void fails_once() {
    if (runs++ == 0) throw std::runtime_error("not yet");
}

TEST_F(Repairs, RunUntilTheyHaveSucceededOnce) {
    CONFIG.set("repairs_done", json_array{"1.0-gone"});
    const std::vector<Repair> repairs{{"2-b", fails_once}, {"2-a", counts}};
    runs = 0;
    // One failure doesn't hold up the repairs behind it: 2-b throws, 2-a still runs and is
    // recorded. The next pass runs 2-b alone and the last one nothing, which makes 2 + 1 + 0 = 3
    // runs. A name that no longer belongs to a repair stays in the list.
    run_pending_repairs(repairs);
    EXPECT_EQ(CONFIG.get("repairs_done"), json({"1.0-gone", "2-a"}));
    for (int i = 0; i < 2; i++) run_pending_repairs(repairs);
    EXPECT_EQ(runs, 3);
    // Asks the database itself, because the settings could answer from memory.
    const auto saved = db([](Db& d) {
        return d.one("SELECT value FROM settings WHERE key = 'repairs_done'").value()[0].text();
    });
    EXPECT_EQ(saved, R"(["1.0-gone", "2-a", "2-b"])");
}

TEST_F(Repairs, ExchangeACompanionWithoutAGap) {
    const std::string payload = folder / "zarn-watchdog.dist", script = payload + "/zarn-watchdog",
                      command = "/usr/local/sbin/zarn-watchdog",
                      half_made = std::string(TOOLS) + "/zarn-watchdog.new";  // before a power cut
    make_folders(payload);
    const auto install = [&](const std::string& text) {
        // A script that is only a comment ends with status 0 and passes for a program that runs.
        // "exit 3" doesn't.
        replace_file(script, "#!/bin/sh\n" + text, 0755);
        return run({"deploy/install-companion", payload}).ok();
    };
    EXPECT_TRUE(install("# first"));
    make_folders(half_made);
    // A leftover with an old program in it must neither stop the next installation nor end up in
    // its result.
    replace_file(half_made + "/zarn-watchdog", "an old one", 0755);
    std::atomic<bool> done = false;
    // Looks for the command without a pause during the whole second installation and counts the
    // times it wasn't there.
    auto missed = std::async(std::launch::async, [&] {
        int times = 0;
        while (!done) times += !is_file(command);
        return times;
    });
    replace_file(payload + "/more", "");
    EXPECT_TRUE(install("# second"));
    // The loop ends only on this flag, so it must be set before get() waits for the count.
    done = true;
    EXPECT_EQ(missed.get(), 0) << "an old one is there until the new one is";
    EXPECT_FALSE(install("exit 3")) << "it doesn't run here";
    // The command is a link into the tools folder. It still leads to the second version after the
    // third was refused, and the files beside the program have come along.
    EXPECT_EQ(real_path(command), std::string(TOOLS) + "/zarn-watchdog/zarn-watchdog");
    EXPECT_EQ(read_file(command), "#!/bin/sh\n# second");
    EXPECT_TRUE(is_file(std::string(TOOLS) + "/zarn-watchdog/more"));
}

// A package may lack its server today.
TEST_F(Repairs, SetUpTheHostUntilItHasEverything) {
    const std::string deploy = join_path(folder.path, "deploy"), to_do = join_path(deploy, "to-do");
    make_folders(deploy);
    replace_file(to_do, "");
    // The to-do file isn't written again between rounds. It must outlast a failure of either
    // script and go only in the round where both succeed.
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
    // Makes a tenant with one file at home and one in the vault. Truncating to a size makes files
    // with holes, so gigabytes take hardly any room.
    const auto tenant = [&](const std::string& name, int quota, int64_t home, int64_t vault) {
        users[name] = {{"role", "tenant"}, {"quota_gb", quota}};
        for (const auto& [place, size] : {std::pair{name, home}, {name + ".vault", vault}}) {
            make_folders(join_path(STORAGE_ROOT, place));
            const std::string file = join_path(STORAGE_ROOT, place + "/data");
            replace_file(file, "");
            ASSERT_EQ(::truncate(file.c_str(), size), 0);
        }
    };
    // Only "full" fitted before and doesn't now: its home is exactly 1 GB, and the vault adds a
    // byte. "over" was too large by its home alone, "fits" comes to exactly 1 GB, and a quota of 0
    // sets no limit.
    tenant("full", 1, GB, 1);
    tenant("over", 1, GB + 1, 1);
    tenant("fits", 1, HALF, HALF);
    tenant("free", 0, GB, GB);
    CONFIG.update([&](json_object& all) {
        all = {{"web_users", users}, {"quota_grace_days", 7}, {"quota_vault_notice", "kept"}};
    });
    // The storage has a disk of its own in this table, but it isn't mounted. Counting now would
    // find the wrong files, so the repair must throw instead of passing for done.
    replace_file(FSTAB, format("UUID=0 %s ext4 nofail 0 0\n", STORAGE_ROOT));
    EXPECT_THROW(repair_vault_quota_notice(), OsError) << "its disk comes later";
    replace_file(FSTAB, "");
    repair_vault_quota_notice();
    EXPECT_EQ(CONFIG.get("quota_vault_notice"), json({"full"}));
    const json saved = CONFIG.get("web_users");
    // 604800 seconds are the 7 days set above. The minute of tolerance covers the run of the test.
    EXPECT_NEAR(real_of(member(member(saved, "full"), "quota_grace_until")), now() + 604800, 60);
    EXPECT_TRUE(member(member(saved, "over"), "quota_grace_until").is_null());

    // And so do those whose small files count more than before.
    tenant("small", 1, 1, 1);
    tenant("large", 1, 1, 200'000);
    // The helper takes whole gigabytes only, so the tiny quota is set afterwards. "small" has two
    // bytes and exceeds it only because its 50 folders count as well. "large" has 200,000 bytes
    // and was over the quota before.
    for (const char* name : {"small", "large"}) users[name].as_object()["quota_gb"] = 0.0001;
    for (int i = 0; i < 50; i++) make_folders(join_path(STORAGE_ROOT, format("small/%d", i)));
    CONFIG.set("web_users", users);
    // Even with no days of grace set, this repair gives a week.
    CONFIG.set("quota_grace_days", 0);
    repair_small_files();
    const json after = CONFIG.get("web_users");
    EXPECT_NEAR(real_of(member(member(after, "small"), "quota_grace_until")), now() + 604800, 60);
    EXPECT_TRUE(member(member(after, "large"), "quota_grace_until").is_null());
}

}  // namespace
}  // namespace zarn::update
