/*
 * Sends delete, move, rename, link and upload requests to a panel and checks both its answer and
 * what is left on disk. The fixture builds a new panel and folder tree for each test. Requests
 * name their paths mostly by tokens, while at() gives the same place on disk, so results can be
 * checked without asking the panel. Mounts, system accounts and changes of owner are real here, so
 * the tests need root's rights.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"

namespace zarn::files {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

// The client signs in to the panel while the fixture is constructed, so panel must stay declared
// before admin.
struct Deletes : ::testing::Test {
    Panel panel{{{"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client admin = panel.signed_in("admin");

    void SetUp() override {
        for (const char* folder : {"alice/docs/old", "datastore1", "alice.vault", "office"})
            make_folders(at(folder));
        // The name \xFF is not valid UTF-8. It reaches the panel unharmed because forms carry
        // tokens instead of the raw path.
        for (const char* file : {"alice/a.txt", "alice/docs/old/b", "alice/\xFF", "office/c"})
            replace_file(at(file), "x");
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
};

TEST_F(Deletes, OneFileAtATime) {
    const auto remove = [&](const std::string& path) {
        return admin.post("/files/delete", {{"path", storage::path_token(path)},
                                            {"base", storage::path_token("alice")}});
    };
    EXPECT_EQ(admin.said(remove("alice/a.txt")), "File 'a.txt' deleted.");
    EXPECT_EQ(admin.said(remove("alice/a.txt")), "File not found.");
    // A folder is no file to this request, even though it exists.
    EXPECT_EQ(admin.said(remove("alice/docs")), "File not found.");
    // The flag follows the latest answer, so it has to be read before the next request.
    EXPECT_TRUE(admin.refused);
    EXPECT_EQ(admin.said(remove("alice/\xFF")), "File '\uFFFD' deleted.");
    EXPECT_FALSE(admin.refused);
    EXPECT_EQ(remove("../x").status, 400);
    EXPECT_EQ(remove("alice.vault/x").status, 400);
    // The path alone would be fine, but a base that is no token spoils the whole request, and the
    // file must survive it.
    EXPECT_EQ(
        admin.post("/files/delete", {{"path", storage::path_token("office/c")}, {"base", "abcde"}})
            .status,
        400);
    EXPECT_TRUE(is_file(at("office/c")));
}

TEST_F(Deletes, FoldersUnlessOthersDependOnThem) {
    // The order counts: the first row deletes the folder that the second no longer finds. The
    // empty path is the storage itself, which is answered like a folder that isn't there.
    for (auto& [path, message] : std::vector<std::pair<std::string, std::string>>{
             {"alice/docs", "Folder 'docs' and all its contents were deleted."},
             {"alice/docs", "Folder not found."},
             {"", "Folder not found."},
             {"office/c", "Folder not found."},
             {"datastore1", "This is a datastore (a mounted disk)."},
             {"alice", "This is a tenant's area."}}) {
        EXPECT_TRUE(admin.said(admin.post("/folders/delete", {{"path", storage::path_token(path)}}))
                        .starts_with(message))
            << path;
        // Only the success message ends this way, so the expected flag is derived from the text
        // and needs no column of its own.
        EXPECT_EQ(admin.refused, !message.ends_with("were deleted.")) << message;
    }
    EXPECT_FALSE(exists(at("alice/docs")));
    EXPECT_TRUE(exists(at("alice/a.txt")));
}

// A disk that is mounted in there isn't emptied.
TEST_F(Deletes, TellWhatStayed) {
    const std::string disk = at("alice/docs/old/disk");
    make_folders(disk);
    // Without the mount the folder would simply be deleted, so the test stops here if it fails.
    ASSERT_EQ(::mount("tmpfs", disk.c_str(), "tmpfs", 0, nullptr), 0);
    replace_file(disk + "/file", "x");
    const std::string folder = storage::path_token("alice/docs");
    // A mount point can't be removed while it is in use, and the system's own words for that error
    // are passed on.
    EXPECT_EQ(admin.said(admin.post("/folders/delete", {{"path", folder}})),
              "Delete failed: Device or resource busy");
    EXPECT_TRUE(admin.refused);
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected", {{"srcs", folder}})),
              "No items were deleted. 1 failed.");
    EXPECT_TRUE(admin.refused);
    EXPECT_EQ(read_file(disk + "/file"), "x");
    ::umount2(disk.c_str(), MNT_DETACH);
}

// The first backup of an account would be gone with the folder.
TEST_F(Deletes, LetNobodyMoveInMeanwhile) {
    const auto add = [&](const std::string& name, const std::string& folder) {
        return admin.said(admin.post(
            "/users/add",
            {{"username", name}, {"password", "a good password"}, {"folder_select", folder}}));
    };
    add("nas", "nas");
    // Three requests that each take a whole folder away: deleting the folder itself, a user
    // together with the files, and a tenant together with the files.
    for (const auto& [name, action, form] :
         std::vector<std::tuple<std::string, std::string, Values>>{
             {"office", "/folders/delete", {{"path", storage::path_token("office")}}},
             {"nas", "/users/delete", {{"username", "nas"}, {"purge", "1"}}},
             {"alice", "/tenants/delete", {{"username", "alice"}, {"purge", "1"}}}}) {
        // So many files keep the deletion busy long enough for the new account to be requested in
        // the middle of it.
        constexpr int MANY = 30'000;
        make_folders(at(name + "/in"));
        const Folder folder(at(name + "/in"));
        for (int i = 0; i < MANY; i++) folder.open(std::to_string(i), O_WRONLY | O_CREAT);
        std::atomic<bool> done = false;
        // The thread works on its own copy of the client, since add() uses admin at the same time.
        std::jthread deletion([&, client = admin]() mutable {
            client.post(action, form);
            done = true;
        });
        while (!done && folder.list().size() >= MANY) ::usleep(1000);
        // The wait above ends as soon as one file is gone, at 29,999, or when the deletion is
        // over, so that a refused deletion doesn't hang the test.
        const std::string said = add("late", name + "/in");
        deletion.join();
        // Either side may win. What must not happen is that the account exists and its folder is
        // gone.
        EXPECT_TRUE(exists(at(name + "/in")) || run({"id", "late"}).status != 0)
            << name << ": " << said;
        // The next round uses the same name, so the account must not outlive this one.
        run({"userdel", "late"});
    }
}

// A tenant's scripts can put a link in the place of a folder that the page still shows.
TEST_F(Deletes, FollowNoLinkIntoAnothersHome) {
    make_folders(at("bob/docs"));
    replace_file(at("bob/docs/only copy"), "x");
    remove_tree(at("alice/docs"));
    // The target is relative to the link's own folder, so alice/docs leads to bob/docs.
    ASSERT_EQ(::symlink("../bob/docs", at("alice/docs").c_str()), 0);
    const std::string docs = storage::path_token("alice/docs"),
                      file = storage::path_token("alice/docs/only copy");
    // The first three forms reach through the link to the file behind it, the others name the link
    // itself.
    const std::vector<std::pair<const char*, Values>> forms = {
        {"/files/delete", {{"path", file}}},
        {"/files/delete-selected", {{"srcs", file}}},
        {"/move", {{"srcs", file}, {"dest", storage::path_token("alice")}}},
        {"/folders/rename", {{"path", docs}, {"newname", "new"}}},
        {"/folders/move", {{"path", docs}, {"dest", storage::path_token("alice")}}},
        {"/files/delete-selected", {{"srcs", docs}}},
        {"/folders/delete", {{"path", docs}}}};
    for (const uid_t owner : {1234, 0}) {  // root brings links back with a backup
        // lchown changes the link and not its target. In the second round it also shows that
        // something still lies at alice/docs after all the forms of the first.
        ASSERT_EQ(::lchown(at("alice/docs").c_str(), owner, owner), 0);
        for (const auto& [action, form] : forms) {
            admin.post(action, form);
            EXPECT_TRUE(exists(at("bob/docs/only copy"))) << action << owner;
            // Put back after each form, so that one that does harm doesn't make the following ones
            // fail too.
            make_folders(at("bob/docs"));
            replace_file(at("bob/docs/only copy"), "x");
        }
    }
    EXPECT_FALSE(admin.post("/link", {{"path", file}}).has("/dl/"));
    admin.upload("/upload?xhr=1&base=" + docs, {{"a", "x"}});
    admin.upload("/upload?xhr=1&base=&relpath=alice/docs/a", {{"a", "x"}});
    // One entry is the file from before, so neither upload got through the link, whether it was
    // named by the base or by the relative path.
    EXPECT_EQ(list_folder(at("bob/docs")).size(), 1u);
}

// "Not found" would read as if it were lost.
TEST_F(Deletes, SayThatADiskIsMissing) {
    ASSERT_EQ(::rename(at("alice").c_str(), at("away").c_str()), 0);
    // The rename is sent without a new name, and the missing disk still has to be what is
    // reported.
    for (const char* page : {"/files/delete", "/folders/delete", "/folders/rename"}) {
        const Reply reply = admin.post(page, {{"path", storage::path_token("alice/docs")}});
        EXPECT_EQ(reply.status, 503) << page;
        EXPECT_TRUE(reply.has("A disk is missing")) << page;
    }
}

TEST_F(Deletes, ASelectionAsFarAsPossible) {
    Values form{{"base", storage::path_token("alice")}};
    for (const char* path :
         {"alice/a.txt", "alice/a.txt", "office", "datastore1", "alice.vault", "", "../x"})
        form.add("srcs", storage::path_token(path));
    // Deleted are a.txt and office. The second mention of a.txt counts as a failure, as do the
    // datastore, the vault, the storage itself and the path that leads out of it.
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected", form)),
              "2 item(s) deleted. 5 could not be deleted.");
    // One deleted item is enough for the answer not to count as a refusal.
    EXPECT_FALSE(admin.refused);
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected")), "No items were deleted.");

    Values many;
    for (int i = 0; i < 1005; i++) {
        replace_file(at(format("alice/docs/%d", i)), "x");
        many.add("srcs", storage::path_token(format("alice/docs/%d", i)));
    }
    // One request handles at most 1000 items. Five of the 1005 files stay, and with the folder
    // "old" from SetUp that makes six entries.
    EXPECT_EQ(admin.said(admin.post("/files/delete-selected", many)), "1000 item(s) deleted.");
    EXPECT_EQ(list_folder(at("alice/docs")).size(), 6u);
}

// Each step through a path that looks it up from its start makes this take minutes.
TEST_F(Deletes, FromAFolderHowEverDeep) {
    std::string path = "alice";
    // Looking up each of the 900 levels from the start costs about 405,000 steps for one path, and
    // some 304 million for 750 of them.
    for (int i = 0; i < 900; i++) path += "/d";
    make_folders(at(path));
    make_folders(at("alice/docs/moved"));
    const Folder folder(at(path));
    Values form{{"base", storage::path_token("alice")},
                {"dest", storage::path_token("alice/docs/moved")}};
    for (int i = 0; i < 750; i++) form.add("srcs", storage::path_token(format("%s/%d", path, i)));
    for (const auto& [action, said] : {std::pair{"/files/delete-selected", "750 item(s) deleted."},
                                       {"/move", "Moved 750 item(s)."}}) {
        // The deletion took the files of the first round, so the move needs new ones.
        for (int i = 0; i < 750; i++) folder.open(std::to_string(i), O_WRONLY | O_CREAT);
        const auto started = std::chrono::steady_clock::now();
        EXPECT_EQ(admin.said(admin.post(action, form)), said);
        EXPECT_LT(std::chrono::steady_clock::now() - started, std::chrono::seconds(90));
    }
}

}  // namespace
}  // namespace zarn::files
