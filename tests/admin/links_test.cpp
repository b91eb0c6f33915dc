// Links in the storage: whose, where and leading where, against all that people can do with them.
#include <sys/mount.h>

#include "admin/fixture.h"
#include "platform/folder.h"
#include "storage/groups.h"
#include "storage/path_tokens.h"

namespace zarn::admin {
namespace {

using storage::path_token;

// Each place gets a system account whose home is that very path, so an FTP login has to pass
// through the link or mount to list anything. The same places are then opened in the panel as
// admin and, below her own folder, as alice, and put through forms that delete, move, rename or
// share.
TEST_F(Admin, LinksLeadOnWhereRootAloneCanMoveThem) {
    // A file of this name lies in each target, so its appearance in a listing proves that the link
    // was followed.
    constexpr const char* MARK = "seen-behind-the-link";
    const testing::TempFolder disk;
    // "whose" is the owner the symlink gets, or "mount" for a bind mount instead of a link;
    // "where" is relative to the storage.
    const struct Place {
        const char *whose, *where;
        std::string to;
        bool ftp, admin, alice = false;  // who gets there
    } places[] = {
        {"root", "disk", disk.path, true, false},
        {"root", "films", at("office"), true, true},
        {"mount", "mounted", disk.path, true, true},
        {"mount", "alice/mounted", disk.path, true, true, true},
        {"root", "bob", disk.path, true, false},  // the home of a tenant
        {"root", "alice/web/z", "/", false, false},
        {"root", "alice/web/disk", disk.path, false, false},
        {"root", "alice/other", at("office"), false, false},
        {"root", "alice/own", "docs", false, false, true},
        {"1234", "alice/mine", "docs", false, false, true},
        {"1234", "alice/web/theirs", at("office"), false, false},
    };
    add(alice, "web");
    // symlink() fails with EEXIST where something already stands, so the tenant's folder must make
    // way for the link.
    remove_tree(at("bob"));
    const std::vector<std::string> targets = {disk.path, at("office"), at("alice/docs")};
    for (const std::string& target : targets) {
        make_folders(target);
        ASSERT_EQ(::chmod(target.c_str(), 0755), 0);
        replace_file(join_path(target, MARK), "x");
    }
    // Five GiB in length, yet sparse, so it takes hardly any disk. Were a link to the office
    // counted as alice's usage, the last check would find it as "5.0 GB".
    ASSERT_EQ(::truncate(join_path(at("office"), MARK).c_str(), 5l << 30), 0);
    std::string accounts;
    for (const Place& place : places) {
        const std::string path = at(place.where), name = format("a%d", &place - places);
        if (place.whose == std::string("mount")) {
            make_folders(path);
            ASSERT_EQ(::mount(place.to.c_str(), path.c_str(), "", MS_BIND, ""), 0);
        } else {
            // "docs" is relative and resolves from the link's own folder, so alice/own leads to
            // alice/docs.
            ASSERT_EQ(::symlink(place.to.c_str(), path.c_str()), 0);
            // With -h the link itself changes hands; without it chown would follow it and alter
            // the target.
            ASSERT_TRUE(run({"chown", "-h", place.whose, path}).ok());
        }
        ASSERT_TRUE(run({"useradd", "-M", "-d", path, "-s", NOLOGIN, "-g",
                         storage::acct_group("web"), name})
                        .ok());
        ASSERT_TRUE(run({"chpasswd"}, {.input = name + ":word"}).ok());
        storage::userlist_add(name);
        accounts += " " + name;
    }

    const std::string seen = disk / "seen";
    // sed puts the account's name before each line, since all listings and errors end up in one
    // file. The retries bridge the time until the server accepts connections.
    run({"sh", "-c",
         format("scripts/with-ftp 2121 sh -c 'for a in %s; do curl -sk --ssl-reqd --retry 9 "
                "--retry-connrefused -u $a:word ftp://127.0.0.1:2121/ | sed \"s/^/$a /\"; done' "
                ">%s 2>&1",
                accounts, seen)});
    run({"pkill", "-f", "with-ftp"});  // on this test's own host
    run({"pkill", "-x", "vsftpd"});
    const std::string listed = read_file(seen);
    for (const Place& place : places) {
        // The space ending the name keeps "a1 " from also matching the lines of "a10".
        const std::string what = format("%s's %s", place.whose, place.where), where = place.where,
                          name = format("a%d ", &place - places);
        const auto lines = split(listed, "\n");
        const auto shows = [&](const char* text) {
            return std::ranges::any_of(lines, [&](const std::string& line) {
                return line.starts_with(name) && line.ends_with(text);
            });
        };
        EXPECT_EQ(shows(MARK), place.ftp) << what;
        // Only a link to "/" that was followed would list this.
        EXPECT_FALSE(shows("etc")) << what;
        EXPECT_EQ(admin.get("/browse?t=" + path_token(where)).has(MARK), place.admin) << what;
        const bool at_home = where.starts_with("alice/");
        if (at_home) {
            // Alice's paths start at her own folder: without the six characters of "alice/",
            // "alice/web/z" becomes "web/z".
            EXPECT_EQ(alice.get("/browse?t=" + path_token(where.substr(6))).has(MARK), place.alice)
                << what;
        }
        if (place.whose == std::string("mount")) continue;
        for (Client* who : {&admin, &alice}) {
            if (who == &alice && !at_home) continue;
            const std::string token = path_token(who == &alice ? where.substr(6) : where);
            const std::vector<std::pair<const char*, Values>> forms = {
                {"/folders/delete", {{"path", token}}},
                {"/files/delete-selected", {{"srcs", token}}},
                {"/folders/rename", {{"path", token}, {"newname", "new"}}},
                {"/folders/move", {{"path", token}, {"dest", path_token("")}}},
                {"/move", {{"srcs", token}, {"dest", path_token("")}}},
                {"/users/add",
                 {{"username", "late"},
                  {"password", PASSWORD},
                  {"folder_select", who == &alice ? where.substr(6) : where}}}};
            // The forms run in turn on the same link, and the targets are checked after each, so a
            // failure names the action that reached through.
            for (const auto& [action, form] : forms) {
                who->post(action, form);
                for (const std::string& target : targets)
                    EXPECT_TRUE(exists(join_path(target, MARK))) << what << action;
                EXPECT_EQ(entry("late"), "") << what;
            }
            EXPECT_FALSE(who->post("/uplink", {{"dir", token}}).has("/up/")) << what;
        }
        // lstat looks at the link itself, so this holds only if no form removed, renamed or moved
        // it.
        EXPECT_TRUE(lstat_of(at(where))) << what;
    }
    for (const char* mounted : {"mounted", "alice/mounted"}) ::umount(at(mounted).c_str());
    EXPECT_FALSE(admin.get("/tenants/edit/alice").has("5.0 GB"));
}

}  // namespace
}  // namespace zarn::admin
