// What lies in the storage, what is on its way there, and how both keep within a quota.
#include "storage/usage.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/publish.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/vault_names.h"
#include "support/trouble.h"

namespace zarn::storage {
namespace {

// The unit in which room is counted: a file takes whole blocks, and an empty file or a folder
// still takes one. Quotas in these tests are multiples of it where they have to fit exactly.
constexpr size_t BLOCK = 4096;

// Gives each test an empty home for alice and ways to fill it, either behind the panel's back with
// file() or as an upload does with store().
struct Usages : ::testing::Test {
    void SetUp() override {
        remove_tree(STORAGE_ROOT);
        make_folders(at("alice"));
        count_again(STORAGE_ROOT);  // what an earlier test counted may still be young
    }
    static std::string at(const std::string& path) { return join_path(STORAGE_ROOT, path); }
    // Writes without telling the counts, like somebody who comes over FTP. Tests that mean the
    // panel call count_stored or its kin afterwards.
    static void file(const std::string& path, size_t bytes) {
        make_folders(parent_path(at(path)));
        replace_file(at(path), std::string(bytes, 'x'));
    }
    // The setting is in GB, so a quota of a few blocks becomes a small fraction. All other
    // settings are dropped.
    static void alice_may_store(double bytes) {
        CONFIG.update([&](json_object& all) {
            all = {
                {"web_users", {{"alice", {{"role", "tenant"}, {"quota_gb", bytes / double(GB)}}}}}};
        });
    }
    // As an upload does it.
    static bool store(const std::string& name, size_t bytes) {
        // The reservation lasts until store() returns, past the writing and the counting. If it
        // ended before count_stored, another upload could be given the same room in between.
        Reservation room = room_for("alice");
        if (!room.reserve(Room::of_file(bytes))) return false;
        file("alice/" + name, bytes);
        count_stored(at("alice"), TreeSize::of_file(bytes));
        return true;
    }
};

TEST_F(Usages, CountHomesAndVaultsButNoCopies) {
    alice_may_store(0);
    file("alice/a", 10);
    file("alice/deep/b.rk", 5);
    file("alice.vault/c", 100);
    file("alice.vault/c.rk", 100);  // its passphrase is being changed
    // Whoever gives a copy that is on its way another name can store in it.
    file("alice/.tmp-1/d", 20);
    ASSERT_EQ(::chmod(at("alice/.tmp-1").c_str(), 0700), 0);
    // 10 + 5 + 20 in the home and 100 in the vault make 135. The "c.rk" in the vault is left out
    // as a copy of the "c" beside it, while "b.rk" has no "b" beside it and counts as a file.
    const Usage usage = usage_of_user("alice");
    EXPECT_EQ(usage.bytes, 135u);
    EXPECT_EQ(usage_of(at("alice")).files, 3u);
    // The folder "deep" holds 5 bytes and the home 35 with it, which makes the 40. The path that
    // doesn't exist adds nothing and causes no error.
    const auto parts = usage_of({at("alice/deep"), at("alice"), at("none"), at("alice/a")});
    EXPECT_EQ(parts[0].bytes + parts[1].bytes + parts[2].bytes + parts[3].bytes, 40u);

    // An empty name must not turn into the storage root, or one person would be shown what
    // everybody has.
    EXPECT_THROW(usage_of_user(""), ValueError);
    EXPECT_THROW(usage_of(vault_dir_for("")), ValueError);
    // A path handed to the system ends at a NUL, so this jail would there read as the storage
    // root.
    EXPECT_THROW(safe_subpath("", at(std::string(1, '\0'))), ValueError);
}

TEST_F(Usages, TellWhatWasThereWhenTheyWereAskedFor) {
    // Many folders make a count last long enough for files to arrive while it runs.
    for (int i = 0; i < 300; i++) make_folders(at("alice/old/" + std::to_string(i)));
    std::atomic<uint64_t> written = 0;
    std::vector<std::thread> writers;
    for (int i = 0; i < 8; i++)
        writers.emplace_back([&, i] {
            for (int j = 0; j < 20; j++) {
                file("alice/new/" + std::to_string(i) + "/" + std::to_string(j), 1);
                // The number goes up once the file is in place, so at least that many bytes exist
                // before the question is asked. An answer from a count that another thread began
                // earlier may have missed them and must not be passed on.
                const uint64_t least = ++written;
                EXPECT_GE(usage_of_user("alice").bytes, least);
            }
        });
    for (auto& writer : writers) writer.join();
    // 8 writers with 20 files of one byte each.
    EXPECT_EQ(usage_of_user("alice").bytes, 160u);
}

// However long a busy host takes for it: an administrator may have freed an account over SSH.
TEST_F(Usages, ShowSmallFoldersAsTheyAre) {
    for (int i = 0; i < 50; i++) make_folders(at("alice/" + std::to_string(i)));
    for (size_t size = 1; size < 20; size++) {
        file("alice/a", size - 1);
        EXPECT_EQ(usage_of(at("alice")).bytes, size - 1);
        file("alice/a", size);
        // The change came past the panel a few milliseconds ago, and yet even a caller with an
        // hour of patience gets the new size: a count that was quick to make isn't kept for long.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(usage_of(at("alice"), AN_HOUR).bytes, size);
    }
}

// A large folder isn't counted again for every page, and still shows what the panel did.
TEST_F(Usages, StayTrueWhileTheyAreYoung) {
    make_folders(at("alice/many"));
    // So many files that the count is worth keeping. They are empty, so any bytes seen later come
    // from the files named below.
    for (int i = 0; i < 20'000; i++)
        open_file(at("alice/many/" + std::to_string(i)), O_CREAT | O_WRONLY);
    EXPECT_EQ(usage_of(at("alice")).bytes, 0u);
    file("alice/many/new", 7);
    count_stored(at("alice/many"), TreeSize::of_file(7));
    EXPECT_EQ(usage_of(at("alice"), AN_HOUR).bytes, 7u);
    EXPECT_EQ(usage_of(at("alice")).bytes, 7u);
    // Counted as empty before the folder is moved there, so count_moved has to replace a figure
    // that is already known.
    EXPECT_EQ(usage_of(at("bob")).bytes, 0u);
    ASSERT_TRUE(move_to(at("alice/many"), at("bob")));
    count_moved(at("alice/many"), at("bob"));
    EXPECT_EQ(usage_of(at("bob"), AN_HOUR).bytes, 7u);
    EXPECT_EQ(usage_of(at("alice"), AN_HOUR).files, 0u);
    file("alice/photo", 5);
    ASSERT_TRUE(move_to(at("alice/photo"), at("bob/photo")));
    // Nobody counted the photo when it was written, so its size is handed over with the move. Bob
    // then has 7 + 5 = 12 bytes.
    const TreeSize photo = TreeSize::of_file(5);
    count_moved(at("alice/photo"), at("bob/photo"), &photo);
    EXPECT_EQ(usage_of(at("bob"), AN_HOUR).bytes, 12u);
    remove_file(at("bob/photo"));
    count_removed(at("bob/photo"), photo);
    remove_file(at("bob/new"));
    count_removed(at("bob/new"), TreeSize::of_file(7));
    EXPECT_EQ(usage_of(at("bob"), AN_HOUR).bytes, 0u);
    EXPECT_EQ(usage_of({at("alice"), at("bob")})[1].files, 20'000u);
    // Nobody has seen it yet, as it came past the panel.
    file("alice/backup", 9);
    // The count of alice's home never held these 9 bytes. Taking them off must stop at 0, as an
    // unsigned number would wrap round to a huge one.
    remove_file(at("alice/backup"));
    count_removed(at("alice/backup"), TreeSize::of_file(9));
    EXPECT_EQ(usage_of({at("alice"), at("bob")}, AN_HOUR)[0].bytes, 0u);
    remove_tree(at("bob"));
    count_again(at("bob"));
    EXPECT_EQ(usage_of(at("bob"), AN_HOUR).files, 0u);

    file("alice/backup", 9);  // past the panel, over FTP: noticed after a while
    // After an hour the remembered figure is too old even for the most patient caller here, and
    // the folder is counted again.
    zarn::testing::pass_time(3600);
    EXPECT_EQ(usage_of(at("alice"), AN_HOUR).bytes, 9u);
}

TEST_F(Usages, FitExactlyAndBackupsOverFtpCount) {
    alice_may_store(10 * BLOCK);
    file("alice/a", 3 * BLOCK);
    file("alice.vault/b", 2 * BLOCK);
    // Home and vault together use 3 + 2 = 5 of the 10 blocks. Filling the other 5 exactly is
    // allowed, one byte more isn't.
    EXPECT_FALSE(quota_would_exceed("alice", Room::exactly(5 * BLOCK)));
    EXPECT_TRUE(quota_would_exceed("alice", Room::exactly(5 * BLOCK + 1)));
    EXPECT_TRUE(store("c", 4 * BLOCK));
    EXPECT_FALSE(quota_would_exceed("alice", Room::exactly(BLOCK)));
    EXPECT_TRUE(quota_would_exceed("alice", Room::exactly(BLOCK + 1)));
    // The count isn't told, and yet the decision on the quota has to see at once that there is
    // room again.
    remove_file(at("alice/c"));  // past the panel, over FTP
    EXPECT_FALSE(quota_would_exceed("alice", Room::exactly(5 * BLOCK)));
    // One byte over 5 blocks takes 6, so 3 + 2 + 6 = 11 of 10 are used, and even an upload that
    // needs no room is refused.
    file("alice/d", 5 * BLOCK + 1);
    count_again(at("alice"));
    EXPECT_TRUE(quota_would_exceed("alice", Room()));
    // He isn't among the users with a quota, so nothing limits him.
    EXPECT_FALSE(quota_would_exceed("admin", Room::exactly(1'000'000)));
}

// A photo is refused, and then small files come: they were accepted until nobody could fetch his backups.
TEST_F(Usages, AreNeverPassedByWhatThePanelAccepts) {
    alice_may_store(5 * BLOCK);
    // 30,000 bytes need 8 blocks and there are 5. The refusal must leave no reservation behind, or
    // the small files below would find less room.
    EXPECT_FALSE(store("photo", 30'000));
    int stored = 0;
    while (store(std::to_string(stored), 100)) stored++;
    // By their bytes alone 204 files of 100 would fit; as each takes a block, it is 5.
    EXPECT_EQ(stored, 5);
    EXPECT_FALSE(tenant_quota_status("alice").over);
    // Anybody can claim any length.
    EXPECT_TRUE(quota_would_exceed("alice", Room::of_file(UINT64_MAX)));
}

// Millions of them would take all places for files on the disk, and nobody's backups arrive.
TEST_F(Usages, CountEmptyFilesAndFoldersAgainstTheQuota) {
    alice_may_store(100 * BLOCK);
    for (int i = 0; i < 40; i++) make_folders(at("alice/" + std::to_string(i)));
    // 40 folders and 60 empty files take one block each and so fill the 100 exactly, which is not
    // yet over.
    for (int i = 0; i < 60; i++) EXPECT_TRUE(store(std::to_string(i) + ".txt", 0)) << i;
    EXPECT_FALSE(tenant_quota_status("alice").over);
    EXPECT_FALSE(quota_would_exceed("alice", Room()));
    // The 101st block: 101 times 4 KB is 404 KB, although not one byte is stored.
    make_folders(at("alice/0/1"));
    const QuotaStatus status = tenant_quota_status("alice");
    EXPECT_TRUE(status.over);
    EXPECT_EQ(status.used_h + " of " + status.cap_h, "404.0 KB of 400.0 KB");
    EXPECT_TRUE(quota_would_exceed("alice", Room()));
}

TEST_F(Usages, AreAskedForOnceInAWhileByWhatIsArriving) {
    int asked = 0;
    // The function says how much room there is and counts how often it is asked. reserve() is
    // given the total so far and not what was added, so the hundred steps end at exactly 100,000.
    Reservation upload("a place", [&](Patience) { return asked++, Room::exactly(100'000); });
    for (int size = 1000; size <= 100'000; size += 1000)
        EXPECT_TRUE(upload.reserve(Room::exactly(uint64_t(size))));
    // Asking at each piece that arrives would mean a count of the folder each time.
    EXPECT_LT(asked, 10);
    EXPECT_FALSE(upload.reserve(Room::exactly(100'001)));
}

TEST_F(Usages, WhatIsOnItsWayTakesRoom) {
    alice_may_store(1000);
    Reservation first = room_for("alice");
    EXPECT_TRUE(first.reserve(Room::exactly(400)));
    {
        Reservation second = room_for("alice");
        EXPECT_TRUE(second.reserve(Room::exactly(500)));
        // 400 and 601 make 1001, one too many. A refusal leaves the reservation usable, and 600
        // still fits right after it.
        EXPECT_FALSE(second.reserve(Room::exactly(601)));
        EXPECT_TRUE(second.reserve(Room::exactly(600)));
        EXPECT_FALSE(first.reserve(Room::exactly(401)));
        EXPECT_TRUE(first.reserve(Room::exactly(400)));
    }
    // The second reservation ended with its block, and its room is free again without any further
    // call.
    EXPECT_TRUE(first.reserve(Room::exactly(1000)));
    // Bob gets a copy of alice's entry and so the same quota, while her reservation still holds
    // all 1000 of hers.
    CONFIG.update([](json_object& all) {
        json_object& users = all["web_users"].as_object();
        users["bob"] = json(users["alice"]);
    });
    EXPECT_TRUE(room_for("bob").reserve(Room::exactly(1000))) << "somebody else's took his room";
}

TEST_F(Usages, FilesThatArriveTogetherFillAQuotaAndNoMore) {
    alice_may_store(100 * BLOCK);
    std::vector<std::thread> senders;
    // Each sender goes on until it is refused. Their names start with their own number, so no file
    // replaces that of another sender.
    for (int i = 0; i < 8; i++)
        senders.emplace_back([i] {
            for (int j = 0; store(std::to_string(i) + "-" + std::to_string(j), BLOCK); j++)
                continue;
        });
    for (auto& sender : senders) sender.join();
    // More would mean that two senders were given the same room, less that room was left although
    // files of one block still came.
    EXPECT_EQ(usage_of_user("alice").room, Room::exactly(100 * BLOCK));
}

}  // namespace
}  // namespace zarn::storage
