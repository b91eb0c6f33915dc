#include <dirent.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <future>
#include <map>
#include <optional>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "support/panel.h"
#include "support/trouble.h"

using namespace zarn;
using zarn::testing::TempFolder;

TEST(Tree, ListsWithTypes) {
    TempFolder t;
    make_folders(t / "folder");
    replace_file(t / "file", "x");
    ASSERT_EQ(::symlink("folder", (t / "link").c_str()), 0);
    std::map<std::string, int> types;
    for (auto& entry : list_folder(t.path)) types[entry.name] = entry.type;
    EXPECT_EQ(types,
              (std::map<std::string, int>{{"folder", DT_DIR}, {"file", DT_REG}, {"link", DT_LNK}}));
    EXPECT_THROW(list_folder(t / "file"), OsError);
    EXPECT_THROW(list_folder(t / "missing"), OsError);
}

// root/{a,b/{c,d/e},link to b}: files of 1, 2, 4, 8 and 16 bytes.
struct SmallTree : TempFolder {
    SmallTree() {
        make_folders(path + "/a");
        make_folders(path + "/b/c");
        make_folders(path + "/b/d/e");
        for (auto& [name, size] : std::map<std::string, size_t>{{"/one", 1},
                                                                {"/a/two", 2},
                                                                {"/b/four", 4},
                                                                {"/b/c/eight", 8},
                                                                {"/b/d/e/sixteen", 16}})
            replace_file(path + name, std::string(size, 'x'));
        if (::symlink("b", (path + "/link").c_str()) != 0) throw_errno(path);
    }
};

TEST(Tree, WalksEveryEntryOnceAndNoLinks) {
    SmallTree t;
    std::map<std::string, int> depths;
    walk_tree(t.path, false, [&](const WalkEntry& entry) {
        EXPECT_TRUE(depths.emplace(entry.path, entry.depth).second) << entry.path;
        EXPECT_EQ(entry.name, base_name(entry.path));
        return entry.path != "b/d";
    });
    EXPECT_EQ(depths, (std::map<std::string, int>{{"one", 0},
                                                  {"a", 0},
                                                  {"a/two", 1},
                                                  {"b", 0},
                                                  {"b/four", 1},
                                                  {"b/c", 1},
                                                  {"b/c/eight", 2},
                                                  {"b/d", 1},
                                                  {"link", 0}}));
}

TEST(Tree, MeasuresFoldersInsideOneAnother) {
    SmallTree t;
    auto bytes = [](const std::vector<std::string>& folders) {
        std::vector<uint64_t> all;
        for (auto& size : measure_folders(folders)) all.push_back(size.bytes);
        return all;
    };
    EXPECT_EQ(bytes({t.path}), std::vector<uint64_t>{32});
    EXPECT_EQ(bytes({t / "b/d", t.path, t / "a", t / "link", t / "missing", t / "one"}),
              (std::vector<uint64_t>{16, 32, 2, 0, 0, 0}));
}

TEST(Tree, MayBeDeeperThanAPath) {
    TempFolder t;
    const std::string name(200, 'n');
    Fd folder = open_file(t.path, O_RDONLY | O_DIRECTORY);
    constexpr int DEPTH = 60;  // 12,000 bytes of names
    for (int i = 0; i < DEPTH; i++) {
        ASSERT_EQ(::mkdirat(folder.get(), name.c_str(), 0755), 0);
        ASSERT_EQ(::mkdirat(folder.get(), "z", 0755), 0);
        write_all(Fd(::openat(folder.get(), "file", O_CREAT | O_WRONLY, 0644)).get(), "12");
        folder = Fd(::openat(folder.get(), name.c_str(), O_RDONLY | O_DIRECTORY));
    }
    EXPECT_EQ(measure_folders({t.path})[0].bytes, 2u * DEPTH);
    EXPECT_TRUE(remove_tree(t.path));
    EXPECT_FALSE(exists(t.path));
    make_folders(t.path);
}

// Large enough to be shared between threads.
TEST(Tree, MeasuresLargeTreesExactly) {
    TempFolder t;
    for (int i = 0; i < 60; i++) {
        const std::string path = t / format("%d/%d/%d", i % 3, i % 7, i);
        make_folders(path);
        for (int j = 0; j < 500; j++)
            Fd(::open((path + "/" + std::to_string(j)).c_str(), O_CREAT | O_WRONLY, 0644));
        replace_file(path + "/sized", std::string(size_t(i), 'x'));
    }
    const auto sizes = measure_folders({t.path, t / "1", t / "1/4"});
    EXPECT_EQ(sizes[0].files, 60u * 501);
    EXPECT_EQ(sizes[0].bytes, 1770u);
    EXPECT_EQ(sizes[1].files, 20u * 501);
    EXPECT_EQ(sizes[2].bytes, 4u + 25 + 46);
}

TEST(Tree, CountsEntriesAndNotWhatTheyLeadTo) {
    TempFolder t;
    make_folders(t / "folder/inside");
    replace_file(t / "folder/ten", std::string(10, 'x'));
    replace_file(t / "folder/inside/five", std::string(5, 'x'));
    ASSERT_EQ(::symlink("./././ten", (t / "folder/link").c_str()), 0);  // 9 characters
    ASSERT_EQ(::symlink("inside", (t / "folder/folder link").c_str()), 0);
    EXPECT_EQ(measure_folders({t / "folder"})[0].bytes, 10u + 5 + 9 + 6);
    ASSERT_EQ(::link((t / "folder/ten").c_str(), (t / "folder/second name").c_str()), 0);
    EXPECT_EQ(measure_folders({t / "folder"})[0].bytes, 10u + 5 + 9 + 6 + 10);
    EXPECT_EQ(measure_folders({t / "folder"})[0].files, 5u);

    // A server that is switched off would hold everybody who counts, for ever.
    make_folders(t / "server");
    ASSERT_EQ(::symlink("../server/files", (t / "folder/away").c_str()), 0);
    std::optional<zarn::testing::DeadServer> server(t / "server");
    auto count = std::async(std::launch::async, [&] { return measure_folders({t / "folder"}); });
    EXPECT_EQ(count.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    server.reset();
}

// Half a count would look like a whole one, and a tenant over quota would get access back.
TEST(Tree, CountsNothingRatherThanHalf) {
    SmallTree t;
    rlimit before;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    const rlimit none{rlim_t(open_file("/dev/null", O_RDONLY).get()), before.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
    EXPECT_THROW(measure_folders({t.path}), OsError);
    EXPECT_THROW(walk_tree(t.path, false, [](auto&) { return true; }), OsError);
    ::setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_EQ(measure_folders({t.path})[0].bytes, 32u);
}
