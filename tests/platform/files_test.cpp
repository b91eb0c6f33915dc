/*
 * Checks the path helpers on plain strings and the file operations on a real disk, mostly below a
 * fresh TempFolder. Links and owners are set with raw system calls, so the helpers are judged
 * against what the kernel sees. Failures come in two kinds: ValueError for a path that is refused
 * as such, OsError for what the system turns down. The run needs root for chown, and a mounted
 * /proc.
 */
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <functional>

#include "support/panel.h"

using namespace zarn;
using zarn::testing::TempFolder;

TEST(Files, PartsOfPathsAndNames) {
    EXPECT_EQ(join_path("/a", "b"), "/a/b");
    EXPECT_EQ(join_path("/a/", "/b"), "/a/b");
    EXPECT_EQ(join_path("/", "b"), "/b");
    EXPECT_EQ(join_path("", "b"), "b");
    EXPECT_EQ(parent_path("/a/b"), "/a");
    EXPECT_EQ(parent_path("/a"), "/");
    EXPECT_EQ(base_name("/a/b"), "b");
    using Parts = std::pair<std::string, std::string>;
    // Dots at the front belong to the name, so "...x" has no extension, while a dot at the end
    // counts as one: "memo." splits into "memo" and ".".
    for (auto& [name, parts] :
         std::vector<std::pair<std::string, Parts>>{{"a.tar.gz", {"a.tar", ".gz"}},
                                                    {"README", {"README", ""}},
                                                    {".profile", {".profile", ""}},
                                                    {".notes.txt", {".notes", ".txt"}},
                                                    {"...x", {"...x", ""}},
                                                    {"memo.", {"memo", "."}}})
        EXPECT_EQ(split_extension(name), parts) << name;
    EXPECT_TRUE(is_within("/s/alice", "/s/alice"));
    EXPECT_TRUE(is_within("/s/alice/x", "/s/alice"));
    EXPECT_TRUE(is_within("/s", "/"));
    // Sharing the first letters isn't enough: "/s/alice" has to be followed by a slash or the end,
    // or alice would reach into alice2.
    EXPECT_FALSE(is_within("/s/alice2", "/s/alice"));
    EXPECT_FALSE(is_within("/s/alice", "/s/alice/"));
}

TEST(Files, RealPathFollowsEveryLink) {
    TempFolder t;
    make_folders(t / "alice/docs");
    make_folders(t / "bob/private");
    for (auto& [link, target] : std::vector<std::pair<std::string, std::string>>{
             {"alice/mine", "docs"},
             {"alice/out", "../bob"},
             {"alice/absolute", t / "bob/private"},
             {"alice/dangling", "../bob/not-yet/../new"},
             {"alice/loop", "loop"},
             {"alice/ping", "pong/x"},
             {"alice/pong", "ping"},
             {"alice/chain", "mine/../out/private"}})
        ASSERT_EQ(::symlink(target.c_str(), (t / link).c_str()), 0);
    // A link's target is read from the folder that holds the link, and a missing name stays as it
    // is: alice/dangling goes to /bob/not-yet, back to /bob and on to /bob/new. A link met again
    // while it is being followed is kept as a plain name: ping leads to pong/x, pong leads back to
    // ping, and /alice/ping/x remains.
    for (auto& [path, real] : std::vector<std::pair<std::string, std::string>>{
             {"", ""},
             {"alice/./docs//", "/alice/docs"},
             {"alice/missing/../../bob", "/bob"},
             {"alice/mine/new file", "/alice/docs/new file"},
             {"alice/out/private", "/bob/private"},
             {"alice/absolute/..", "/bob"},
             {"alice/dangling/deeper", "/bob/new/deeper"},
             {"alice/chain", "/bob/private"},
             {"alice/loop/x", "/alice/loop/x"},
             // What follows a loop is resolved like anything else: it must not hide a way out.
             {"alice/loop/../out", "/bob"},
             {"alice/missing/../out", "/bob"},
             {"alice/ping", "/alice/ping/x"}})
        EXPECT_EQ(real_path(t / path), t.path + real) << path;
    EXPECT_EQ(real_path("/.."), "/");
    EXPECT_EQ(real_path("/proc/self"), "/proc/" + std::to_string(::getpid()));
    EXPECT_EQ(real_path("x"), join_path(real_path("."), "x"));
}

// Each link doubles the way; following them one by one would take years.
TEST(Files, RealPathIsQuickWithMultiplyingLinks) {
    TempFolder t;
    for (int i = 0; i < 60; i++) {
        // l0 points to l1/../l1, and so on up to l59. Nothing creates l60, so the chain ends in a
        // missing name, which is the expected answer.
        auto next = "l" + std::to_string(i + 1);
        ASSERT_EQ(
            ::symlink((next + "/../" + next).c_str(), (t / ("l" + std::to_string(i))).c_str()), 0);
    }
    EXPECT_EQ(real_path(t / "l0"), t / "l60");
}

