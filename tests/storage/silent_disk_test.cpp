// A disk that fails, or the server behind it, can keep whoever looks at it waiting for ever. Nobody
// else's pages may wait with him.
#include "platform/silent_disks.h"

#include <gtest/gtest.h>

#include <future>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/router.h"
#include "platform/text.h"
#include "routes.h"
#include "storage/datastores.h"
#include "storage/quota.h"
#include "storage/sizes.h"
#include "storage/usage.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::storage {
namespace {

using testing::DeadServer;
using testing::watch_disks_for;

// Gives each test two homes with files of 5 and 7 bytes, so that a sum tells whose files were
// counted. The tests then let a disk fall silent with DeadServer and move the watch over the disks
// on by a number of seconds, without waiting that long.
struct SilentDisks : ::testing::Test {
    static void SetUpTestSuite() { install(panel("secret")); }
    void SetUp() override {
        remove_tree(STORAGE_ROOT);
        for (const char* name : {"alice", "bob"}) make_folders(at(name));
        CONFIG.update([](json_object& all) {
            all = {{"web_users", {{"alice", {{"role", "tenant"}}}, {"bob", {{"role", "tenant"}}}}}};
        });
        replace_file(at("alice/a"), "12345");
        replace_file(at("bob/b"), "1234567");
        // The files were replaced without telling the counts, and sizes from an earlier test may
        // still be remembered.
        count_again(STORAGE_ROOT);
    }
    static std::string at(const std::string& path) { return join_path(STORAGE_ROOT, path); }
};

// Whoever updates the panel while one fails would wait for ever for its sign-in page.
// It comes first: once time has passed, short waits are long.
TEST_F(SilentDisks, AreKnownBeforeThePanelStarts) {
    // Declared before the future, so it goes after it: the destructor of a future from std::async
    // waits for its task, and the start has to end while the disk is still silent.
    const DeadServer disk(STORAGE_ROOT);
    const auto start = std::async(std::launch::async, [] {
        wait_for_disks({STORAGE_ROOT});
        make_upload_folder();
    });
    // One real second has passed and the start still waits, as it should. The 61 seconds below are
    // then enough for it to give up.
    EXPECT_EQ(start.wait_for(std::chrono::seconds(1)), std::future_status::timeout)
        << "a drive may need that long to wake up";
    testing::pass_time(61);
    EXPECT_EQ(start.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // Sets the clock back, as the tests that follow share it.
    testing::pass_time(-61);
}

TEST_F(SilentDisks, StopNobodyElse) {
    // Counted while the disk still answers. This is the figure that is known later, when nobody
    // can count any more.
    EXPECT_EQ(usage_of(at("bob")).bytes, 7u);
    std::vector<std::future<std::string>> pages;  // they end before this does, with the disk
    std::optional<DeadServer> disk(at("bob"));
    // Does what a page does: count all, list the folders and name the missing disks, in a thread
    // of its own since it may get stuck. The patience is copied, while the list of pages is shared
    // and is changed by this thread alone.
    const auto visit = [&](Patience patience) {
        pages.push_back(std::async(std::launch::async, [=] {
            const Owners owners;
            std::string shown = format("%d ", usage_of(STORAGE_ROOT, patience).bytes);
            for (const json& folder : list_folders(owners, STORAGE_ROOT))
                shown +=
                    text_of(member(folder, "name")) + "=" + text_of(member(folder, "size")) + " ";
            return shown + join(missing_disks(), " ");
        }));
    };
    visit(AN_HOUR);  // the one who finds out
    visit(AN_HOUR);  // and one who waits for what he counts
    // After 50 seconds the disk is still given time; 15 more make 65, and then it counts as
    // silent.
    watch_disks_for(50);
    EXPECT_FALSE(is_on_silent_disk(at("bob"))) << "a drive may need that long to empty its cache";
    watch_disks_for(15);
    // This visitor comes when the silence is already known, and must not have to find it out
    // again.
    visit({});
    for (auto& page : pages)
        ASSERT_EQ(page.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // The total is 5, as bob's 7 bytes are left out, and his size is a dash instead of a number.
    // Alice's 5 bytes show as 4.0 KB because a file takes up a whole block.
    EXPECT_EQ(pages.back().get(), "5 alice=4.0 KB bob=— " + at("bob"));
    EXPECT_EQ(usage_of(at("bob")).bytes, 7u) << "as far as anybody knows";
    EXPECT_TRUE(is_away(at("bob")));
    EXPECT_THROW(require_disk(at("bob/new")), OsError);
    // The path is worked out without waiting for the silent disk, even with ".." in it.
    EXPECT_EQ(real_path(at("bob/../bob/x")), at("bob/x"));
    EXPECT_TRUE(run({"echo", at("bob")}).ok()) << "programs must still be told to unmount it";

    // The disk answers again, and five seconds of watching are enough to notice. It also lets
    // threads that are still stuck on it end before the futures wait for them.
    disk.reset();
    watch_disks_for(5);
    EXPECT_FALSE(is_away(at("bob")));
}

// Each entry may take a minute, and then comes the next one.
TEST_F(SilentDisks, MayStillAnswerNowAndThen) {
    make_folders(at("carol"));
    // Bob's home is counted and then marked for a new count, so an old figure exists that is no
    // longer current. Carol's was never counted at all.
    EXPECT_EQ(usage_of(at("bob")).bytes, 7u);
    count_again(at("bob"));
    std::vector<std::future<Usage>> pages;
    const DeadServer first(at("bob")), second(at("carol"));
    // Each page asks for carol's silent disk first and then for its own folder; index 1 is the
    // answer for the latter.
    for (const char* name : {"bob", "carol", "alice"})
        pages.push_back(std::async(std::launch::async, [=] {
            return usage_of({at("carol"), at(name)}, AN_HOUR)[1];
        }));
    // No patience is given here, so an old figure won't do: it has to fail rather than let
    // somebody decide on 7 bytes that may be wrong.
    const auto decision = std::async(
        std::launch::async, [] { EXPECT_THROW(usage_of(at("bob")), OsError) << "nobody knows"; });
    // Gives the threads real time to get stuck on the disks before the watch moves on.
    usleep(100'000);
    watch_disks_for(10);
    for (auto& page : pages)
        ASSERT_EQ(page.wait_for(std::chrono::seconds(1)), std::future_status::ready);
    // With an hour of patience the old 7 bytes are good enough. Carol has no old figure, so hers
    // is marked as not known, and alice's disk answers as usual.
    EXPECT_EQ(pages[0].get().bytes, 7u);
    EXPECT_FALSE(pages[1].get().known);
    EXPECT_EQ(pages[2].get().bytes, 5u);
    // Pages give up sooner than decisions: after the same 10 seconds this one still waits, and it
    // ends within the 30 that follow below.
    EXPECT_EQ(decision.wait_for(std::chrono::seconds(0)), std::future_status::timeout)
        << "a drive may need that long to wake up";
    CONFIG.update([](json_object& all) {
        all["quota_vault_notice"] = {"carol"};
        all["web_users"].get_object()["carol"] = {{"role", "tenant"}, {"quota_gb", 1}};
    });
    // Carol's home lies on a silent disk, and the notice about her must still come out instead of
    // hanging.
    auto notice = std::async(std::launch::async, quota_vault_alert);
    usleep(100'000);
    watch_disks_for(30);
    ASSERT_EQ(notice.wait_for(std::chrono::seconds(1)), std::future_status::ready);
    EXPECT_EQ(notice.get(), std::vector<std::string>{"carol"});
    ASSERT_EQ(decision.wait_for(std::chrono::seconds(1)), std::future_status::ready);
}

TEST_F(SilentDisks, CanBeTheWholeStorage) {
    const DeadServer disk(STORAGE_ROOT);
    watch_disks_for(65);
    EXPECT_EQ(missing_disks(), std::vector{STORAGE_ROOT});
    // An empty list is the right answer for a page here, where waiting would block everybody.
    EXPECT_EQ(list_folders(Owners(), STORAGE_ROOT).size(), 0u);
    EXPECT_NO_THROW(usage_of_user("alice"));
    EXPECT_EQ(text_of(storage_usage(STORAGE_ROOT)["used"]), "—");
}

TEST_F(SilentDisks, KeepNoPanelFromStarting) {
    zarn::testing::Panel panel;
    // The panel has to be down before the disk falls silent, so that it meets the silence while it
    // starts. The disk is declared after the panel and so answers again before the panel is taken
    // down.
    panel.kill();
    const std::string datastore = panel.storage + "/datastore1";
    make_folders(datastore);
    const DeadServer disk(datastore);
    EXPECT_NO_THROW(panel.start());
}

// What is in memory can be read all the same, as the top of a disk always is.
TEST_F(SilentDisks, AreThoseThatGetNothingDone) {
    // Runs a script in /dev/shm, where the relative names below belong. With -e bash stops at the
    // first command that fails, and its message then ends the test.
    const auto sh = [&](const std::string& script) {
        const auto result = run({"bash", "-ec", script}, {.folder = "/dev/shm"});
        if (!result.ok()) throw std::runtime_error(script + "\n" + result.err);
        return trim(result.out);
    };
    // "%s" is filled in by format, while $1 and $2 are the file and the folder that "set" puts
    // there first. The script prints the loop device, which the cleanup and blkdiscard need.
    const std::string add =
        "truncate -s %s $1; disk=$(losetup -f --show $1); /dev/shm/host/real/mkfs.ext4 -q $disk; "
        "mkdir -p $2; mount $disk $2; echo $disk";
    const auto drive = [&](const char* size, const std::string& file, const std::string& folder) {
        return sh(format("set %s %s; ", file, folder) + format(add, size));
    };
    // A drive within a drive: while the outer one is frozen, the inner one can't write.
    const std::string outer = drive("80M", "outer.disk", "outer");
    // The file behind this drive lies on the outer one, so freezing "outer" holds up whatever the
    // inner drive has to write.
    const std::string inner = drive("20M", "outer/inner.disk", at("bob"));
    // More than a minute without any work must not look like silence.
    watch_disks_for(70);
    EXPECT_FALSE(is_away(at("bob")));
    // Drives are told once a week what is free on them, and may do nothing else meanwhile.
    for (int look = 0; look < 15; look++) {
        sh("fsfreeze -f outer");
        // Each look takes the next 64 KB, from 18 MB on, so no range comes twice. The last one
        // ends 960 KB further, still within the 20 MB of the drive.
        auto discard = std::async(std::launch::async, [&] {
            return run({"blkdiscard", "-f", "-o", std::to_string((18 << 20) + look * 65536), "-l",
                        "65536", inner})
                .ok();
        });
        // Time for blkdiscard to reach the frozen drive before the watch looks.
        usleep(200'000);
        watch_disks_for(0);
        sh("fsfreeze -u outer");
        EXPECT_TRUE(discard.get());
    }
    EXPECT_FALSE(is_away(at("bob")));
    sh("fsfreeze -f outer");
    {
        // Without fsync dd could end with its data still in memory, and no write would be waiting
        // on the drive.
        const auto backup = std::async(std::launch::async, [&] {
            return run(
                {"dd", "if=/dev/zero", "of=" + at("bob/new"), "bs=1M", "count=1", "conv=fsync"});
        });
        sleep(1);
        watch_disks_for(70);
        EXPECT_TRUE(is_away(at("bob")));
        EXPECT_FALSE(is_away(at("alice")));
        // Has to come before the block ends: there the future waits for dd, which can't finish
        // while the outer drive is frozen.
        sh("fsfreeze -u outer");
    }
    watch_disks_for(5);
    EXPECT_FALSE(is_away(at("bob")));
    // The inner drive goes first, as its file keeps the outer one in use.
    sh(format("umount %s; losetup -d %s; umount outer; losetup -d %s; rm -r outer*", at("bob"),
              inner, outer));
}

}  // namespace
}  // namespace zarn::storage
