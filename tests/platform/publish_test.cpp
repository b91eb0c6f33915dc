/*
 * Puts files and folders under their final names with publish, publish_over, move_into, move_to,
 * finish_move and replace_file, then looks at both ends for lost, cut or left-over content.
 * Publish tests work in one temporary folder; OtherDisk tests mount two small disks, "here" and
 * "there", so that a move has to copy. Failures are brought about by replaced C library calls,
 * system call filters, full disks and threads that interfere. The hooks when_flushed and
 * unreadable are shared by the whole program, so a test that sets one must clear it.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <set>
#include <thread>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "support/panel.h"
#include "support/trouble.h"

using namespace zarn;
using zarn::testing::TempFolder;

namespace {

// Spools the text in the target folder itself, so no copy between disks is needed, and returns the
// name that was really given.
std::string put(const std::string& folder, const std::string& name, std::string_view text) {
    const Folder place(folder);
    Spool spool = new_spool(place);
    spool.write(text);
    return publish(std::move(spool), place, name, {}).name;
}

std::set<std::string> names(const std::string& folder) {
    std::set<std::string> names;
    for (auto& entry : list_folder(folder)) names.insert(entry.name);
    return names;
}

std::function<void()> when_flushed;  // a whole disk
// Compared by inode number alone; 0 stands for no file, so sendfile works normally until a test
// sets it.
ino_t unreadable = 0;                // a file on a disk that fails

// Other disks, in a mount namespace that ends with the test program.
class OtherDisk : public ::testing::Test {
  protected:
    void SetUp() override {
        if (::geteuid() != 0) GTEST_SKIP() << "mounting a disk of one's own needs root";
        // Static, so the namespace is made once, by the first test that needs it. Making the
        // mounts private keeps the disks below from showing up outside.
        static bool own = ::unshare(CLONE_NEWNS) == 0 &&
                          ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
        ASSERT_TRUE(own);
        for (auto& name : {"here", "there"}) {
            make_folders(t / name);
            // The 2 MiB are part of the tests: some count on a disk that is soon full.
            ASSERT_EQ(::mount("tmpfs", (t / name).c_str(), "tmpfs", 0, "size=2m"), 0);
        }
    }
    // Runs after a skipped SetUp too, where there is nothing to unmount and the result is ignored.
    // The disks must go before t removes its folder, and MNT_DETACH takes them away even if
    // something is still open.
    void TearDown() override {
        for (auto& name : {"here", "there"}) ::umount2((t / name).c_str(), MNT_DETACH);
    }
    TempFolder t;
    std::string here = t / "here", there = t / "there";
};

}  // namespace

// These take the place of the C library's own.
extern "C" int syncfs(int fd) noexcept {
    // Runs before the real flush, so a test can change the disk between the copying and the flush.
    // The system call is made directly because calling syncfs here would call this function again.
    if (when_flushed) when_flushed();
    return int(::syscall(SYS_syncfs, fd));
}
extern "C" ssize_t sendfile(int to, int from, off_t* offset, size_t size) noexcept {
    struct stat status {};
    // Fails just the read of the chosen source file; other copies go to the kernel as usual.
    if (::fstat(from, &status) == 0 && status.st_ino == unreadable) {
        errno = EIO;
        return -1;
    }
    return ::syscall(SYS_sendfile, to, from, offset, size);
}

TEST(Publish, FindsTheFirstFreeName) {
    TempFolder t;
    // The rows build on each other, as every file stays in the folder. The number goes before the
    // last extension, and a dot at the very start doesn't begin one: ".profile" becomes ".profile
    // (1)".
    for (auto& [name, used] :
         std::vector<std::pair<std::string, std::string>>{{"report.pdf", "report.pdf"},
                                                          {"report.pdf", "report (1).pdf"},
                                                          {"report.pdf", "report (2).pdf"},
                                                          {"report (1).pdf", "report (1) (1).pdf"},
                                                          {"a.tar.gz", "a.tar.gz"},
                                                          {"a.tar.gz", "a.tar (1).gz"},
                                                          {".profile", ".profile"},
                                                          {".profile", ".profile (1)"},
                                                          {"memo.", "memo."},
                                                          {"memo.", "memo (1)."}})
        EXPECT_EQ(put(t.path, name, "x"), used);
    make_folders(t / "folder");
    // A link to nothing still takes its name, though a check that follows links would call it
    // free.
    ASSERT_EQ(::symlink("missing", (t / "dangling").c_str()), 0);
    EXPECT_EQ(put(t.path, "folder", "x"), "folder (1)");
    EXPECT_EQ(put(t.path, "dangling", "x"), "dangling (1)");
    for (std::string bad : {"", ".", "..", "../x", "a/b"})
        EXPECT_THROW(put(t.path, bad, "x"), ValueError) << bad;
}

TEST(Publish, LongNamesKeepRoomForTheNumber) {
    TempFolder t;
    std::string name;
    for (int i = 0; i < 125; i++) name += "ș";  // two bytes each
    name += ".txt";                             // 254, and the number would cut one in two
    EXPECT_EQ(put(t.path, name, "x"), name);
    // The ending " (1).txt" takes 8 of the 255 bytes and leaves 247, which would split a two-byte
    // letter. So 246 bytes remain, that is 123 letters. Without an extension, 255 - 4 = 251 bytes
    // stay.
    EXPECT_EQ(put(t.path, name, "x"), name.substr(0, 246) + " (1).txt");
    EXPECT_EQ(put(t.path, std::string(255, 'x'), "x"), std::string(255, 'x'));
    EXPECT_EQ(put(t.path, std::string(255, 'x'), "x"), std::string(251, 'x') + " (1)");
}

TEST(Publish, ManyAtOnceEachGetTheirOwn) {
    TempFolder t;
    std::vector<std::thread> threads;
    for (int i = 0; i < 20; i++)
        threads.emplace_back([&, i] {
            auto text = "text " + std::to_string(i);
            // Half of the threads publish a spool and half move a finished file, so both ways
            // compete for the same names.
            if (i % 2) {
                put(t.path, "a.txt", text);
            } else {
                make_folders(t / text);
                replace_file(t / (text + "/a.txt"), text);
                move_into(t / (text + "/a.txt"), Folder(t.path));
                remove_tree(t / text);
            }
        });
    for (auto& thread : threads) thread.join();
    std::set<std::string> texts;
    for (auto& name : names(t.path)) texts.insert(read_file(t / name));
    EXPECT_EQ(names(t.path).size(), 20u);
    // Twenty names with twenty different texts: no thread has replaced another's file.
    EXPECT_EQ(texts.size(), 20u);
}

TEST(Publish, GivesTheFileItsOwner) {
    TempFolder t;
    Spool spool = new_spool(Folder(t.path));
    auto result =
        publish(std::move(spool), Folder(t.path), "a", {.user = 1234, .group = 1235, .mode = 0640});
    EXPECT_EQ(result.owner_error, "");
    auto status = *stat_of(t / "a");
    EXPECT_EQ(std::tuple(status.st_uid, status.st_gid, status.st_mode & 07777),
              std::tuple(1234u, 1235u, 0640u));
    EXPECT_THROW(publish(new_spool(Folder(t.path)), Folder(t / "missing"), "a", {}), OsError);
}

// After a power cut it would be there, and empty.
TEST_F(OtherDisk, NamesNothingThatIsNotOnTheDisk) {
    replace_file(here + "/old", "old");
    std::thread([&] {
        Spool spool = new_spool(Folder(here)), copied = new_spool(Folder(here));
        zarn::testing::refuse_call(SYS_fsync, EIO, copied.fd.get());
        // Three ways to a name are tried: on the same disk, by a copy to the other one, and over
        // an existing file. Each must fail before the name appears or the old content is touched.
        EXPECT_THROW(publish(std::move(spool), Folder(here), "new", {}), OsError);
        EXPECT_THROW(publish(std::move(copied), Folder(there), "new", {}), OsError);
        EXPECT_THROW(replace_file(here + "/old", "new"), OsError);
    }).join();
    EXPECT_EQ(names(here), std::set<std::string>{"old"});
    EXPECT_EQ(names(there), std::set<std::string>{});
    EXPECT_EQ(read_file(here + "/old"), "old");
}

TEST_F(OtherDisk, ReceivesSpools) {
    put(there, "a", "old");
    Spool spool = new_spool(Folder(here));
    spool.write("new");
    EXPECT_EQ(publish(std::move(spool), Folder(there), "a", {.mode = 0640}).name, "a (1)");
    EXPECT_EQ(read_file(there + "/a (1)"), "new");
    // The copy on the other disk is a new file, so the mode has to be set there as well.
    EXPECT_EQ(stat_of(there + "/a (1)")->st_mode & 07777, 0640u);
    EXPECT_EQ(names(there).size(), 2u);
}

TEST_F(OtherDisk, APowerCutHidesNothingBesideAReplacedFile) {
    set_spool_folder(t / "spool");
    // The spool lies on "here", so the first round replaces a file on the same disk and the second
    // has to copy.
    for (const std::string& folder : {here, there}) {
        bool cut = true;
        // Each round cuts the work one call later, starting again from "old". The loop ends with
        // the first round that gets through uncut, and that one must leave "new".
        for (int call = 0; cut; call++) {
            replace_file(folder + "/a", "old");
            cut = zarn::testing::cut_short(call, [&] {
                Spool spool = new_spool(Folder(here));
                spool.write("new");
                publish_over(std::move(spool), Folder(folder), "a", {});
            });
            const std::string left = read_file(folder + "/a");
            EXPECT_TRUE(left == "new" || (cut && left == "old")) << left;
            // As the next start does.
            for (const auto& remove : cut_copies([](auto&) { return true; })) remove();
            ASSERT_EQ(names(folder), std::set<std::string>{"a"}) << "cut before call " << call;
        }
    }
    // The spool folder is a setting of the whole process and would otherwise point into a folder
    // that is about to be removed.
    set_spool_folder("/tmp");
}

TEST_F(OtherDisk, MovesWholeFoldersWithAllThatBelongsToThem) {
    const std::string from = here + "/photos", to = there + "/photos (1)";
    make_folders(from + "/empty");
    make_folders(there + "/photos");
    replace_file(from + "/one", "1", 0640);
    ASSERT_EQ(::link((from + "/one").c_str(), (from + "/empty/second name").c_str()), 0);
    ASSERT_EQ(::symlink("../one", (from + "/empty/link").c_str()), 0);
    ASSERT_EQ(::mkfifo((from + "/pipe").c_str(), 0600), 0);
    // The copy can succeed only if the hole stays a hole.
    ASSERT_EQ(::truncate((from + "/one").c_str(), 1 << 30), 0)
        << "1 GiB of hole on a disk of 2 MiB";
    ASSERT_EQ(::lchown((from + "/empty/link").c_str(), 1234, 1235), 0);
    ASSERT_EQ(::chown((from + "/one").c_str(), 1234, 1235), 0);
    ASSERT_EQ(::setxattr((from + "/one").c_str(), "trusted.note", "kept", 4, 0), 0);
    ASSERT_EQ(::chmod((from + "/empty").c_str(), 02750), 0);
    // Set after everything has been created, because a new entry changes the time of its folder.
    // The odd nanoseconds show whether the copy keeps more than whole seconds.
    const timespec times[] = {{1'000'000'000, 1}, {1'100'000'000, 123'456'789}};
    for (auto& name : {"/one", "/empty/link", "/empty", ""})
        ASSERT_EQ(::utimensat(AT_FDCWD, (from + name).c_str(), times, AT_SYMLINK_NOFOLLOW), 0);

    std::map<std::string, std::string> before, after;
    auto describe = [](std::map<std::string, std::string>& all) {
        return [&](const WalkEntry& entry) {
            const struct stat& s = *entry.status;
            const bool folder = S_ISDIR(s.st_mode);
            // Size and link count of a folder depend on the file system, so they are left out as
            // 0. For files the link count matters: two names of one file must not become two
            // files.
            all[std::string(entry.path)] =
                format("%o %d:%d %d names, %d bytes, %d.%09d", s.st_mode, s.st_uid, s.st_gid,
                       folder ? 0 : s.st_nlink, folder ? 0 : s.st_size, s.st_mtim.tv_sec,
                       s.st_mtim.tv_nsec);
            return true;
        };
    };
    walk_tree(from, true, describe(before));
    EXPECT_EQ(move_into(from, Folder(there)), "photos (1)");
    walk_tree(to, true, describe(after));
    EXPECT_EQ(after, before);
    // The five are "one", "pipe", "empty" and the two entries in it. The top folder isn't among
    // them, so its time is checked separately.
    EXPECT_EQ(before.size(), 5u);
    EXPECT_EQ(stat_of(to)->st_mtim.tv_nsec, 123'456'789);
    char note[8] = {};
    EXPECT_EQ(::getxattr((to + "/one").c_str(), "trusted.note", note, sizeof note), 4);
    EXPECT_EQ(names(here), std::set<std::string>{});
    EXPECT_EQ(names(there), (std::set<std::string>{"photos", "photos (1)"}));
}

TEST_F(OtherDisk, IsNotEmptiedWithTheFolderItIsMountedIn) {
    replace_file(here + "/a", "x");
    replace_file(t / "b", "x");
    // False says that something is left: the mounted disk and the folders that lead to it. The
    // ordinary file beside it is gone.
    EXPECT_FALSE(remove_tree(t.path));
    EXPECT_EQ(read_file(here + "/a"), "x");
    EXPECT_FALSE(exists(t / "b"));
}

TEST_F(OtherDisk, MovesToOneNameOnly) {
    replace_file(here + "/a", "new");
    replace_file(there + "/b", "old");
    // A taken name is an answer, false, and not an exception; move_to doesn't look for a free name
    // as move_into does. A missing source does throw.
    EXPECT_FALSE(move_to(here + "/a", there + "/b"));
    EXPECT_TRUE(move_to(here + "/a", there + "/c"));
    EXPECT_EQ(read_file(there + "/b"), "old");
    EXPECT_EQ(read_file(there + "/c"), "new");
    EXPECT_FALSE(exists(here + "/a"));
    EXPECT_THROW(move_to(here + "/missing", there + "/d"), OsError);
    EXPECT_EQ(names(there).size(), 2u);
}

TEST_F(OtherDisk, AFullDiskKeepsNothingCut) {
    std::string large(1'500'000, 'x');
    make_folders(here + "/folder");
    replace_file(here + "/folder/large", large);
    // With 1,500,000 of 2,097,152 bytes taken, a second file of that size can't fit. Replacing
    // "taken" fails too, since the old content has to stay until the new is complete.
    replace_file(there + "/taken", large);
    // Returns the error code, or 0 if the call went through, so that ENOSPC can be told from other
    // errors.
    auto refused = [](auto call) {
        try {
            call();
            return 0;
        } catch (const OsError& error) {
            return error.code;
        }
    };
    const TempFolder elsewhere;
    Spool spool = new_spool(Folder(elsewhere.path));
    spool.write(large);
    EXPECT_EQ(refused([&] { publish(std::move(spool), Folder(there), "a", {}); }), ENOSPC);
    EXPECT_EQ(refused([&] { move_into(here + "/folder", Folder(there)); }), ENOSPC);
    EXPECT_EQ(refused([&] { move_into(here + "/folder/large", Folder(there)); }), ENOSPC);
    EXPECT_EQ(refused([&] { move_to(here + "/folder", there + "/a"); }), ENOSPC);
    EXPECT_EQ(refused([&] { replace_file(there + "/taken", large + "new"); }), ENOSPC);
    EXPECT_EQ(names(there), std::set<std::string>{"taken"});
    EXPECT_EQ(read_file(there + "/taken"), large);
    EXPECT_EQ(read_file(here + "/folder/large"), large);
}

// What arrives in a folder while it is being copied isn't in the copy, and must not go with the
// source.
TEST_F(OtherDisk, WhatArrivesMeanwhileStays) {
    const std::string busy = here + "/busy";
    make_folders(busy);
    for (int i = 0; i < 300; i++) replace_file(format("%s/%d", busy, i), "x");
    std::atomic<bool> moved = false;
    int arrived = 0;
    // Makes empty files until the move is over or the source folder is gone. A file is counted
    // just when it could be created, so "arrived" is exact once the thread has been joined.
    std::thread writer([&] {
        while (!moved &&
               Fd(::open(format("%s/new %d", busy, arrived).c_str(), O_CREAT | O_WRONLY, 0644)))
            arrived++;
    });
    while (!exists(busy + "/new 10")) std::this_thread::yield();
    move_into(busy, Folder(there));
    moved = true;
    writer.join();
    // A late file may be in the copy or still in the source, so the names of both are put
    // together: 300 plus the arrivals, with none missing.
    auto all = names(there + "/busy");
    if (exists(busy)) all.merge(names(busy));
    EXPECT_EQ(all.size(), size_t(300 + arrived));
}

// A file that is still being received goes on where its writer has it open: a copy would be cut,
// and what comes after the copy would go to a file without a name.
TEST_F(OtherDisk, WhatIsBeingWrittenStays) {
    make_folders(here + "/backup/day");
    replace_file(here + "/backup/whole", "x");
    const std::string busy = here + "/backup/day/busy";
    // Stays open for writing during both moves, which is how they can tell that the file is busy.
    const Fd writer = open_file(busy, O_CREAT | O_WRONLY);
    write_all(writer.get(), "first ");
    EXPECT_THROW(move_into(busy, Folder(there)), OsError);
    // A busy file alone is refused with an error, but inside a folder it is left behind and the
    // rest moves. The target gets "day" without the file, and the source keeps "day" because of
    // it.
    EXPECT_TRUE(move_to(here + "/backup", there + "/backup"));
    write_all(writer.get(), "second");
    EXPECT_EQ(read_file(busy), "first second");
    EXPECT_EQ(names(here + "/backup"), std::set<std::string>{"day"});
    EXPECT_EQ(names(there), std::set<std::string>{"backup"});
    EXPECT_EQ(names(there + "/backup"), (std::set<std::string>{"day", "whole"}));
    EXPECT_EQ(names(there + "/backup/day"), std::set<std::string>{});
}

// Somebody deletes the folder into which it moves, or what he takes for a left-over in there.
TEST_F(OtherDisk, WhatIsDeletedFromACopyIsStillInTheSource) {
    make_folders(here + "/sets");
    for (const char* name : {"/sets/a", "/sets/b"}) replace_file(here + name, "x");
    // At the flush the copy is the sole entry in "there", whatever its name is by then. The hook
    // deletes one file from it and then clears itself, so later flushes are left alone.
    when_flushed = [&] {
        remove_file(join_path(there, *names(there).begin()) + "/sets/a");
        when_flushed = {};
    };
    // The source may be deleted only after the copy is known to be complete. Here it isn't, so the
    // source stays whole and the rest of the copy goes.
    EXPECT_THROW(move_to(here + "/sets", there + "/sets"), OsError);
    EXPECT_EQ(names(here + "/sets"), (std::set<std::string>{"a", "b"}));
    EXPECT_TRUE(names(there).empty());
}

TEST_F(OtherDisk, SavesWhatAFailingOneStillGives) {
    make_folders(here + "/backup/day");
    for (const char* name : {"/backup/day/a", "/backup/day/b", "/backup/c"})
        replace_file(here + name, "x");
    unreadable = stat_of(here + "/backup/day/a")->st_ino;
    // One unreadable file doesn't stop the folder: "b" and "c" arrive, and "a" stays in its old
    // place. Moved alone, the same file is an error.
    EXPECT_TRUE(move_to(here + "/backup", there + "/backup"));
    EXPECT_THROW(move_into(here + "/backup/day/a", Folder(there)), OsError);
    unreadable = 0;
    EXPECT_EQ(names(there + "/backup"), (std::set<std::string>{"c", "day"}));
    EXPECT_EQ(names(there + "/backup/day"), std::set<std::string>{"b"});
    EXPECT_EQ(names(here + "/backup"), std::set<std::string>{"day"});
    EXPECT_EQ(read_file(here + "/backup/day/a"), "x");
}

TEST_F(OtherDisk, GetsTheRestOfAMoveThatWasCutShort) {
    for (const std::string& disk : {here, there}) {
        make_folders(disk + "/backup/day");
        for (const char* name : {"/backup/same", "/backup/day/same", "/backup/changed"})
            replace_file(disk + name, "x");
        ASSERT_EQ(::symlink("same", (disk + "/backup/link").c_str()), 0);
    }
    replace_file(here + "/backup/changed", "y");
    replace_file(here + "/backup/new", "x");
    // Removes from the source what the target already has with the same content, links included.
    // "changed" differs and "new" has no counterpart, so both stay, and nothing in the target is
    // altered.
    finish_move(here + "/backup", there + "/backup");
    EXPECT_EQ(names(here + "/backup"), (std::set<std::string>{"changed", "new"}));
    EXPECT_EQ(names(there + "/backup"), (std::set<std::string>{"changed", "day", "link", "same"}));
    // Both files hold "x", so the source goes although the names differ.
    finish_move(here + "/backup/new", there + "/backup/same");  // a single file
    finish_move(here + "/backup/changed", there + "/backup/changed");
    EXPECT_EQ(names(here + "/backup"), std::set<std::string>{"changed"});
}

TEST_F(OtherDisk, GetsWhatAPowerCutDoesntBringBack) {
    const TempFolder images;
    const std::string image = images / "disk", disk = images / "mounted";
    make_folders(disk);
    ASSERT_TRUE(run({"truncate", "-s", "8M", image}).ok());
    ASSERT_TRUE(run({"/dev/shm/host/real/mkfs.ext4", "-q", image}).ok());
    const auto mount = [&] { return run({"mount", "-o", "loop", image, disk}).ok(); };
    ASSERT_TRUE(mount());
    // Stops the file system, then unmounts and mounts it again, so the names come from what had
    // reached the image and not from memory.
    const auto after_a_cut = [&] {
        const uint32_t without_the_rest = 2;  // what it hasn't written yet
        constexpr auto END = _IOR('X', 125, uint32_t);
        EXPECT_EQ(::ioctl(open_file(disk, O_RDONLY).get(), END, &without_the_rest), 0);
        EXPECT_TRUE(::umount2(disk.c_str(), 0) == 0 && mount());
        return names(disk);
    };
    make_folders(disk + "/folder");
    for (const char* name : {"/file", "/folder/file", "/cut"}) replace_file(disk + name, "x");
    // The files must be on the disk first, or their absence after the cut would prove nothing
    // about the move.
    flush_disk(disk);
    move_into(disk + "/file", Folder(there));
    EXPECT_TRUE(move_to(disk + "/folder", there + "/folder"));
    // "file" and "folder" don't come back, so their removal had been written out by the time the
    // moves returned. "cut" wasn't moved yet, and mkfs made "lost+found".
    EXPECT_EQ(after_a_cut(), (std::set<std::string>{"cut", "lost+found"}));
    replace_file(there + "/cut", "x");
    finish_move(disk + "/cut", there + "/cut");
    EXPECT_EQ(after_a_cut(), std::set<std::string>{"lost+found"});
    ::umount2(disk.c_str(), 0);
}

// Backup programs remove old sets while somebody moves the whole to another disk.
TEST_F(OtherDisk, WhatGoesMeanwhileDoesntStopAMove) {
    for (int i = 0; i < 300; i++) make_folders(format("%s/sets/%d/in", here, i));
    // Waits until the copy has begun, then deletes from the last set backwards, so that sets
    // vanish before, while and after they are copied.
    std::thread cleaner([&] {
        while (names(there).empty()) std::this_thread::yield();
        for (int i = 299; i >= 0; i--) remove_tree(format("%s/sets/%d", here, i));
    });
    EXPECT_NO_THROW(move_to(here + "/sets", there + "/sets"));
    cleaner.join();
    EXPECT_EQ(names(here), std::set<std::string>{});
}

// What is left of a copy can't be looked at any more: that must not end the whole program.
TEST_F(OtherDisk, MayFailAtTheEndOfAMove) {
    for (int i = 0; i < 300; i++) make_folders(format("%s/tree/%d", here, i));
    std::string hidden;
    // Mounts a FUSE file system over the first entry that appears in "there". Its server
    // descriptor closes when the thread ends, and from then on looking at that folder gives an
    // error. If the entry already has its final name, the moment has passed and nothing is
    // mounted.
    std::thread failure([&] {
        while (names(there).empty()) std::this_thread::yield();
        hidden = join_path(there, *names(there).begin());
        if (hidden == there + "/tree") return;  // too late
        const Fd server = open_file("/dev/fuse", O_RDWR);
        const std::string options =
            format("fd=%d,rootmode=40000,user_id=0,group_id=0", server.get());
        EXPECT_EQ(::mount("gone", hidden.c_str(), "fuse", 0, options.c_str()), 0);
    });
    EXPECT_TRUE(move_to(here + "/tree", there + "/tree"));
    failure.join();
    EXPECT_EQ(names(there + "/tree").size(), 300u);
    ::umount2(hidden.c_str(), MNT_DETACH);
}

// File systems differ in what they can do. A filter on the thread's system calls stands for one
// that knows neither nameless files nor the flag against replacing and, the second time, no hard
// links.
TEST(Publish, WorksOnSimpleFileSystems) {
    for (bool links : {true, false}) {
        TempFolder t;
        // A filter stays on its thread until that ends, so the thread keeps it away from the
        // checks below and from other tests.
        std::thread([&] {
            auto jump_if = [](uint16_t test, uint32_t value, uint8_t yes, uint8_t no) {
                return sock_filter{uint16_t(BPF_JMP | test | BPF_K), yes, no, value};
            };
            auto load = [](size_t offset) {
                return sock_filter{BPF_LD | BPF_W | BPF_ABS, 0, 0, uint32_t(offset)};
            };
            auto answer = [](uint32_t value) { return sock_filter{BPF_RET | BPF_K, 0, 0, value}; };
            // No system call has the number -1, so in the first round the test for linkat never
            // matches.
            const uint32_t second_name = links ? uint32_t(-1) : SYS_linkat;
            // Jumps count from the step after them. renameat2 jumps 8 ahead to EINVAL. For openat
            // the flags are tested, with O_DIRECTORY taken out of O_TMPFILE so that opening a
            // folder still works, and a nameless file gets EOPNOTSUPP. In the second round linkat
            // without flags gets EPERM. Whatever is left reaches SECCOMP_RET_ALLOW.
            sock_filter steps[] = {load(offsetof(seccomp_data, nr)),
                                   jump_if(BPF_JEQ, SYS_renameat2, 8, 0),
                                   jump_if(BPF_JEQ, SYS_openat, 0, 2),
                                   load(offsetof(seccomp_data, args[2])),
                                   jump_if(BPF_JSET, O_TMPFILE & ~O_DIRECTORY, 4, 3),
                                   jump_if(BPF_JEQ, second_name, 0, 2),
                                   load(offsetof(seccomp_data, args[4])),
                                   jump_if(BPF_JEQ, 0, 3, 0),
                                   answer(SECCOMP_RET_ALLOW),
                                   answer(SECCOMP_RET_ERRNO | EOPNOTSUPP),
                                   answer(SECCOMP_RET_ERRNO | EINVAL),
                                   answer(SECCOMP_RET_ERRNO | EPERM)};
            sock_fprog program = {std::size(steps), steps};
            // Without this, the kernel accepts a filter only from a privileged process.
            ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
            ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
            // Shows that the filter works; otherwise the rest would pass without testing anything.
            ASSERT_LT(::open(t.path.c_str(), O_TMPFILE | O_RDWR), 0);

            EXPECT_EQ(put(t.path, "a.txt", "1"), "a.txt");
            EXPECT_EQ(put(t.path, "a.txt", "2"), "a (1).txt");
            make_folders(t / "folder/inside");
            make_folders(t / "target/folder");
            EXPECT_EQ(move_into(t / "folder", Folder(t / "target")), "folder (1)");
            // The folder has moved away, so its name is free and the file becomes "folder". Moving
            // that on gives "folder (2)", as the target holds "folder" and "folder (1)".
            EXPECT_TRUE(move_to(t / "a.txt", t / "folder"));
            EXPECT_EQ(move_into(t / "folder", Folder(t / "target")), "folder (2)");
            // The name "target" is taken by a folder, and the file must stay where it is even
            // without a flag that forbids replacing.
            EXPECT_FALSE(move_to(t / "a (1).txt", t / "target"));
        }).join();
        EXPECT_EQ(names(t.path), (std::set<std::string>{"a (1).txt", "target"}));
        EXPECT_EQ(read_file(t / "a (1).txt"), "2");
        EXPECT_EQ(read_file(t / "target/folder (2)"), "1");
        EXPECT_TRUE(is_folder(t / "target/folder (1)/inside"));
    }
}
