/*
 * Checks that work done through an open Folder never leaves it by a symbolic link, "..", or an
 * absolute path, and that the same operations succeed on a plain tree. Place builds a home and a
 * system folder side by side, and USES lists operations that pass through home's "work". The first
 * test runs them before and after "work" becomes a link to the system folder, the second while a
 * thread keeps swapping the two. The evidence is a listing of the system folder that must stay the
 * same. Changing owners needs root.
 */
#include "platform/folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <thread>

#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "support/panel.h"

using namespace zarn;
using zarn::testing::TempFolder;

namespace {

// A customer's folder, and a place of the system that he would like to write to.
struct Place : TempFolder {
    // The base class is built first, so its path is already there when these two are derived from
    // it.
    const std::string home = *this / "home", system = *this / "system";
    Place() {
        make_folders(home + "/work/inner");
        make_folders(system + "/inner");
        replace_file(system + "/file", "the system's", 0600);
        replace_file(home + "/work/file", "his");
        replace_file(home + "/mine", "his");
    }
    void put_link(const std::string& name) const {
        // symlink fails on a name that is taken, so whatever stands there goes first.
        remove_tree(home + "/" + name);
        if (::symlink(system.c_str(), (home + "/" + name).c_str()) != 0) throw_errno(name);
    }
    // Gives one line per entry with path, mode, owner and size, and equal text for any two fresh
    // Places. Content isn't part of it, so a write shows by its length: "root was here" has 13
    // bytes, "the system's" has 12.
    std::string state_of_system() const {
        std::string state;
        walk_tree(path + "/system", true, [&](const WalkEntry& entry) {
            state += format("%s %o %d %d\n", entry.path, entry.status->st_mode,
                            entry.status->st_uid, entry.status->st_size);
            return true;
        });
        return state;
    }
};

// The text in what names the case in failure messages, and its beginning matters too:
// HoldsWhileItsTreeIsChanged leaves out those that start with "rename".
struct Use {
    const char* what;
    std::function<void(const Folder&)> of;
};
const std::vector<Use> USES = {
    {"below", [](const Folder& home) { home.below("work"); }},
    {"open", [](const Folder& home) { home.open("work/file", O_RDONLY); }},
    {"make a file", [](const Folder& home) { home.open("work/new", O_WRONLY | O_CREAT); }},
    {"status", [](const Folder& home) { home.status("work/file"); }},
    {"make", [](const Folder& home) { home.make("work/new"); }},
    {"give",
     [](const Folder& home) {
         // Here "work" is the last part of the path, not a step on the way. It must be refused as
         // a link too, or the system folder itself would get the new owner and mode.
         home.give("work", {1234, 1234, 0777});
     }},
    {"give below",
     [](const Folder& home) {
         home.give("work/file", {1234, 1234, 0777});
     }},
    {"replace", [](const Folder& home) { home.replace("work/file", "root was here"); }},
    {"publish",
     [](const Folder& home) { publish(new_spool(home), home.below("work"), "whole", {}); }},
    {"rename from", [](const Folder& home) { home.rename_over("work/file", "taken"); }},
    {"rename to", [](const Folder& home) { home.rename_over("mine", "work/file"); }},
    {"remove", [](const Folder& home) { home.remove("work/file"); }},
    {"remove a tree", [](const Folder& home) { home.remove_tree("work/inner"); }},
};

}  // namespace

TEST(Folder, LeadsNowhereElse) {
    const Place place;
    const std::string before = place.state_of_system();
    for (const auto& use : USES) {
        // Some uses remove or rename what others need, so each starts with a Place of its own.
        const Place plain;
        const Folder home(plain.home);
        EXPECT_NO_THROW(use.of(home)) << use.what;
        plain.put_link("work");
        EXPECT_THROW(use.of(home), OsError) << use.what;
        EXPECT_EQ(plain.state_of_system(), before) << use.what;
    }
    const Folder home(place.home);
    for (const std::string& path : std::vector<std::string>{
             "../system/file", "work/../../system/file", "..", "", place.system + "/file"}) {
        EXPECT_THROW(home.open(path, O_RDONLY), OsError) << path;
        EXPECT_THROW(home.remove(path), OsError) << path;
        EXPECT_THROW(home.remove_tree(path), OsError) << path;
    }
    // Cut at the NUL, the name would be "mine", which exists and would open without complaint.
    EXPECT_THROW(home.open(std::string("mine\0x", 6), O_RDONLY), ValueError);
    place.put_link("work");
    EXPECT_THROW(Folder(place.home + "/work"), OsError);
    // A link is refused on the way to the folder as well as at its end.
    EXPECT_THROW(Folder(place.home + "/work/inner"), OsError);
    EXPECT_TRUE(home.remove("work")) << "the link itself";
    EXPECT_EQ(place.state_of_system(), before);
}

