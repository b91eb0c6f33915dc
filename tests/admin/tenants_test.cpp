/*
 * Follows tenants from creation to deletion and the return of their name, and checks what stays on
 * disk, in the database, in the settings and in the mail. Tenants drives a running panel over
 * HTTP; many of its tests stop the panel, change its database or storage as a power cut or a
 * restored copy would, and start it again. TenantDeletions calls delete_tenant in this process and
 * holds a lock or a job slot to stop it halfway. Mounts, the disk table and replaced system tools
 * belong to the whole machine, so the tests put them back.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "accounts/users.h"
#include "admin/fixture.h"
#include "admin/tenant_deletion.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "scheduler/running.h"
#include "storage/ftp_accounts.h"
#include "storage/path_tokens.h"
#include "storage/quota.h"
#include "support/mail_server.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::admin {
namespace {

using testing::Client;
using testing::MailServer;
using testing::Panel;

// The order of the members matters: the panel is started with the mail server's address, and the
// administrator signs in to the panel.
struct Tenants : ::testing::Test {
    MailServer mail;
    Panel panel{{{"smtp", mail.settings()}, {"upload_links_enabled", true}}};
    Client admin = panel.signed_in("admin");

    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
    // Fills in the form of the tenants page and returns the message shown afterwards. The password
    // follows from the name, so signed_in(name) works for whoever was made here, including a
    // second tenant of the same name.
    std::string add(const std::string& name, const std::string& quota = "10") {
        return admin.said(admin.submit(admin.get("/tenants"), "/tenants/add",
                                       {{"username", name},
                                        {"password", Panel::password_of(name)},
                                        {"email", name + "@b.example"},
                                        {"quota_gb", quota}}));
    }
    // Purge "1" deletes the data too, "0" keeps it. It posts the bare name without saying which
    // tenant of that name was on the page.
    std::string erase(const std::string& name, const char* purge) {
        return admin.said(admin.post("/tenants/delete", {{"username", name}, {"purge", purge}}));
    }
    // Reads the saved settings and not a page; the result is null when there is no such user.
    json record(const std::string& name) const {
        return member(member(panel.settings(), "web_users"), name);
    }
};

TEST_F(Tenants, AreRefusedWhereTheyWouldTakeWhatExists) {
    // For bob there is just a vault folder and no home: that alone must block the name, since the
    // vault would otherwise pass to the new tenant.
    for (const char* folder : {"taken/data", "bob.vault", "datastore1"}) make_folders(at(folder));
    for (const auto& [name, quota, text] : std::vector<std::array<std::string, 3>>{
             {"Upper", "1",
              "Invalid tenant name. Use lowercase letters, digits, _ and - (start with a letter)."},
             {"admin", "1", "A web user named 'admin' already exists."},
             {"vovirud", "1", "'vovirud' is reserved by the system and cannot be used."},
             {"taken", "1",
              "'taken' collides with an existing folder or account in /storage. Pick another "
              "name. If it is a tenant's, from a copy of the storage: only a copy with all "
              "attributes brings him back, as \"cp -a\" makes it."},
             {"bob", "1",
              "'bob' collides with an existing folder or account in /storage. Pick another name."},
             {"datastore1", "1", "That name is reserved for storage datastores."},
             {"eve", "1.5", "Quota must be a whole number of GB (0 = unlimited)."}}) {
        EXPECT_EQ(add(name, quota), text);
        EXPECT_TRUE(admin.refused) << text;
        // The administrator had a record before; for the other names a refusal must not leave one.
        EXPECT_EQ(record(name).is_null(), name != "admin");
    }
    // The quota is refused before a home is made, so no stray folder blocks the name later.
    EXPECT_FALSE(exists(at("eve")));
}

TEST_F(Tenants, AreMadeOnceThereIsRoomForTheirSettings) {
    const std::string full = panel.data + "/full";
    panel.kill();
    // Copies the data folder aside, mounts a disk of 1 MB over it and copies everything back.
    // After "sh -c" the first argument is $0, so "$0" is the data folder.
    ASSERT_TRUE(
        run({"sh", "-c", R"(cp -a "$0" "$0.old" && mount -t tmpfs -o size=1m,mode=700 disk "$0" &&
        cp -a "$0.old/." "$0")",
             panel.data})
            .ok());
    panel.start();
    // Writes until the disk has no room left. It ends with an error by design, so the result isn't
    // checked.
    run({"sh", "-c", "cat /dev/zero >\"$0\"", full});
    const auto form =
        Values{{"username", "eve"}, {"password", "Long-enough-1"}, {"email", "e@b.example"}};
    // The refusal must leave nothing behind, because the same form has to succeed as soon as there
    // is room.
    const auto refused = admin.post("/tenants/add", form);
    EXPECT_EQ(refused.status, 507);
    EXPECT_TRUE(refused.has("The disk is full"));
    remove_file(full);
    EXPECT_TRUE(admin.said(admin.post("/tenants/add", form)).starts_with("Tenant 'eve' created."));
    panel.kill();
    // Uncovers the original folder, which the mount had only hidden.
    run({"umount", "-l", panel.data});
}

// Whoever reads that it failed goes on with what was, and so does the next start.
TEST_F(Tenants, StayAsTheyWereWhenAChangeCantBeSaved) {
    panel.may_fail = true;
    add("acme");
    Client tenant = panel.signed_in("acme");
    const Values language{{"form", "logging"}, {"logging_enable", "on"}};
    // Saves this form once before the comparison, so that saving it again at the end changes
    // nothing by itself.
    EXPECT_EQ(admin.post("/settings", language).status, 302);
    const std::string before = dump_json(panel.settings());
    testing::make_read_only(panel.data);
    const std::string password = Panel::password_of("acme");
    // Each of these must fail with 500 and also be taken back in memory, where the panel would
    // otherwise go on with it.
    for (const auto& [path, form] : std::vector<std::pair<const char*, Values>>{
             {"/settings", {{"form", "email"}, {"email", "new@b.example"}}},
             {"/settings",
              {{"form", "password"},
               {"current", password},
               {"new1", "New-one-1"},
               {"new2", "New-one-1"}}},
             {"/vault/create", {{"pass", "twelve letters"}, {"pass2", "twelve letters"}}}})
        EXPECT_EQ(tenant.post(path, form).status, 500) << path;
    for (const auto& [path, form] : std::vector<std::pair<const char*, Values>>{
             {"/tenants/edit/acme", {{"email", "new@b.example"}, {"quota_gb", "7"}}},
             {"/tenants/add",
              {{"username", "eve"}, {"password", "Long-enough-1"}, {"email", "e@b.example"}}},
             {"/tenants/delete", {{"username", "acme"}, {"purge", "0"}}},
             {"/tenants/reset", {{"username", "acme"}}}})
        EXPECT_EQ(admin.post(path, form).status, 500) << path;
    // The one letter is the welcome mail from add. Neither the failed reset nor the failed new
    // tenant may send a password.
    EXPECT_EQ(mail.received().size(), 1u) << "a password was sent that isn't in force";
    run({"umount", "-l", panel.data});
    EXPECT_EQ(admin.post("/settings", language).status, 302);  // saves all that the panel believes
    // The last save wrote out what the panel holds in memory, so a leftover of any failed change
    // above would show here.
    EXPECT_EQ(dump_json(panel.settings()), before);
    // His session still holds: the failed password change, reset and deletion didn't end it.
    EXPECT_EQ(tenant.get("/").status, 200);
}

// The folder is there, and its tenant isn't yet.
TEST_F(Tenants, AreMadeWhereAPowerCutLeftAnEmptyFolder) {
    make_folders(at("eve"));
    // An empty folder with mode 700 stands for a creation that was cut off before the rights were
    // set; add must finish it as root's with 755.
    run({"chmod", "700", at("eve")});
    EXPECT_EQ(add("eve"), "Tenant 'eve' created. A welcome email was sent.");
    EXPECT_FALSE(admin.refused);
    EXPECT_EQ(trim(run({"stat", "-c", "%U %a", at("eve")}).out), "root 755");

    // This account belongs to the administrators, and its home takes the name that a tenant will
    // ask for.
    admin.post("/users/add", {{"username", "nas"},
                              {"password", "Long-enough-1"},
                              {"folder_select", "__new__"},
                              {"new_folder", "nas"}});
    EXPECT_TRUE(add("nas").starts_with("'nas' collides with an existing folder or account"));
    // His backups would be the new tenant's, and what that one stores there his.
    remove_tree(at("nas"));
    // The folder is gone, but the account alone still blocks the name.
    EXPECT_EQ(add("nas"),
              "'nas' collides with an existing folder or account in /storage. Pick another name.");
    admin.post("/users/delete", {{"username", "nas"}});
    EXPECT_EQ(add("nas"), "Tenant 'nas' created. A welcome email was sent.");
}

TEST_F(Tenants, StoreNothingBesideAMissingDisk) {
    add("alice");
    make_folders(at("datastore1"));
    // The table lists datastore1 though nothing is mounted there, which marks it as missing. The
    // second line has only three fields, and reading it must not upset the rest.
    replace_file("/etc/fstab",
                 format("UUID=0 %s ext4 nofail 0 0\nUUID=1 none swap\n", at("datastore1")));
    Client alice = panel.signed_in("alice");
    // Here just the missing home tells that something is wrong, as no line of the table names it.
    run({"mv", at("alice"), at("away")});  // its disk is mounted by hand and in no table
    const auto page = alice.get("/");
    EXPECT_TRUE(page.has("nothing new can be stored"));
    // "0 B" would claim that his data is gone, when its size simply can't be known.
    EXPECT_FALSE(page.has("0 B") || admin.get("/tenants").has("0 B"));
    const std::string missing = "Its disk is missing";
    // The same checks run for the tenant in his own home, and for the administrator in a datastore
    // and in the tenant's home.
    for (auto& [client, folder] :
         {std::pair{&alice, ""}, std::pair{&admin, "datastore1"}, std::pair{&admin, "alice"}}) {
        const std::string base = storage::path_token(folder);
        // Neither "not found" nor an empty folder: nothing is lost.
        EXPECT_TRUE(client->get("/browse/?t=" + base).has("A disk is missing")) << folder;
        EXPECT_EQ(
            client->said(client->post("/folders/create", {{"folder", "new"}, {"base", base}})),
            "Could not create folder: " + missing);
        EXPECT_EQ(client
                      ->said(client->post("/users/add",
                                          {{"username", "nas"},
                                           {"password", "Long-enough-1"},
                                           {"folder_select", std::string(folder) + "/nas"}}))
                      .find("created"),
                  std::string::npos);
    }
    // With xhr=1 the answer is JSON, so the reason has to arrive in the message for the uploading
    // page to show it.
    for (auto& [client, folder] : {std::pair{&alice, ""}, std::pair{&admin, "datastore1"}})
        EXPECT_EQ(
            client->upload("/upload?xhr=1&base=" + storage::path_token(folder), {{"a", "x"}}).body,
            R"({"ok": false, "msg": "Its disk is missing"})");
    EXPECT_EQ(alice.post("/vault/create", {{"pass", "twelve letters"}, {"pass2", "twelve letters"}})
                  .status,
              503);
    EXPECT_TRUE(admin.get("/").has("<b>" + at("datastore1") + ", " + at("alice") + "</b>"));
    // Purging is refused while the disk is away: it would forget the tenant and report his data
    // deleted while it lies on that disk.
    EXPECT_EQ(
        erase("alice", "1"),
        "Tenant 'alice' was not deleted, its data is still there: its disk is missing. Connect "
        "it, or delete the tenant and keep the data.");
    EXPECT_EQ(panel.signed_in("alice").get("/").status, 200);
    // Nothing was written to the empty mount point, where a disk mounted later would hide it while
    // it filled the system's own disk.
    EXPECT_TRUE(list_folder(at("datastore1")).empty());
    EXPECT_FALSE(exists(at("alice")) || exists(at("alice.vault")));
    // With the home back, storing works at once, without a restart.
    run({"mv", at("away"), at("alice")});
    replace_file("/etc/fstab", "");
    EXPECT_EQ(alice.upload("/upload?xhr=1&base=", {{"a", "x"}}).status, 200);

    // It died, or the storage is from before this tenant: he begins anew when his administrator
    // says so.
    remove_tree(at("alice"));
    const auto make_home = [&] {
        return admin.said(admin.post("/folders/create", {{"folder", "alice"}}));
    };
    // While the table names his home as a mount point, a new folder there would hide the missing
    // disk, so even the administrator is refused.
    replace_file("/etc/fstab", format("UUID=0 %s ext4 nofail 0 0\n", at("alice")));
    EXPECT_EQ(make_home(), "Could not create folder: " + missing);
    replace_file("/etc/fstab", "");
    // Creating a folder with the tenant's name is how the administrator says that the old home
    // won't come back.
    EXPECT_EQ(make_home(), "Folder 'alice' created.");
    EXPECT_EQ(alice.upload("/upload?xhr=1&base=", {{"a", "x"}}).status, 200);
}

// A new box, or settings from before he came, know nothing of him; his passphrase opens it.
TEST_F(Tenants, FindTheirVaultThoughTheSettingsAreLost) {
    add("acme");
    const Values words{{"pass", "twelve letters"}, {"pass2", "twelve letters"}};
    panel.signed_in("acme").post("/vault/create", words);
    panel.kill();
    // Deletes him from the settings while the panel is stopped. His home is moved away too, so
    // just the vault folder is left under his name.
    Db(panel.data + "/app.db").script("DELETE FROM users WHERE username = 'acme'");
    run({"mv", at("acme"), at("acme-before")});
    panel.start();
    admin = panel.signed_in("admin");
    EXPECT_EQ(add("acme"), "Tenant 'acme' created. A welcome email was sent.");
    Client acme = panel.signed_in("acme");
    // The message is empty when the vault opens. The passphrase from before works, so the vault
    // was taken over and not made anew.
    EXPECT_EQ(acme.said(acme.post("/vault/unlock", words)), "");
    EXPECT_TRUE(acme.get("/vault").has("/vault/lock"));
}

// An older copy of the settings comes back, and people's data is today's.
TEST_F(Tenants, ArePeopleOfTodayWithTheSettingsOfYesterday) {
    add("acme");
    add("same");
    Client former = panel.signed_in("acme");
    Db(panel.data + "/app.db").script("INSERT INTO jobs(id, owner) VALUES('former', 'acme')");
    panel.kill();
    // Copied with the panel stopped, so that the copy is of one moment. What follows until the
    // next kill happens after yesterday's settings.
    run({"cp", "-a", panel.data, panel.data + ".old"});
    panel.start();
    // The copy knows nothing of kept and eve, and its acme is the former one, whose home has since
    // been purged and replaced.
    add("kept");
    erase("kept", "0");
    erase("acme", "1");
    add("acme");
    add("eve");
    admin.post("/tenants/edit/eve", {{"email", "eve@b.example"}, {"quota_gb", "3"}});
    Client next = panel.signed_in("acme");
    replace_file(at("acme/secret"), "the next one's");
    const Values words{{"pass", "twelve letters"}, {"pass2", "twelve letters"}};
    next.post("/vault/create", words);

    panel.kill();
    run({"rm", "-r", panel.data});
    run({"mv", panel.data + ".old", panel.data});
    panel.start();
    EXPECT_NO_THROW(panel.signed_in("same"));
    // Both tenants called acme had the same password, so the old record would have let this one
    // in. It throws because the former's password no longer counts for the next one's home.
    EXPECT_THROW(panel.signed_in("acme"), std::runtime_error);
    EXPECT_EQ(former.get("/download/secret").location().substr(0, 6), "/login");
    // The job came back with the old settings but belonged to the former acme, and it must not run
    // in the next one's home.
    EXPECT_EQ((*Db(panel.data + "/app.db").one("SELECT COUNT(*) FROM jobs"))[0].integer(), 0);
    // These quotas don't come from the restored settings, which had no eve at all: they are found
    // again with the homes in the storage.
    EXPECT_EQ(member(record("acme"), "quota_gb"), 10);
    EXPECT_EQ(member(record("eve"), "quota_gb"), 3);
    // His login was removed without his data, so the folder that stayed must not make him a tenant
    // again.
    EXPECT_TRUE(record("kept").is_null()) << "it is the administrators' own folder";
    // The count before the resets is also the index of the first new letter, which is acme's
    // because his reset comes first.
    const size_t mails = mail.wait_for(0).size();
    for (const char* name : {"acme", "eve"}) {
        const std::string email = std::string(name) + "@b.example";
        admin.post(std::string("/tenants/edit/") + name, {{"email", email}, {"quota_gb", "1"}});
        EXPECT_EQ(admin.said(admin.post("/tenants/reset", {{"username", name}})),
                  "New password generated and emailed to " + email + ".");
    }
    const std::string letter =
        text_of(mail.wait_for(mails + 1).at(mails).parsed().at("parts").at(0).at("content"));
    // 14 is the length of "New password: ", so the word begins right after it and ends before the
    // line break.
    const size_t word = letter.find("New password: ") + 14;
    next = panel.client();
    next.post("/login",
              {{"username", "acme"},
               {"password", letter.substr(word, letter.find_first_of("\r\n", word) - word)}});
    next.post("/terms");
    // After the reset the next one has his own file and his own vault again, not the former's.
    EXPECT_EQ(next.get("/download/secret").body, "the next one's");
    EXPECT_EQ(next.said(next.post("/vault/unlock", words)), "");
    EXPECT_TRUE(next.get("/vault").has("/vault/lock"));
}

TEST_F(Tenants, AreBackWithTheDiskThatHoldsTheStorage) {
    add("eve");
    panel.kill();
    Db(panel.data + "/app.db").script("DELETE FROM users WHERE username = 'eve'");
    // The whole storage now counts as a missing disk, so the start can't conclude anything from
    // the homes it sees there.
    replace_file(FSTAB, format("UUID=0 %s ext4 nofail 0 0\n", panel.storage));
    panel.start();
    EXPECT_TRUE(record("eve").is_null());
    replace_file(FSTAB, "");
    // No restart here: the panel has to notice by itself that the storage is back, within 20
    // seconds.
    for (const double end = steady_now() + 20; record("eve").is_null() && steady_now() < end;)
        ::usleep(10'000);
    EXPECT_EQ(member(record("eve"), "quota_gb"), 10);
}

// His home comes from an older copy, and a copy of today's lies beside it.
TEST_F(Tenants, StayWhereTheirDiskIsTheOlderOne) {
    add("acme");
    // The copy keeps the attributes, so the former tenant's mark stays on it.
    run({"cp", "-a", at("acme"), at("former")});
    erase("acme", "1");
    add("acme");
    const json today = record("acme");
    // The marked homes trade places: today's lies under the name twin, and the former one's under
    // acme.
    run({"mv", at("acme"), at("twin")});
    run({"mv", at("former"), at("acme")});
    for (const char* name : {"acme", "twin"})
        ASSERT_FALSE(note_on(at(name), "tenant").empty()) << name;
    panel.kill();
    panel.start();
    // The record in the settings wins over the older mark on his home, and the twin doesn't become
    // a second tenant from a copied mark.
    EXPECT_EQ(record("acme"), today);
    EXPECT_TRUE(record("twin").is_null());
}

// The power can go before a deleted tenant's home is marked as nobody's, and its disk can be away.
// Homes and whole disks come here from elsewhere, with their marks.
TEST_F(Tenants, KeepTheirSignInWhateverStandsOnAHomeFromElsewhere) {
    add("gone");
    add("acme");
    replace_file(at("gone/backup"), "x");
    Db(panel.data + "/app.db").script("INSERT INTO jobs(id, owner) VALUES('backup', 'acme')");
    // This copy is made before the deletion and put back after it, so the home looks as if the
    // power had gone before its mark was changed.
    run({"cp", "-a", at("gone"), at("aside")});
    erase("gone", "0");
    run({"rm", "-r", at("gone")});
    run({"mv", at("aside"), at("gone")});
    panel.kill();

    // A second panel with its own storage makes tenants of the same names, whose homes carry marks
    // this panel never wrote.
    const Panel other{{{"smtp", mail.settings()}}};
    Client its_admin = other.signed_in("admin");
    ::sleep(1);  // this one is newer
    for (const char* name : {"acme", "guest"})
        its_admin.post(
            "/tenants/add",
            {{"username", name}, {"password", Panel::password_of(name)}, {"email", "x@b.example"}});
    run({"rm", "-r", at("acme")});
    for (const char* name : {"acme", "guest"})
        run({"cp", "-a", join_path(other.storage, name), at(name)});
    // The second start sees what the first one wrote, and it must come to the same result.
    for (int starts = 0; starts < 2; starts++) {
        panel.start();
        EXPECT_NO_THROW(panel.signed_in("acme"));
        // The job is still there, so acme wasn't taken for another person, whose arrival would
        // have cleared away what was his.
        EXPECT_EQ((*Db(panel.data + "/app.db").one("SELECT COUNT(*) FROM jobs"))[0].integer(), 1);
        // The deleted tenant doesn't return, though his home still bears the mark; guest does come
        // in, as his name was free here.
        EXPECT_TRUE(record("gone").is_null());
        EXPECT_FALSE(record("guest").is_null()) << "nobody else can be called that";
        panel.kill();
    }
}

// In another tab the one before him may still be listed, or his address for mails.
TEST_F(Tenants, AreSparedByPagesThatShowTheFormerOneOfTheirName) {
    // Cuts the data-shown value out of acme's row, which tells one tenant from the next of the
    // same name. The result is empty when he isn't listed.
    const auto listed_now = [&] {
        const std::string text = admin.get("/tenants").body,
                          mark = "data-delete=\"acme\" data-shown=\"";
        const size_t at = text.find(mark);
        return at == text.npos ? ""
                               : text.substr(at + mark.size(),
                                             text.find('"', at + mark.size()) - at - mark.size());
    };
    add("acme");
    const std::string listed = listed_now();
    const auto edited = admin.get("/tenants/edit/acme");
    erase("acme", "1");
    add("acme");
    const json next = record("acme");
    // Sends the value with the deletion, as the button on the page does.
    const auto erase_on = [&](const std::string& shown) {
        return admin.said(admin.post("/tenants/delete",
                                     {{"username", "acme"}, {"purge", "1"}, {"shown", shown}}));
    };
    // The old page shows the former tenant, so its deletion must find nobody, although an acme
    // exists.
    EXPECT_EQ(erase_on(listed), "Unknown tenant.");
    EXPECT_EQ(
        admin.said(admin.submit(edited, "", {{"email", "former@b.example"}, {"quota_gb", "1"}})),
        "Invalid request.");
    // The edit page from before is stale for the reset as well; otherwise the next one would lose
    // his password.
    EXPECT_EQ(admin.said(admin.submit(edited, "/tenants/reset")), "Invalid request.");
    EXPECT_EQ(record("acme"), next);
    EXPECT_TRUE(exists(at("acme")));
    EXPECT_EQ(erase_on(listed_now()),
              "Tenant 'acme' deleted with all data (0 FTP account(s) and its folder removed).");
}

// The page was opened before he changed his address, and only the quota was changed on it.
TEST_F(Tenants, KeepWhatChangedSinceTheirPageWasOpened) {
    add("acme");
    const auto page = admin.get("/tenants/edit/acme");
    const auto save = [&](const char* field, const char* text) {
        admin.submit(page, "", {{field, text}});
        return text_of(record("acme").at("email")) + " " + dump_json(record("acme").at("quota_gb"));
    };
    panel.signed_in("acme").post("/settings", {{"form", "email"}, {"email", "new@b.example"}});
    EXPECT_EQ(save("quota_gb", "20"), "new@b.example 20");
    // The page still says 10 for the quota, but 20 has been saved since and must stay as well.
    EXPECT_EQ(save("email", "newer@b.example"), "newer@b.example 20");
}

TEST_F(Tenants, AReturningNameOpensNothingOfTheFormerOne) {
    EXPECT_EQ(add("acme"), "Tenant 'acme' created. A welcome email was sent.");
    Client before = panel.signed_in("acme");
    // Each thing that follows gives access to the former acme: a reset link, an FTP account, a
    // download link, a vault and a media link. Each link is tried while he exists, so that a later
    // refusal means something.
    admin.submit(admin.get("/tenants/edit/acme"), "/tenants/sendlink");
    // The first letter is the welcome mail, so the link is in the second, at index 1.
    const std::string letter =
        text_of(mail.wait_for(2).at(1).parsed().at("parts").at(0).at("content"));
    const size_t link = letter.find("/reset/");
    ASSERT_NE(link, letter.npos) << letter;
    const std::string reset = letter.substr(link, letter.find_first_of(" \r\n", link) - link);
    EXPECT_EQ(panel.client().get(reset).status, 200);
    before.post(
        "/users/add",
        {{"username", "laptop"}, {"password", "a good password"}, {"folder_select", "__new__"}});
    replace_file(at("acme/laptop/backup"), "x");
    const json made =
        before.post("/link", {{"path", storage::path_token("laptop/backup")}}).as_json();
    // Keeps just the path from "/dl/" on, because the client adds the panel's own address.
    const std::string url = text_of(member(made, "url")), file = url.substr(url.find("/dl/"));
    EXPECT_EQ(panel.client().get(file).status, 200);
    const int64_t epoch = int_of(record("acme").at("sess_epoch"));
    Db d(panel.data + "/app.db");
    // Some rows name acme directly, others just hang on such a row: pw_vaults and pw_devices
    // through acme-words, upload_link_files through the link, job_runs through the job. A deletion
    // that looked for his name alone would leave those behind.
    d.script(R"(
        INSERT INTO login_log(ts, user, ip) VALUES(1e10, 'acme', '192.0.2.1');
        INSERT INTO pw_creds(pwm_user, owner) VALUES('acme-words', 'acme');
        INSERT INTO pw_vaults(username, blob) VALUES('acme-words', 'sealed');
        INSERT INTO pw_devices(id, username) VALUES('phone', 'acme-words');
        INSERT INTO upload_links(id, emitter, target_dir, created, expires)
            VALUES('link', 'acme', '/', 0, 1e10);
        INSERT INTO upload_link_files(link_id, filename, size, ts) VALUES('link', 'a', 1, 0);
        INSERT INTO jobs(id, owner) VALUES('job', 'acme');
        INSERT INTO job_runs(job_id) VALUES('job'))");
    before.post("/vault/create", {{"pass", "the former one"}, {"pass2", "the former one"}});
    EXPECT_TRUE(exists(at("acme.vault")));
    replace_file(at("acme/film.mp4"), "x");
    const std::string cast = text_of(
        member(before.post("/cast/mint", {{"subpath", storage::path_token("film.mp4")}}).as_json(),
               "media"));
    const std::string film = cast.substr(cast.find("/media/"));
    EXPECT_EQ(panel.client().get(film).status, 200);

    EXPECT_EQ(erase("acme", "1"),
              "Tenant 'acme' deleted with all data (1 FTP account(s) and its folder removed). "
              "1 scheduled job(s) removed.");
    EXPECT_FALSE(exists(at("acme")));
    // The account must also be gone from the system's users, not just from the settings.
    EXPECT_FALSE(run({"getent", "passwd", "laptop"}).ok());
    EXPECT_EQ(erase("acme", "1"), "Unknown tenant.");

    EXPECT_FALSE(exists(at("acme.vault")));
    // No other tenant was made here, so any row that is left is his.
    for (const char* table : {"login_log", "pw_creds", "pw_vaults", "pw_devices", "upload_links",
                              "upload_link_files", "jobs", "job_runs", "cast_tokens"})
        EXPECT_EQ((*d.one(format("SELECT COUNT(*) FROM %s", table)))[0].integer(), 0) << table;

    EXPECT_EQ(add("acme"), "Tenant 'acme' created. A welcome email was sent.");
    // An address of its own makes the former's visit recognisable: his old session is sent to the
    // login, and the next one's page must not list it among his own.
    before.address = "10.0.0.7";
    EXPECT_EQ(before.get("/").location().substr(0, 6), "/login");
    EXPECT_FALSE(panel.signed_in("acme").get("/").has("10.0.0.7")) << "he was never there";
    EXPECT_NE(panel.client().get(reset).status, 200);
    // The same paths exist again with other contents, so a link that was remembered by path would
    // now hand out somebody else's file.
    make_folders(at("acme/laptop"));
    replace_file(at("acme/laptop/backup"), "somebody else's");
    EXPECT_EQ(panel.client().get(file).status, 404);
    replace_file(at("acme/film.mp4"), "somebody else's");
    EXPECT_EQ(panel.client().get(film).status, 403);
    EXPECT_EQ(read_file(panel.data + "/cast_state.json"), "{}");
    // Each change of his password added one: he must not have come near the new one's.
    EXPECT_GT(std::abs(int_of(record("acme").at("sess_epoch")) - epoch), 1000);
}

TEST_F(Tenants, KeepTheirLinksWhenTheClockIsSetBack) {
    add("acme");
    replace_file(at("acme/backup"), "x");
    panel.kill();
    // Puts his creation far into the future, as if the clock had been set back since. A link made
    // now then seems older than its owner, and must not be taken for one of a former tenant.
    Db(panel.data + "/app.db")
        .script(
            "UPDATE users SET extra = json_set(extra, '$.created', 9e9) WHERE username = 'acme'");
    panel.start();
    const json made =
        panel.signed_in("acme").post("/link", {{"path", storage::path_token("backup")}}).as_json();
    const std::string url = text_of(member(made, "url"));
    EXPECT_EQ(panel.client().get(url.substr(url.find("/dl/"))).status, 200);
}

// That vault opens with its own passphrase only, which the next one of that name doesn't know.
TEST_F(Tenants, HaveNothingOfAFormerVaultOrOfLinksIntoAFormerHome) {
    add("acme");
    Client former = panel.signed_in("acme");
    const Values words{{"pass", "the former one"}, {"pass2", "the former one"}};
    former.post("/vault/create", words);
    // A sparse file that counts as 2 GB without taking the room. The next acme gets a quota of 1
    // GB, so counting the former vault as his would suspend him at once.
    run({"truncate", "-s", "2G", at("acme.vault/old")});
    // This link belongs to the administrator but leads into the tenant's home.
    const json drop = admin.post("/uplink", {{"dir", storage::path_token("acme")}}).as_json();
    const std::string url = text_of(member(drop, "url")), link = url.substr(url.find("/up/"));
    EXPECT_TRUE(panel.client().upload(link, {{"a", "x"}}).has("true"));
    erase("acme", "0");
    EXPECT_TRUE(panel.client().upload(link, {{"b", "x"}}).has("true"))
        << "it is his own folder now";
    remove_tree(at("acme"));
    add("acme", "1");
    // The folder has the same path but a new owner, so the administrator's old link must not put
    // files into it.
    EXPECT_FALSE(panel.client().upload(link, {{"c", "x"}}).has("true"));
    EXPECT_TRUE(list_folder(at("acme")).empty());
    Client tenant = panel.signed_in("acme");
    EXPECT_FALSE(tenant.get("/").has("2.0 GB"));
    EXPECT_FALSE(admin.get("/tenants").has("2.0 GB"));
    EXPECT_FALSE(truthy(member(record("acme"), "ftp_suspended")));
    // The name acme.vault is still taken by the former vault. It is moved aside to acme.1.vault,
    // with its contents, and the new one starts empty.
    EXPECT_EQ(tenant.said(tenant.post("/vault/create", words)), "Vault created and unlocked.");
    EXPECT_FALSE(exists(at("acme.vault/old")));
    EXPECT_TRUE(exists(at("acme.1.vault/old")));
    // The vault that was moved aside stays out of the listing, as vault folders do.
    EXPECT_FALSE(admin.get("/browse/").has("acme.1"));
    EXPECT_FALSE(truthy(member(record("acme"), "ftp_suspended")));
    // What an administrator kept stays until he deletes it himself.
    erase("acme", "1");
    EXPECT_TRUE(exists(at("acme.1.vault/old")));
    EXPECT_FALSE(exists(at("acme.vault")));
}

TEST_F(Tenants, LeaveTheirDataUnlessToldOtherwise) {
    add("acme");
    // An empty folder is enough here: what is tested is that the vault is remembered as retired
    // and hidden from the listing, not what is in it.
    make_folders(at("acme.vault"));
    replace_file(at("acme/backup"), "x");
    const json made =
        panel.signed_in("acme").post("/link", {{"path", storage::path_token("backup")}}).as_json();
    const std::string url = text_of(member(made, "url")), link = url.substr(url.find("/dl/"));
    EXPECT_EQ(panel.client().get(link).status, 200);
    panel.signed_in("acme").post(
        "/users/add",
        {{"username", "keeper"}, {"password", "a good password"}, {"folder_select", "__new__"}});
    const std::string kept = erase("acme", "0");
    EXPECT_TRUE(
        kept.starts_with("Tenant 'acme' login removed. Its folder and FTP accounts were kept"))
        << kept;
    EXPECT_TRUE(exists(at("acme/backup")));
    EXPECT_TRUE(run({"getent", "passwd", "keeper"}).ok()) << "backups go on";
    EXPECT_EQ(member(panel.settings(), "vaults_retired"), json_array{"acme"});
    EXPECT_FALSE(admin.get("/browse/").has("acme.vault"));
    EXPECT_EQ(panel.client().get(link).status, 404) << "who gave it away has no say there any more";

    // What can't be deleted is named.
    add("stone");
    replace_file(at("stone/rock"), "x");
    // Mounted onto itself, the home is a mount point: the file in it can be deleted, but the
    // folder can't be removed and fails as busy.
    run({"mount", "--bind", at("stone"), at("stone")});
    const std::string text = erase("stone", "1");
    EXPECT_EQ(text,
              "Tenant 'stone' login removed, but not all of its data could be deleted. Left: its "
              "folder (Device or "
              "resource busy).");
    run({"umount", at("stone")});
}

TEST_F(Tenants, MakeNothingNewDuringTheirDeletion) {
    add("acme");
    Client tenant = panel.signed_in("acme");
    const auto account = [](const char* name) {
        return Values{
            {"username", name}, {"password", "a good password"}, {"folder_select", "__new__"}};
    };
    tenant.post("/users/add", account("laptop"));
    const std::string tool = "/usr/local/sbin/userdel", mark = at("begun");
    // This script is found before the real userdel. It leaves a mark, waits a second and then runs
    // the real one, so the thread below acts while the deletion is under way.
    replace_file(tool, "#!/bin/sh\ntouch " + mark + "\nsleep 1\nexec /usr/sbin/userdel \"$@\"\n",
                 0755);
    std::thread late([&] {
        EXPECT_TRUE(appears(mark));
        // He is locked out from the start of the deletion, though his accounts are still being
        // removed.
        EXPECT_THROW(panel.signed_in("acme"), std::runtime_error);
        // This session was opened before, so the check has to be made for the request too and not
        // just at sign-in.
        EXPECT_NE(tenant.post("/users/add", account("late")).location(), "/");
    });
    EXPECT_EQ(erase("acme", "1"),
              "Tenant 'acme' deleted with all data (1 FTP account(s) and its folder removed).");
    late.join();
    remove_file(tool);
    EXPECT_FALSE(run({"getent", "passwd", "late"}).ok());
    EXPECT_FALSE(exists(at("acme")));
}

// Where the power goes between the two, his missing home would pass for a missing disk: nobody could
// delete the rest.
TEST_F(Tenants, LoseTheirHomeLast) {
    add("acme");
    make_folders(at("acme.vault"));
    // 20000 files make the removal of the vault slow enough that a wrong order would be seen.
    run({"sh", "-c", "cd \"$0\" && seq 20000 | xargs touch", at("acme.vault")});
    auto deletion = std::async(std::launch::async, [&] { return erase("acme", "1"); });
    while (exists(at("acme"))) ::usleep(100);
    // Looked at as soon as the home is gone and before the deletion has returned: the vault must
    // already have been deleted.
    EXPECT_FALSE(exists(at("acme.vault")));
    deletion.get();
}

TEST_F(Tenants, AreNotLockedOutByADeletionThatWasCutShort) {
    add("acme");
    panel.signed_in("acme").post(
        "/users/add",
        {{"username", "laptop"}, {"password", "a good password"}, {"folder_select", "__new__"}});
    const std::string tool = "/usr/local/sbin/userdel";
    // The script kills its parent, the process that called userdel, so the deletion stops in the
    // middle and the request ends without an answer.
    replace_file(tool, "#!/bin/sh\nkill -9 $PPID\n", 0755);
    EXPECT_THROW(erase("acme", "1"), std::runtime_error);
    remove_file(tool);
    panel.kill();
    panel.start();
    // The lock that a deletion puts on him must not outlast the restart, or he could neither sign
    // in nor be helped.
    EXPECT_NO_THROW(panel.signed_in("acme"));

    // Settings from before a suspension know nothing of it, and nobody would open the accounts again.
    const auto page = [&] { return admin.get("/tenants/edit/acme"); };
    EXPECT_TRUE(page().has("✓ Active"));
    // Locked behind the panel's back: the page has to ask the system for the state and not rely on
    // its own settings.
    run({"usermod", "-L", "laptop"});
    EXPECT_TRUE(page().has("Some accounts are locked"));
    const std::string busy = "/usr/local/sbin/usermod";
    // With a usermod that fails, the panel must say that accounts are still locked instead of
    // reporting success.
    replace_file(busy, "#!/bin/sh\nexit 1\n", 0755);
    EXPECT_TRUE(admin.said(admin.submit(page(), "/ftp/enable"))
                    .starts_with("Some FTP accounts could not be re-enabled"));
    EXPECT_TRUE(admin.refused);
    remove_file(busy);
    EXPECT_EQ(admin.said(admin.submit(page(), "/ftp/enable")), "FTP accounts enabled.");
    EXPECT_FALSE(admin.refused);
    EXPECT_TRUE(page().has("✓ Active"));
    erase("acme", "1");
}

TEST_F(Tenants, AreNoAdministrators) {
    const json before = record("admin");
    // The same form goes to each address with the administrator's name. None of them may treat him
    // as a tenant, or his login could be deleted or changed from the tenants page.
    for (const auto& [path, text] : {std::pair{"/tenants/delete", "Unknown tenant."},
                                     {"/tenants/edit/admin", "Invalid request."},
                                     {"/tenants/reset", "Invalid request."},
                                     {"/tenants/sendlink", "Unknown user."}})
        EXPECT_EQ(admin.said(admin.post(path, {{"username", "admin"},
                                               {"email", "a@b.example"},
                                               {"quota_gb", "1"},
                                               {"purge", "1"}})),
                  text);
    EXPECT_EQ(record("admin"), before);
}

TEST_F(Tenants, GetANewPasswordOnlyWhenItReachesThem) {
    add("acme");
    const auto lacks_mail = [&](const char* page) {
        return admin.get(page).has("Mail isn&#39;t configured");
    };
    for (const char* page : {"/tenants", "/tenants/edit/acme"}) EXPECT_FALSE(lacks_mail(page));
    // Compares the stored hash, which shows a changed password without knowing it.
    const json before = record("acme").at("hash");
    const std::string wrong =
        admin.said(admin.post("/tenants/edit/acme", {{"email", "nowhere"}, {"quota_gb", "5"}}));
    EXPECT_EQ(wrong, "A valid email is required (used for password recovery).");
    EXPECT_TRUE(admin.refused);
    EXPECT_EQ(admin.said(admin.post("/tenants/reset", {{"username", "acme"}})),
              "New password generated and emailed to acme@b.example.");
    EXPECT_FALSE(admin.refused);
    const json after = record("acme").at("hash");
    EXPECT_NE(after, before);
    // Nothing is expected to answer on port 1, so mail counts as configured but sending fails.
    admin.post("/settings",
               {{"form", "smtp"}, {"host", "127.0.0.1"}, {"port", "1"}, {"security", "none"}});
    const std::string failed = admin.said(admin.post("/tenants/reset", {{"username", "acme"}}));
    EXPECT_TRUE(failed.starts_with("Reset cancelled — could not send the email (")) << failed;
    EXPECT_TRUE(admin.refused);
    // The hash is still the one whose password did reach him; a reset that couldn't be sent must
    // not lock him out.
    EXPECT_EQ(record("acme").at("hash"), after);
    // An empty host switches mail off, and then both pages say so before anybody tries a reset.
    admin.post("/settings", {{"form", "smtp"}, {"host", ""}});
    for (const char* page : {"/tenants", "/tenants/edit/acme"}) EXPECT_TRUE(lacks_mail(page));
}

// Works without a running panel, on the settings and storage of this process, so that a test can
// hold the very locks that delete_tenant needs.
struct TenantDeletions : ::testing::Test {
    const std::string home = join_path(STORAGE_ROOT, "acme");
    void SetUp() override {
        init_db();
        make_folders(home);
        tenant_is("former");
    }
    // Replaces the users with a single acme of the given id. Calling it again with another id is
    // the same as deleting him and giving his name to somebody else.
    static void tenant_is(const char* id) {
        CONFIG.update([&](json_object& all) {
            all["web_users"] = {{"acme", {{"role", "tenant"}, {"id", id}}}};
        });
    }
    // Runs on its own thread, because the tests hold something that the deletion has to wait for.
    static std::future<TenantDeletion> begin() {
        return std::async(std::launch::async, [] { return delete_tenant("acme", true); });
    }
};

// Somebody else's deletion comes first, and the name is given away again.
TEST_F(TenantDeletions, SpareTheNextOfThatName) {
    std::future<TenantDeletion> late;
    {
        // While this is held, the deletion begins for "former" and has to wait. The id changes
        // before it is let go, so the deletion must compare again after waiting and refuse.
        const storage::AccountChanges others;
        late = begin();
        ::usleep(300'000);
        tenant_is("next");
    }
    EXPECT_FALSE(late.get().refusal.empty());
    EXPECT_TRUE(accounts::is_tenant("acme") && is_folder(home));
}

// His script can take a minute to end.
TEST_F(TenantDeletions, KeepNobodyFromHisFolders) {
    // A job of acme seems to be running, so the deletion waits for it to end.
    ASSERT_EQ(scheduler::take_slot({.id = "slow", .owner = "acme"}), scheduler::Slot::taken);
    auto deletion = begin();
    ::usleep(300'000);
    auto other = std::async(std::launch::async, [] { storage::no_account_changes(); });
    // The other thread needs the lock on account changes and must get it within 5 seconds. It
    // couldn't if the deletion held that lock while waiting for the job.
    EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // Has to come before the result is read: the deletion waits for this slot.
    scheduler::free_slot("slow");
    EXPECT_EQ(deletion.get().refusal, "");
}

// Where the power goes in between, a tenant without a home seems to be on a missing disk: nobody could
// delete him with his data any more.
TEST_F(TenantDeletions, TakeTheTenantBeforeTheLastOfHisHome) {
    replace_file(home + "/folder", "x");
    std::future<TenantDeletion> deletion;
    // The contents may go while the lock is held, but the tenant can't be forgotten yet. The extra
    // 100 ms give a deletion with the wrong order time to remove the home too.
    storage::with_quota_lock([&] {  // he is forgotten under it
        deletion = begin();
        while (exists(home + "/folder")) ::usleep(1000);
        ::usleep(100'000);
        EXPECT_TRUE(is_folder(home));
    });
    EXPECT_EQ(deletion.get().refusal, "");
    EXPECT_FALSE(exists(home));
}

}  // namespace
}  // namespace zarn::admin