TEST(Files, PathsEndSomewhere) {
    TempFolder t;
    const std::string endless = replace_all(std::string(1'000'000, 'a'), "a", "/a");
    EXPECT_THROW(real_path(endless), ValueError) << "it would take hours";
    EXPECT_THROW(make_folders(t.path + endless), OsError);
    // 2000 levels of "/a" still fit into the 4096 bytes that Linux allows for a path. Adding a
    // name of 200 letters goes beyond that, though the name alone is valid; adding "b" doesn't.
    const std::string deep = t.path + endless.substr(0, 4000);
    make_folders(deep);
    const std::string long_name(200, 'a');
    replace_file(t / long_name, "x");
    replace_file(t / "b", "x");
    EXPECT_THROW(move_into(t / long_name, Folder(deep)), OsError) << "nobody could open it";
    EXPECT_EQ(move_into(t / "b", Folder(deep)), "b");
}

TEST(Files, RefuseNul) {
    // The length of 7 keeps the NUL and the "/x" behind it. Handed on as a C string the path would
    // end at "/tmp", and remove_tree would work on that folder instead.
    std::string path("/tmp\0/x", 7);
    const Folder tmp("/tmp");
    for (auto& call : std::vector<std::function<void()>>{
             [&] { real_path(path); }, [&] { stat_of(path); }, [&] { lstat_of(path); },
             [&] { exists(path); }, [&] { is_folder(path); }, [&] { is_file(path); },
             [&] { read_file(path); }, [&] { list_folder(path); }, [&] { make_folders(path); },
             [&] { remove_file(path); }, [&] { remove_tree(path); },
             [&] { replace_file(path, ""); }, [&] { Folder f(path); },
             [&] { move_to(path, "/tmp/x"); }, [&] { move_to("/tmp/no-such-file", path); },
             [&] { move_into(path, tmp); }, [&] { publish(new_spool(tmp), tmp, path, {}); },
             [&] { walk_tree(path, false, {}); }, [&] { measure_folders({path}); }})
        EXPECT_THROW(call(), ValueError);
}

TEST(Files, ReadAndReplace) {
    TempFolder t;
    auto file = t / "settings";
    EXPECT_THROW(read_file(file), OsError);
    replace_file(file, "first");
    EXPECT_EQ(stat_of(file)->st_mode & 07777, 0644u);
    ASSERT_EQ(::chown(file.c_str(), 1234, 1235), 0) << "needs root";
    ::chmod(file.c_str(), 0600);
    std::string large(3 << 20, 'x');
    // Without a mode, the new content takes over the mode and owner of the file it replaces, here
    // 0600 and 1234:1235. A mode that is given, as 0640 below, wins.
    replace_file(file, large);
    EXPECT_EQ(read_file(file), large);
    auto status = *stat_of(file);
    EXPECT_EQ(status.st_mode & 07777, 0600u);
    EXPECT_EQ(status.st_uid, 1234u);
    EXPECT_EQ(status.st_gid, 1235u);
    replace_file(file, "", 0640);
    EXPECT_EQ(stat_of(file)->st_mode & 07777, 0640u);
    EXPECT_EQ(list_folder(t.path).size(), 1u) << "no temporary file stays";
    // Files in /proc report a size of 0, so reading has to go on until the end instead of trusting
    // the status.
    EXPECT_GT(read_file("/proc/self/status").size(), 100u) << "files that tell no size";
}

TEST(Files, MakeAndRemove) {
    TempFolder t;
    make_folders(t / "a/b/c/");
    make_folders(t / "a/b");
    EXPECT_TRUE(is_folder(t / "a/b/c"));
    replace_file(t / "file", "x");
    EXPECT_THROW(make_folders(t / "file"), OsError);
    EXPECT_THROW(make_folders(t / "file/x"), OsError);
    EXPECT_TRUE(remove_file(t / "file"));
    EXPECT_FALSE(remove_file(t / "file"));
    EXPECT_THROW(remove_file(t / "a"), OsError);
    ASSERT_EQ(::symlink("a/b", (t / "link").c_str()), 0);  // as people have them to larger disks
    // These functions follow links in the middle of a path, unlike Folder, so the file lands in
    // a/b and is removed from there.
    replace_file(t / "link/file", "x");
    EXPECT_TRUE(remove_file(t / "link/file"));
    EXPECT_FALSE(exists(t / "a/b/file"));
    EXPECT_FALSE(stat_of(t / std::string(300, 'x'))) << "a name that can't exist doesn't";
}
