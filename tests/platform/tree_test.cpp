#include <dirent.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>

#include "platform/files.h"
#include "support/panel.h"

using namespace zarn;
using zarn::testing::TempFolder;

TEST(Tree, ListsWithTypes) {
    TempFolder t;
    make_folders(t / "folder");
    replace_file(t / "file", "x");
    ASSERT_EQ(::symlink("folder", (t / "link").c_str()), 0);
    std::map<std::string, int> types;
    for (auto& entry : list_folder(t.path)) types[entry.name] = entry.type;
    EXPECT_EQ(types, (std::map<std::string, int>{{"folder", DT_DIR}, {"file", DT_REG}, {"link", DT_LNK}}));
    EXPECT_THROW(list_folder(t / "file"), OsError);
    EXPECT_THROW(list_folder(t / "missing"), OsError);
}
