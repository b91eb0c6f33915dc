// What a path from outside may reach.
#include "storage/paths.h"

#include <gtest/gtest.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/http.h"
#include "storage/datastores.h"

namespace zarn::web {
namespace {

// These texts are compared word for word with what the ValueError says. A resolved path is empty
// or starts with "/", so outcome() can return either in one string without mixing them up.
constexpr const char *ESCAPES = "path escapes storage root", *PRIVATE = "path is not accessible";

// Gives each test a fresh storage with homes, a datastore and two links in alice's home, one that
// leads out of it and one that stays inside. The tests pass a resolving function to outcome(),
// which calls it as a given user and role.
struct Confinement : ::testing::Test {
    void SetUp() override {
        // The assignment replaces all settings, so nothing that another test set remains. Alice is
        // a user and dave a retired vault owner, while carol is in neither list; the test of
        // private folders rests on that difference.
        CONFIG.update([](json_object& all) {
            all = {{"web_users", {{"alice", json_object{}}}},
                   {"vaults_retired", json_array{"dave"}}};
        });
        // Leftovers must go first, since symlink() fails where the name is already taken.
        remove_tree(STORAGE_ROOT);
        // "alice2" starts with the whole name "alice", so a check that compares beginnings without
        // the slash after them would let alice into it.
        for (const char* folder : {"alice/docs", "alice/lost+found", "alice2", "bob", "datastore1"})
            make_folders(STORAGE_ROOT + "/" + folder);
        // A link's target is read from the folder where the link lies, so "../bob" means the home
        // of bob beside alice's.
        ASSERT_EQ(symlink("../bob", (STORAGE_ROOT + "/alice/out").c_str()), 0);
        ASSERT_EQ(symlink("docs", (STORAGE_ROOT + "/alice/in").c_str()), 0);
    }
    void TearDown() override { remove_tree(STORAGE_ROOT); }