// The moment between the look and the step, tried for as long as it takes to meet it.
TEST(Folder, HoldsWhileItsTreeIsChanged) {
    const Place place;
    const std::string before = place.state_of_system();
    const Folder home(place.home);
    ASSERT_EQ(::symlink(place.system.c_str(), (place.home + "/bait").c_str()), 0);
    std::atomic<bool> done = false;
    // RENAME_EXCHANGE swaps both names in one step, so "work" always exists, either as the folder
    // or as the link. The thread uses done and home, which are declared before it and so outlive
    // it; its destructor joins, which is why done has to be set first.
    std::jthread customer([&] {
        while (!done) ::renameat2(home.fd(), "work", home.fd(), "bait", RENAME_EXCHANGE);
    });
    int refused = 0, went = 0;
    // At least 3000 rounds, then on to 300,000 at most until there has been both a refusal and a
    // success; with only one of them the test would prove little.
    for (int i = 0; i < 3000 || (i < 300'000 && (!refused || !went)); i++) {
        const Use& use = USES[size_t(i) % USES.size()];
        if (std::string_view(use.what).starts_with("rename")) continue;
        try {
            use.of(home);
            went++;
        } catch (const OsError&) {
            refused++;
        }
    }
    done = true;
    EXPECT_TRUE(refused && went);
    EXPECT_EQ(place.state_of_system(), before);
}

TEST(Folder, DoesTheWork) {
    const TempFolder t;
    const Folder folder(t.path);
    EXPECT_TRUE(folder.make("run", 0700));
    EXPECT_FALSE(folder.make("run"));
    folder.give("run", {1234, 1235, 0750});
    const auto status = folder.status("run");
    ASSERT_TRUE(status);
    EXPECT_EQ(status->st_uid, 1234u);
    EXPECT_EQ(status->st_gid, 1235u);
    EXPECT_EQ(status->st_mode & 07777, 0750u);

    // run is opened under the old name and keeps hold of the folder itself, so what it writes
    // after the rename turns up in "moved".
    const Folder run = folder.below("run");
    folder.rename_over("run", "moved");
    run.replace("script", "old");
    run.replace("script", "new", 0640);
    EXPECT_EQ(read_file(t / "moved/script"), "new") << "an open folder moves along";
    EXPECT_EQ(run.status("script")->st_mode & 07777, 0640u);
    EXPECT_EQ(run.list().size(), 1u) << "no temporary file stays";
    EXPECT_EQ(read_file(run.path() + "/script"), "new");
    // When the writer throws, its exception comes through, and no half-written temporary file is
    // left beside the script.
    EXPECT_THROW(run.replace("script", [](int) { throw ValueError("no"); }), ValueError);
    EXPECT_EQ(run.list().size(), 1u);

    // Something missing is an answer, not an error, even where a file stands in place of a folder.
    // remove tells that there was nothing to do, while remove_tree returns true because the tree
    // is gone either way.
    EXPECT_FALSE(run.status("missing"));
    EXPECT_FALSE(run.status("script/below a file"));
    EXPECT_FALSE(folder.remove("missing/file"));
    EXPECT_TRUE(folder.remove_tree("missing/file"));
    EXPECT_THROW(folder.remove("moved"), OsError) << "it isn't empty";
    EXPECT_TRUE(folder.remove("moved/script"));
    EXPECT_FALSE(folder.remove("moved/script"));
    EXPECT_TRUE(folder.remove("moved"));
    EXPECT_TRUE(folder.list().empty());
}
