/*
 * Runs a panel of its own for each test, signs in as administrator or tenant, and checks the text
 * of the pages that come back. Between requests the tests change what lies behind the panel, by
 * writing to its database, its storage folder, mounts or the service manager's folder, so a page
 * has to reflect the present state rather than that at the start. Warnings about disks are checked
 * from both sides: the administrator sees them with the path in bold, the tenant does not.
 * Mounting and writing under /run need root rights, and such changes are undone in the test
 * because they reach beyond the panel's own data.
 */
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <unistd.h>

#include <cstdio>

#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::reports {
namespace {

using testing::Client;
using testing::Panel;

TEST(Dashboard, ShowsTheOwnLastSignInsNewestFirst) {
    const Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client alice = panel.signed_in("alice");
    Db d(panel.data + "/app.db");
    auto sign_in = [&](const std::string& user, const std::string& ip, const char* device) {
        // Every row gets the time 0, so the order expected below can't come from the time and has
        // to follow the order of insertion.
        d.run("INSERT INTO login_log(ts, user, ip, device, ua, kind) VALUES(0, ?, ?, ?, '', '')",
              user, ip, device);
    };
    for (int i = 1; i <= 9; i++) sign_in("alice", format("192.0.2.%d", i), "Firefox");
    // Local addresses must be left out before the list is cut to eight. If they took places, the
    // newest eight of alice would be 10, the three local ones, 9, 8, 7 and 6, and only five would
    // be shown.
    for (const char* local : {"127.0.0.1", "::1", "localhost"}) sign_in("alice", local, "Firefox");
    sign_in("admin", "192.0.2.99", "Firefox");
    sign_in("alice", "192.0.2.10", "");
    // The panel reads through its own connection and sees the rows only once they are committed.
    d.commit();

    const std::string page = alice.get("/").body;
    std::string shown;
    // The searched text is 14 characters long, so at + 14 is where the last number of the address
    // starts. Searching for '<' from at + 1 skips the one that opens the code tag and finds the
    // one that closes it.
    for (size_t at = 0; (at = page.find("<code>192.0.2.", at)) != page.npos; at++)
        shown += page.substr(at + 14, page.find('<', at + 1) - at - 14) + " ";
    EXPECT_EQ(shown, "10 9 8 7 6 5 4 3 ");
    EXPECT_EQ(page.find("127.0.0.1"), page.npos);
}

TEST(Dashboard, GivesAccessBackWithTheViewAfterMakingRoom) {
    json_object alice = Panel::user("alice", "tenant");
    alice["quota_gb"] = 1;
    const Panel panel({{"web_users", {{"alice", alice}}}, {"quota_vault_notice", {"alice"}}});
    Client client = panel.signed_in("alice");
    const std::string big = panel.storage + "/alice/big";
    make_folders(parent_path(big));
    // This makes a sparse file, which has the size but takes hardly any space on the disk. 1025 MB
    // is just over the limit of 1024 MB, and both round to 1.0 GB in the text.
    run({"truncate", "-s", "1025M", big});
    EXPECT_TRUE(client.get("/").has("You are using 1.0 GB of your 1.0 GB limit"));
    EXPECT_FALSE(client.get("/").has("Some tenants were suspended"));  // that list is for others
    EXPECT_TRUE(panel.signed_in("admin").get("/").has("Some tenants were suspended"));
    remove_file(big);
    // Both checks use this one response, since the first view after the removal must already give
    // access back. A second request could hide that it came one view late.
    const auto page = client.get("/");
    EXPECT_FALSE(page.has("Your FTP access is suspended"));
    EXPECT_TRUE(page.has("This is your own storage limit"));
}

TEST(Dashboard, SaysWhenItIsTheNumberOfFilesThatIsTooMuch) {
    json_object alice = Panel::user("alice", "tenant");
    // The limit is given in GB, so this makes it 100,000 bytes.
    alice["quota_gb"] = 100'000.0 / double(GB);
    const Panel panel({{"web_users", {{"alice", alice}}}});
    Client client = panel.signed_in("alice"), admin = panel.signed_in("admin");
    const char* why = "too many files and folders";
    // One digit for each page, in the order own dashboard, list of tenants, form of the tenant:
    // "100" would mean that only alice is told.
    const auto is_said = [&] {
        return format("%d%d%d", client.get("/").has(why), admin.get("/tenants").has(why),
                      admin.get("/tenants/edit/alice").has(why));
    };
    EXPECT_EQ(is_said(), "000");
    // Empty folders add no file contents, so only their number can exceed what this small limit
    // allows.
    for (int i = 0; i < 30; i++) make_folders(format("%s/alice/%d", panel.storage, i));
    EXPECT_EQ(is_said(), "111");
    EXPECT_EQ(client.said(client.post("/folders/create", {{"folder", "more"}})),
              "Storage quota exceeded. Delete some files or ask an administrator to raise your "
              "quota.");
    // One byte over the limit. The 30 folders are still there, but now the size is too much as
    // well, and the text about the number must give way.
    replace_file(panel.storage + "/alice/big", std::string(100'001, 'x'));
    EXPECT_EQ(is_said(), "000");
}

// Backups fail there, though all pages show much room.
TEST(Dashboard, TellsTheAdministratorWhichDiskTakesNoFiles) {
    const Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");
    const std::string disk = panel.storage + "/datastore1";
    make_folders(disk);
    ASSERT_EQ(::mount("disk", disk.c_str(), "tmpfs", 0, "nr_inodes=100"), 0);
    const char* full = "hardly any more files";
    EXPECT_FALSE(admin.get("/").has(full));
    // The root folder of the tmpfs takes one of the 100 inodes and these take 97, which leaves 2.
    for (int i = 0; i < 97; i++) make_folders(format("%s/%d", disk, i));
    EXPECT_TRUE(admin.get("/").has(full) && admin.get("/").has("<b>" + disk + "</b>"));
    EXPECT_FALSE(alice.get("/").has(full));
    const char* closed = "A disk can only be read";
    EXPECT_FALSE(admin.get("/").has(closed));
    // A remount ignores the source and the type, hence the null pointers, and keeps the folders
    // made above.
    ASSERT_EQ(::mount(nullptr, disk.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
    EXPECT_TRUE(admin.get("/").has(closed) && admin.get("/").has("<b>" + disk + "</b>"));
    EXPECT_FALSE(alice.get("/").has(closed));
    ASSERT_EQ(::umount(disk.c_str()), 0);
}

TEST(Dashboard, IsThereWhileTheDiskBehindTheStorageIsNot) {
    Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    make_folders(panel.storage + "/alice");
    const std::string disk = panel.storage + ".disk", away = panel.storage + ".away";
    // The storage becomes a link to the disk, so that moving the disk away leaves a link that
    // leads nowhere.
    ASSERT_EQ(::rename(panel.storage.c_str(), disk.c_str()), 0);
    ASSERT_EQ(::symlink(disk.c_str(), panel.storage.c_str()), 0);
    // The first round loses the disk while the panel runs, the second has the panel start without
    // it.
    for (const bool restarted : {false, true}) {
        panel.kill();
        panel.start();
        Client admin = panel.signed_in("admin");
        EXPECT_FALSE(admin.get("/").has("A disk is missing"));
        ASSERT_EQ(::rename(disk.c_str(), away.c_str()), 0);
        if (restarted) panel.kill(), panel.start();
        const auto page = admin.get("/");
        EXPECT_EQ(page.status, 200);
        EXPECT_TRUE(page.has("A disk is missing") && page.has("<b>" + disk + "</b>"));
        EXPECT_FALSE(panel.signed_in("alice").get("/").has(disk));
        EXPECT_TRUE(admin.get("/reports").has("A disk is missing"));  // 0 files would be a lie
        const auto report = admin.get("/reports/pdf");
        // Text in a PDF is usually compressed, so it is extracted first; the two dashes stand for
        // standard input and output.
        EXPECT_NE(
            run({"pdftotext", "-", "-"}, {.input = report.body}).out.find("A disk is missing"),
            std::string::npos);
        for (const char* path : {"/tenants", "/disks"})
            EXPECT_EQ(admin.get(path).status, 200) << path;
        EXPECT_FALSE(exists(disk)) << "what was made there would pass for the storage";
        // The next round starts with the disk in place again.
        ASSERT_EQ(::rename(away.c_str(), disk.c_str()), 0);
    }
}

// As on another host with the settings alone: no table names the disk.
TEST(Dashboard, TellsTheAdministratorOfHomesThatArentThere) {
    Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client admin = panel.signed_in("admin");
    EXPECT_FALSE(admin.get("/").has("A disk is missing"));
    // Only an empty folder can be removed this way, so nothing may have been put into the home
    // before.
    ASSERT_EQ(::rmdir((panel.storage + "/alice").c_str()), 0);
    for (const char* page : {"/", "/reports"})
        EXPECT_TRUE(admin.get(page).has("<b>" + panel.storage + "/alice</b>")) << page;
}

TEST(Dashboard, TellsTheAdministratorWhatElseKeepsPeopleFromTheirFiles) {
    Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");
    const char *ftp = "The FTP service isn", *link = "The folder of a tenant is a link";
    // With no record of any unit there is nothing to tell from, so no warning is expected.
    EXPECT_FALSE(admin.get("/").has(ftp) || admin.get("/").has(link));
    // As the service manager tells of its running units.
    const std::string units = "/run/systemd/units";
    make_folders(units);
    const std::string own = units + "/invocation:quenlo.service",
                      ftp_unit = units + "/invocation:vsftpd.service";
    // The targets of these links are plain text, not paths. A check that follows them would find
    // nothing; the link itself has to be looked at.
    ASSERT_EQ(::symlink("0123", own.c_str()), 0);
    for (const char* page : {"/", "/tenants/edit/alice"})
        EXPECT_TRUE(admin.get(page).has(ftp)) << page;
    EXPECT_FALSE(alice.get("/").has(ftp));
    ASSERT_EQ(::symlink("4567", ftp_unit.c_str()), 0);
    EXPECT_FALSE(admin.get("/").has(ftp));
    ASSERT_TRUE(::unlink(own.c_str()) == 0 && ::unlink(ftp_unit.c_str()) == 0);

    const std::string home = panel.storage + "/alice", disk = panel.storage + ".disk";
    ASSERT_EQ(::rename(home.c_str(), disk.c_str()), 0);
    ASSERT_EQ(::symlink(disk.c_str(), home.c_str()), 0);
    EXPECT_TRUE(admin.get("/").has(link) && admin.get("/").has("<b>" + home + "</b>"));
    EXPECT_TRUE(alice.get("/").has("Please tell the administrator"));
    // This removes the link alone; the folder it led to stays and is mounted below.
    ASSERT_EQ(::unlink(home.c_str()), 0);
    make_folders(home);
    replace_file(disk + "/backup", "x");
    // A bind mount shows the same folder at the same place without a link, so the warning must go
    // and the file written to the disk must appear in the home.
    ASSERT_EQ(::mount(disk.c_str(), home.c_str(), "", MS_BIND, ""), 0);
    EXPECT_FALSE(admin.get("/").has(link));
    EXPECT_TRUE(alice.get("/browse").has("backup"));
    ASSERT_EQ(::umount(home.c_str()), 0);
}

}  // namespace
}  // namespace zarn::reports
