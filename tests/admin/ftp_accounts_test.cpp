#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include "accounts/owners.h"
#include "core/constants.h"
#include "core/db.h"
#include "files/paths.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::admin {
namespace {

using files::path_token;
using testing::Client;
using testing::Panel;
using testing::Reply;

constexpr const char* PASSWORD = "a good password";

// A panel with the tenants alice and bob. Accounts are real and gone with the test's private host.
struct Admin : ::testing::Test {
    Panel panel{{{"web_users",
                  {{"alice", Panel::user("alice", "tenant")}, {"bob", Panel::user("bob", "tenant")}}}}};
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");

    void TearDown() override {
        for (const std::string& name : accounts::read_userlist()) run({"userdel", "-f", name});
        remove_file(USERLIST_FILE);
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }

    static std::string add(Client& client, const std::string& name, const std::string& folder = "",
                           const std::string& password = PASSWORD) {
        return client.said(client.post("/users/add", {{"username", name}, {"password", password},
                                                       {"folder_select", "__new__"}, {"new_folder", folder}}));
    }
    static std::string entry(const std::string& name) { return trim(run({"getent", "passwd", name}).out); }
    static std::string owner(const std::string& path) {
        return trim(run({"stat", "-c", "%U:%G %a", path}).out);
    }
};

TEST_F(Admin, ATenantsAccountIsARealOneInItsHome) {
    EXPECT_EQ(add(alice, " laptop "), "FTP account 'laptop' created in folder 'laptop'.");
    const auto fields = split(entry("laptop"), ":");
    ASSERT_EQ(fields.size(), 7u);
    EXPECT_EQ(fields[5], at("alice/laptop"));
    EXPECT_EQ(fields[6], "/usr/sbin/nologin");
    EXPECT_EQ(owner(at("alice/laptop")), "laptop:tg-alice 750");
    EXPECT_EQ(accounts::read_userlist(), std::vector<std::string>{"laptop"});
    EXPECT_EQ(split(run({"passwd", "-S", "laptop"}).out, " ").at(1), "P");

    // Outside every tenant's home the group is the account's own.
    EXPECT_EQ(add(admin, "nas", "/common/nas/"), "FTP account 'nas' created in folder 'common/nas'.");
    EXPECT_EQ(owner(at("common/nas")), "nas:tg-nas 750");
}

TEST_F(Admin, RefusedAccountsLeaveNothingBehind) {
    replace_file(at("file"), "");
    make_folders(at("datastore1"));
    for (const auto& [name, folder, password, text] : std::vector<std::array<std::string, 4>>{
             {"Upper", "", PASSWORD, "Invalid username. Use lowercase letters, digits, _ and - (start with a letter)."},
             {"vovirud", "", PASSWORD, "'vovirud' is reserved by the system and cannot be used."},
             {"x", "", "short", "Password must be at least 8 characters."},
             {"x", "a/../../b", PASSWORD, "Invalid folder name."},
             {"x", "lost+found", PASSWORD, "Invalid folder name."},
             {"x", "datastore1", PASSWORD, "An FTP account can't be homed on a datastore. Use a subfolder inside it."},
             {"x", "file", PASSWORD, "Could not create folder: File exists"},
             {"_apt", "new", PASSWORD, "System user '_apt' already exists."}})
        EXPECT_EQ(add(admin, name, folder, password), text) << name << " " << folder;
    EXPECT_EQ(entry("x"), "");
    EXPECT_FALSE(exists(at("new")));
    EXPECT_EQ(accounts::read_userlist().size(), 0u);
}

TEST_F(Admin, ANewFolderInAnothersHomeGoesToTheNewAccount) {
    add(alice, "outer", "shared");
    add(alice, "inner", "shared/inner");
    EXPECT_EQ(owner(at("alice/shared/inner")), "inner:tg-alice 750");
    make_folders(at("alice/shared/old"));
    run({"chown", "outer:tg-alice", at("alice/shared/old")});
    add(alice, "guest", "shared/old");
    EXPECT_EQ(owner(at("alice/shared/old")), "outer:tg-alice 750");
}

TEST_F(Admin, OnlyTheOwnAccountsCanBeTouched) {
    add(alice, "laptop");
    Client bob = panel.signed_in("bob");
    EXPECT_EQ(bob.get("/users/edit?username=laptop").status, 403);
    EXPECT_EQ(bob.post("/users/reset", {{"username", "laptop"}, {"password", PASSWORD}}).status, 403);
    EXPECT_EQ(bob.post("/users/delete", {{"username", "laptop"}, {"purge", "1"}}).status, 403);
    EXPECT_EQ(admin.get("/users/edit?username=daemon").status, 404);
    EXPECT_TRUE(alice.get("/users/edit?username=laptop").has("Keep current folder: laptop"));
}

TEST_F(Admin, EditingMovesTheHomeAndNotTheFiles) {
    add(alice, "laptop");
    replace_file(at("alice/laptop/a"), "x");
    const std::string before = run({"getent", "shadow", "laptop"}).out;
    auto edit = [&](const Values& form) { return alice.said(alice.post("/users/edit?username=laptop", form)); };
    EXPECT_EQ(edit({}), "No changes were made.");
    EXPECT_EQ(edit({{"password", "another one"}, {"folder_select", "__new__"}, {"new_folder", "desk"}}),
              "Account 'laptop' updated (password, folder).");
    EXPECT_EQ(split(entry("laptop"), ":").at(5), at("alice/desk"));
    EXPECT_EQ(owner(at("alice/desk")), "laptop:tg-alice 750");
    EXPECT_TRUE(exists(at("alice/laptop/a")));
    EXPECT_NE(run({"getent", "shadow", "laptop"}).out, before);
}

TEST_F(Admin, DeletingSaysWhatHappened) {
    add(alice, "laptop");
    add(alice, "inner", "laptop/inner");
    auto erase = [&](const std::string& name, const char* purge) {
        return alice.said(alice.post("/users/delete", {{"username", name}, {"purge", purge}}));
    };
    // Somebody is logged in: userdel refuses, and the account must stay listed with all its data.
    const std::string binary = at("alice/laptop/hold");
    run({"cp", "/bin/sleep", binary});
    const RunResult holder = run({"setpriv", "--reuid=laptop", "--clear-groups", "sh", "-c", "sleep 5 >/dev/null 2>&1 & echo $!"});
    EXPECT_NE(erase("laptop", "1").find("could not be deleted: userdel: user laptop is currently used by process"),
              std::string::npos);
    EXPECT_TRUE(exists(binary));
    EXPECT_EQ(accounts::read_userlist().size(), 2u);
    run({"kill", trim(holder.out)});

    EXPECT_EQ(erase("laptop", "1"), "Account 'laptop' deleted. Its folder was kept — it still holds the home of: inner.");
    EXPECT_EQ(erase("inner", "1"), "Account 'inner' deleted. Its folder and all data were permanently removed.");
    EXPECT_TRUE(exists(binary));
    EXPECT_FALSE(exists(at("alice/laptop/inner")));
    EXPECT_EQ(erase("inner", "1"), "status 403");
}

// --- Folders ---

struct Folders : Admin {
    std::string make(Client& client, const std::string& name, const std::string& base = "") {
        return client.said(client.post("/folders/create", {{"folder", name}, {"base", path_token(base)}}));
    }
    std::string rename(Client& client, const std::string& path, const std::string& name) {
        return client.said(client.post("/folders/rename", {{"path", path_token(path)}, {"newname", name}}));
    }
    std::string move(Client& client, const std::string& path, const std::string& to) {
        return client.said(client.post("/folders/move", {{"path", path_token(path)}, {"dest", path_token(to)}}));
    }
    std::string move_all(Client& client, const std::vector<std::string>& paths, const std::string& to) {
        Values form{{"dest", path_token(to)}};
        for (const auto& path : paths) form.add("srcs", path_token(path));
        return client.said(client.post("/move", form));
    }
};

TEST_F(Folders, AreCreatedForTheirOwner) {
    add(alice, "laptop");
    EXPECT_EQ(make(alice, " new one ", "laptop"), "Folder 'new one' created.");
    EXPECT_EQ(owner(at("alice/laptop/new one")), "laptop:tg-alice 750");
    EXPECT_EQ(make(admin, "datastore7"), "That name is reserved for storage datastores.");
    EXPECT_EQ(make(alice, "x", "../bob"), "Invalid folder path.");
    replace_file(at("alice/taken"), "");
    EXPECT_EQ(make(alice, "taken"), "Could not create folder: File exists");
}

TEST_F(Folders, MoveWithOwnersAndJobsFollowing) {
    add(alice, "laptop");
    make_folders(at("alice/a/deep"));
    make_folders(at("alice/ab"));
    replace_file(at("alice/a/file"), "x");
    Db d(panel.data + "/app.db");
    for (const auto& [id, owner, kind, output, script] : std::vector<std::array<std::string, 5>>{
             {"1", "alice", "inline", "a/deep", "a/file"}, {"2", "alice", "file", "ab", "a/file"},
             {"3", "admin", "inline", "alice/a", ""}, {"4", "bob", "inline", "", ""}})
        d.run("INSERT INTO jobs(id, owner, name, kind, output, script) VALUES(?,?,?,?,?,?)", id, owner, id, kind, output, script);
    d.commit();

    EXPECT_EQ(move(alice, "a", "laptop"), "Folder 'a' moved. 3 scheduled job(s) updated.");
    EXPECT_EQ(owner(at("alice/laptop/a/file")), "laptop:tg-alice 640");
    EXPECT_EQ(rename(alice, "laptop/a", "b"), "Folder renamed to 'b'. 3 scheduled job(s) updated.");
    std::string places;
    for (const Row& row : d.all("SELECT output, script FROM jobs ORDER BY id"))
        places += row["output"].text() + "|" + row["script"].text() + " ";
    EXPECT_EQ(places, "laptop/b/deep|a/file ab|laptop/b/file alice/laptop/b| | ");
}

TEST_F(Folders, ThatOthersDependOnStay) {
    add(alice, "laptop", "backups/laptop");
    make_folders(at("alice/x/y"));
    make_folders(at("alice/backups/x"));
    EXPECT_EQ(rename(alice, "backups", "b"),
              "This folder holds the home of FTP account(s): laptop. Move those accounts first (otherwise their access would break).");
    EXPECT_EQ(rename(alice, "backups/laptop", "b"),
              "This is an FTP account's main folder — rename it by editing the account.");
    EXPECT_EQ(rename(admin, "alice", "b"), "This is a tenant's area — manage it from the Tenants page.");
    EXPECT_EQ(move(alice, "x", "x/y"), "You can't move a folder into itself.");
    EXPECT_EQ(move(alice, "x", "backups"), "A folder named 'x' already exists there.");
    make_folders(at("plain"));
    EXPECT_EQ(rename(admin, "plain", "alice.vault"), "Invalid folder name.");
}

TEST_F(Folders, SelectionsMoveWithoutReplacing) {
    for (const char* name : {"alice/a.txt", "alice/in/a.txt", "alice/in/b.txt"}) {
        make_folders(parent_path(at(name)));
        replace_file(at(name), name);
    }
    make_folders(at("alice/folder"));
    EXPECT_EQ(move_all(alice, {"a.txt", "in/b.txt", "folder", "../bob", "missing"}, "in"),
              "Moved 2 item(s). 2 could not be moved.");
    EXPECT_EQ(read_file(at("alice/in/a.txt")), "alice/in/a.txt");
    EXPECT_EQ(read_file(at("alice/in/a (1).txt")), "alice/a.txt");
    EXPECT_EQ(move_all(alice, {}, "in"), "Everything selected is already in that folder.");
    EXPECT_EQ(move_all(alice, {"in"}, "in/folder"), "Nothing moved — 1 item(s) could not be moved.");
}

}  // namespace
}  // namespace zarn::admin