    // Where a path leads below the storage root, or why it is refused.
    template <class Resolve>
    static std::string outcome(const std::string& user, const std::string& role, Resolve resolve) {
        // The session belongs to the current request, so the scope has to last until resolve() is
        // done. With an empty user no name is set at all, which stands for somebody who isn't
        // signed in.
        Request request({});
        const RequestScope scope(request);
        if (!user.empty()) session().set("user", json(user));
        session().set("role", json(role));
        try {
            // The storage root itself comes out as an empty string. A result shorter than the root
            // would make substr throw std::out_of_range, which isn't turned into a text here.
            return resolve().substr(STORAGE_ROOT.size());
        } catch (const ValueError& error) {
            return error.what();
        }
    }
};

TEST_F(Confinement, OnlyAnAdministratorsLinksAndJobsReachTheWholeStorage) {
    CONFIG.update([](json_object& all) {
        all["web_users"] = {{"boss", {{"role", "admin"}}}, {"alice", {{"role", "tenant"}}}};
    });
    // An owner who is no longer among the users gets a home of his own name as his jail, not the
    // whole storage, so what he left behind can't reach further than he could.
    for (const auto& [owner, jail] :
         {std::pair("boss", ""), {"alice", "/alice"}, {"deleted", "/deleted"}})
        EXPECT_EQ(storage::owner_jail(owner), STORAGE_ROOT + jail);
    // Without a name there is no home to append, and the jail must not become the storage root by
    // that.
    EXPECT_THROW(storage::safe_subpath("x", storage::owner_jail("")), ValueError);
}

TEST_F(Confinement, TenantsStayInTheirHome) {
    // A leading slash means the home and not the root of the system. What counts is where a path
    // ends after its links and ".." are followed: "docs/../new" stays inside, while "out/new"
    // leaves although "new" doesn't exist. Folders that don't exist yet are fine, as they may be
    // about to be made.
    for (const auto& [path, result] :
         std::vector<std::pair<std::string, std::string>>{{"", "/alice"},
                                                          {"/docs/", "/alice/docs"},
                                                          {"new/folder", "/alice/new/folder"},
                                                          {"/etc/passwd", "/alice/etc/passwd"},
                                                          {"docs/../new", "/alice/new"},
                                                          {"docs/../../bob", ESCAPES},
                                                          {"../alice2", ESCAPES},
                                                          {"out", ESCAPES},
                                                          {"out/new", ESCAPES},
                                                          {"in", "/alice/docs"},
                                                          {"lost+found", "/alice/lost+found"}})
        EXPECT_EQ(outcome("alice", "tenant", [&] { return storage::safe_subpath(path); }), result)
            << path;
    // Unlike safe_subpath, safe_storage_path takes a leading slash as a path of the system. So
    // "/etc/passwd" is refused here, while above it led to "/alice/etc/passwd".
    const auto absolute = [](const std::string& path) {
        return outcome("alice", "tenant", [&] { return storage::safe_storage_path(path); });
    };
    EXPECT_EQ(absolute("docs"), "/alice/docs");
    EXPECT_EQ(absolute(STORAGE_ROOT + "/alice/docs"), "/alice/docs");
    EXPECT_EQ(absolute(STORAGE_ROOT + "/bob"), ESCAPES);
    EXPECT_EQ(absolute("/etc/passwd"), ESCAPES);
    // An empty result would be the storage root itself. The reason for the refusal is left open;
    // what matters is that there is one.
    EXPECT_NE(outcome("", "tenant", [] { return storage::safe_subpath(""); }),
              "");  // nobody reaches nothing
}

// "Not found" would read as if all were lost.
TEST_F(Confinement, NothingIsGoneWhileItsDiskIsMissing) {
    CONFIG.update([](json_object& all) { all["web_users"] = {{"alice", {{"role", "tenant"}}}}; });
    // One is the home of a user, the other a datastore. Both must count as disks that may be
    // missing.
    for (const char* top : {"alice", "datastore1"}) {
        const std::string path = top + std::string("/docs");
        // "datastore1/docs" was never made, and still there is no error: a missing folder is
        // normal as long as the top one stands.
        EXPECT_NO_THROW(storage::safe_subpath(path, STORAGE_ROOT));
        remove_tree(STORAGE_ROOT + "/" + top);
        // It has to be an OsError, as for a disk that fails, and not the ValueError of a path that
        // is refused.
        EXPECT_THROW(storage::safe_subpath(path, STORAGE_ROOT), OsError) << path;
    }
    // The loop has removed alice's folder, so the name is free for the link. Its target exists,
    // which shows that is_away doesn't follow it.
    ASSERT_EQ(symlink("bob", (STORAGE_ROOT + "/alice").c_str()), 0);
    EXPECT_TRUE(storage::is_away(STORAGE_ROOT + "/alice")) << "nothing of ours makes a home a link";
}

// In his own home a tenant's links do what they did; an administrator is led by none of them.
TEST_F(Confinement, LinksOfTenantsLeadNobodyElse) {
    CONFIG.update([](json_object& all) { all["web_users"] = {{"alice", {{"role", "tenant"}}}}; });
    const std::string link = STORAGE_ROOT + "/alice/in";
    const auto leads = [](const char* user, const char* role, const char* path) {
        return outcome(user, role, [&] { return storage::safe_subpath(path); });
    };
    // lchown changes the owner of the link and not of "docs" behind it. The result is the same for
    // root and for 1234: what counts is that the link lies in a tenant's home, not whose it is.
    for (const uid_t owner : {0, 1234}) {  // root brings links back with a backup
        ASSERT_EQ(::lchown(link.c_str(), owner, owner), 0);
        // The target lies within the storage, even in the same home, and the administrator is
        // refused all the same. By the next check the tenant still gets through the same link.
        EXPECT_EQ(leads("root", "admin", "alice/in/a"), ESCAPES) << owner;
        EXPECT_EQ(leads("alice", "tenant", "in/a"), "/alice/docs/a") << owner;
    }
}

TEST_F(Confinement, LinksLeadOnWhereRootAloneCanMoveThem) {
    make_folders(STORAGE_ROOT + "/office/deep");
    // From "office/deep" two steps up is the storage root, so the link leads to "bob" there.
    ASSERT_EQ(::symlink("../../bob", (STORAGE_ROOT + "/office/deep/link").c_str()), 0);
    // Changes "office", which is above the folder with the link. Whoever can write there could put
    // another "deep" in place, so all folders on the way matter and not just the last one.
    const auto leads = [](mode_t mode, uid_t owner) {
        const std::string folder = STORAGE_ROOT + "/office";
        if (::chmod(folder.c_str(), mode) != 0 || ::chown(folder.c_str(), owner, 0) != 0)
            throw_errno(folder);
        return outcome("root", "admin", [] { return storage::safe_subpath("office/deep/link/a"); });
    };
    EXPECT_EQ(leads(0755, 0), "/bob/a");
    // The sticky bit lets others add entries, but not rename or remove those of root, so "deep"
    // stays where it is.
    EXPECT_EQ(leads(01777, 0), "/bob/a");
    // Here the group may write and no sticky bit holds it back.
    EXPECT_EQ(leads(0775, 0), ESCAPES);
    EXPECT_EQ(leads(0755, 1234), ESCAPES);
    // Puts mode and owner back to what was accepted above, so that the refusal below can come from
    // the attribute alone.
    leads(0755, 0);
    ASSERT_EQ(
        ::setxattr((STORAGE_ROOT + "/office").c_str(), "trusted.zarnstorage.tenant", "x", 1, 0), 0);
    EXPECT_EQ(leads(0755, 0), ESCAPES) << "the home of a tenant";
}

// What people delete, move or share is what they see, and no page shows links.
TEST_F(Confinement, NothingGoesThroughALinkAtItsEnd) {
    const std::string refused = "a link stands there";
    ASSERT_EQ(symlink("bob", (STORAGE_ROOT + "/films").c_str()), 0);
    // A slash or "/." at the end would make the system follow the link, so these spellings must be
    // refused like the bare name. In the middle of a path a link still leads on, as in "films/a",
    // under the same rules as for safe_subpath.
    for (const auto& [user, path, result] :
         std::vector<std::tuple<std::string, std::string, std::string>>{
             {"root", "films", refused},
             {"root", "films/", refused},
             {"root", "films/.", refused},
             {"root", "films/a", "/bob/a"},
             {"root", "", ""},
             {"root", STORAGE_ROOT + "/bob", "/bob"},
             {"alice", "in", refused},
             {"alice", "in/a", "/alice/docs/a"},
             {"alice", "", "/alice"}})
        EXPECT_EQ(outcome(user, user == "root" ? "admin" : "tenant",
                          [&] { return storage::safe_entry(path); }),
                  result)
            << path;
}

// A name is private directly below the storage root and not deeper, so "bob/alice.vault" is an
// ordinary folder. It is judged after ".." is resolved, or "bob/../.zarn-jobs" would slip through.
// Vaults are private if their owner is a user or listed as retired, which leaves "carol.vault"
// open.
TEST_F(Confinement, NobodyReachesPrivateFolders) {
    for (const auto& [path, result] :
         std::vector<std::pair<std::string, std::string>>{{"", ""},
                                                          {"bob", "/bob"},
                                                          {"datastore1/x", "/datastore1/x"},
                                                          {"lost+found", PRIVATE},
                                                          {".zarn-tmp/upload", PRIVATE},
                                                          {"bob/../.zarn-jobs", PRIVATE},
                                                          {".Trash-0", PRIVATE},
                                                          {"alice.vault/a", PRIVATE},
                                                          {"dave.vault", PRIVATE},
                                                          {"carol.vault", "/carol.vault"},
                                                          {"bob/alice.vault", "/bob/alice.vault"},
                                                          {"..", ESCAPES}})
        EXPECT_EQ(outcome("root", "admin", [&] { return storage::safe_subpath(path); }), result)
            << path;
    // The storage root, a path outside it and an empty one all pass: this function judges private
    // names and does not confine anything. Callers need safe_subpath or the like for that.
    EXPECT_NO_THROW(storage::refuse_private_area(STORAGE_ROOT));
    EXPECT_NO_THROW(storage::refuse_private_area("/etc"));
    EXPECT_NO_THROW(storage::refuse_private_area(""));
}

}  // namespace
}  // namespace zarn::web
