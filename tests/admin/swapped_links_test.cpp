// The panel works as root in folders that belong to others. Here one of them keeps exchanging a
// folder of his for a link that leads out of the storage, as fast as he can.
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "admin/fixture.h"
#include "platform/tree.h"
#include "storage/path_tokens.h"

namespace zarn::admin {
namespace {

using storage::path_token;

// The folder and the link trade places until the end of the block.
class Swapping {
  public:
    // The thread gets its own copies of both paths, so the caller's temporary strings may go while
    // it runs. It does read ended_ through this, so the object has to stay until the thread is
    // joined.
    Swapping(const std::string& folder, const std::string& link)
        : thread_([=, this] {
              while (!ended_) {
                  ::renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
                  ::usleep(20);
              }
          }) {}
    // The flag has to be set before the join, or the loop would never end and the join would wait
    // forever.
    ~Swapping() {
        ended_ = true;
        thread_.join();
    }

  private:
    // Declared before thread_, because members are initialised in this order and the thread reads
    // the flag as soon as it starts.
    std::atomic<bool> ended_ = false;
    std::thread thread_;
};

// Writes one line for each entry with its path, owner, group and octal mode. Comparing two such
// texts shows what was added, removed, renamed or given to somebody else, but not a change of
// contents.
std::string state_of(const std::string& folder) {
    std::string text;
    walk_tree(folder, true, [&](const WalkEntry& entry) {
        text += format("%s %d:%d %o\n", entry.path, entry.status->st_uid, entry.status->st_gid,
                       entry.status->st_mode);
        return true;
    });
    return text;
}

TEST_F(Admin, NothingLeadsOutOfTheStorageThroughASwappedLink) {
    const testing::TempFolder outside;
    make_folders(outside / "inner");
    // The name and the text both contain "plan-9", so one search in a reply finds a leaked listing
    // as well as a leaked download.
    replace_file(outside / "plan-9", "the text of plan-9");
    const std::string before = state_of(outside.path);

    add(alice, "web");
    make_folders(at("alice/web/a"));
    // This folder takes no part in the exchange. It is a steady destination for moves out of the
    // swapped folder and the source of the move into it.
    make_folders(at("alice/web/taken"));
    ASSERT_EQ(::symlink(outside.path.c_str(), at("alice/web/b").c_str()), 0);
    // Tokens hold the path by name, so they can be made before the swapping starts, and what
    // "web/a" is gets decided during the request.
    const std::string a = path_token("web/a"), secret = path_token("web/a/plan-9"),
                      inner = path_token("web/a/inner"), taken = path_token("web/taken");
    const std::vector<std::pair<const char*, std::function<testing::Reply()>>> requests = {
        {"download", [&] { return alice.get("/download/web/a/plan-9"); }},
        {"list", [&] { return alice.get("/browse/web/a"); }},
        {"search", [&] { return alice.get("/browse/web/a?q=plan"); }},
        {"upload",
         [&] {
             return alice.upload("/upload?base=" + a + "&relpath=inner/x/y", {{"y", "x"}});
         }},
        {"create",
         [&] {
             return alice.post("/folders/create", {{"folder", "inner"}, {"base", a}});
         }},
        {"account",
         [&] {
             alice.post("/users/add", {{"username", "second"},
                                       {"password", PASSWORD},
                                       {"folder_select", "web/a/inner"}});
             return alice.post("/users/delete", {{"username", "second"}});
         }},
        {"rename",
         [&] {
             return alice.post("/folders/rename", {{"path", inner}, {"newname", "x"}});
         }},
        {"move a folder",
         [&] {
             return alice.post("/folders/move", {{"path", inner}, {"dest", taken}});
         }},
        {"move a file",
         [&] {
             return alice.post("/move", {{"srcs", secret}, {"dest", taken}});
         }},
        {"move there",
         [&] {
             // The file is put back before each try, since a move that succeeded has taken it
             // away.
             replace_file(at("alice/web/taken/file"), "x");
             return alice.post("/move", {{"srcs", path_token("web/taken/file")}, {"dest", a}});
         }},
        {"delete a file",
         [&] {
             return alice.post("/files/delete", {{"path", secret}});
         }},
        {"delete a folder",
         [&] {
             return alice.post("/folders/delete", {{"path", inner}});
         }},
        {"delete both", [&] {
             return alice.post("/files/delete-selected", {{"srcs", secret}, {"srcs", inner}});
         }}};
    for (const auto& [what, request] : requests) {
        // The swapping starts anew for each kind of request and goes on while the outside is
        // compared. Fifty tries give the exchange a chance to fall between a check and the use of
        // what was checked.
        const Swapping swapping(at("alice/web/a"), at("alice/web/b"));
        for (int i = 0; i < 50; i++) EXPECT_FALSE(request().has("plan-9")) << what;
        EXPECT_EQ(state_of(outside.path), before) << what;
    }
}

TEST_F(Admin, AnAccountWhoseHomeLiesBehindALinkByNowMovesAndGoes) {
    const testing::TempFolder outside;
    add(alice, "web");
    for (const char* name : {"moving", "going", "purged"}) {
        // The homes are web/a/moving, web/a/going and web/a/purged, and folders of the same names
        // are made outside. Once web/a is a link, each home's path therefore leads to a folder
        // that exists but isn't alice's.
        add(alice, name, std::string("web/a/") + name);
        make_folders(outside / name);
    }
    // Taken after the folders are made and before the link, so any later difference comes from the
    // panel.
    const std::string before = state_of(outside.path);
    ASSERT_EQ(::rename(at("alice/web/a").c_str(), at("alice/web/b").c_str()), 0);
    ASSERT_EQ(::symlink(outside.path.c_str(), at("alice/web/a").c_str()), 0);

    EXPECT_EQ(alice.said(alice.post("/users/edit?username=moving",
                                    {{"folder_select", "__new__"}, {"new_folder", "moved"}})),
              "Account 'moving' updated (folder).");
    EXPECT_EQ(alice.said(alice.post("/users/delete", {{"username", "going"}})),
              "Account 'going' deleted. Its folder and data were kept.");
    // Purging was asked for, yet the data is kept: deleting along this path would empty a folder
    // outside the storage.
    EXPECT_EQ(alice.said(alice.post("/users/delete", {{"username", "purged"}, {"purge", "1"}})),
              "Account 'purged' deleted. Its folder and data were kept.");
    EXPECT_EQ(state_of(outside.path), before);
}

}  // namespace
}  // namespace zarn::admin
