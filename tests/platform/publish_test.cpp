#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <thread>

#include "platform/files.h"
#include "support/panel.h"

using namespace zarn;
using zarn::testing::TempFolder;

namespace {

std::string put(const std::string& folder, const std::string& name, std::string_view text) {
    Spool spool = new_spool(folder);
    spool.write(text);
    return publish(std::move(spool), folder, name, {}).name;
}

std::set<std::string> names(const std::string& folder) {
    std::set<std::string> names;
    for (auto& entry : list_folder(folder)) names.insert(entry.name);
    return names;
}

// Other disks, in a mount namespace that ends with the test program.
class OtherDisk : public ::testing::Test {
  protected:
    void SetUp() override {
        if (::geteuid() != 0) GTEST_SKIP() << "mounting a disk of one's own needs root";
        static bool own = ::unshare(CLONE_NEWNS) == 0 &&
                          ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
        ASSERT_TRUE(own);
        for (auto& name : {"here", "there"}) {
            make_folders(t / name);
            ASSERT_EQ(::mount("tmpfs", (t / name).c_str(), "tmpfs", 0, "size=2m"), 0);
        }
    }
    void TearDown() override {
        for (auto& name : {"here", "there"}) ::umount2((t / name).c_str(), MNT_DETACH);
    }
    TempFolder t;
    std::string here = t / "here", there = t / "there";
};

}  // namespace

TEST(Publish, FindsTheFirstFreeName) {
    TempFolder t;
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
    name += ".text";                            // 255
    EXPECT_EQ(put(t.path, name, "x"), name);
    EXPECT_EQ(put(t.path, name, "x"), name.substr(0, 246) + " (1).text");
    EXPECT_EQ(put(t.path, std::string(255, 'x'), "x"), std::string(255, 'x'));
    EXPECT_EQ(put(t.path, std::string(255, 'x'), "x"), std::string(251, 'x') + " (1)");
}

TEST(Publish, ManyAtOnceEachGetTheirOwn) {
    TempFolder t;
    std::vector<std::thread> threads;
    for (int i = 0; i < 20; i++)
        threads.emplace_back([&, i] {
            auto text = "text " + std::to_string(i);
            if (i % 2) {
                put(t.path, "a.txt", text);
            } else {
                replace_file(t / text, text);
                publish(t / text, t.path, "a.txt");
            }
        });
    for (auto& thread : threads) thread.join();
    std::set<std::string> texts;
    for (auto& name : names(t.path)) texts.insert(read_file(t / name));
    EXPECT_EQ(names(t.path).size(), 20u);
    EXPECT_EQ(texts.size(), 20u);
}

TEST(Publish, GivesTheFileItsOwner) {
    TempFolder t;
    Spool spool = new_spool(t.path);
    auto result =
        publish(std::move(spool), t.path, "a", {.user = 1234, .group = 1235, .mode = 0640});
    EXPECT_EQ(result.owner_error, "");
    auto status = *stat_of(t / "a");
    EXPECT_EQ(std::tuple(status.st_uid, status.st_gid, status.st_mode & 07777),
              std::tuple(1234u, 1235u, 0640u));
    EXPECT_THROW(publish(new_spool(t.path), t / "missing", "a", {}), OsError);
}

TEST_F(OtherDisk, ReceivesSpools) {
    put(there, "a", "old");
    Spool spool = new_spool(here);
    spool.write("new");
    EXPECT_EQ(publish(std::move(spool), there, "a", {.mode = 0640}).name, "a (1)");
    EXPECT_EQ(read_file(there + "/a (1)"), "new");
    EXPECT_EQ(stat_of(there + "/a (1)")->st_mode & 07777, 0640u);
    EXPECT_EQ(names(there).size(), 2u);
}
