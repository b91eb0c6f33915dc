#include <gtest/gtest.h>
#include <unistd.h>

#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/mail_server.h"
#include "support/panel.h"

namespace zarn::admin {
namespace {

using testing::Client;
using testing::MailServer;
using testing::Panel;

struct Tenants : ::testing::Test {
    MailServer mail;
    Panel panel{{{"smtp", mail.settings()}}};
    Client admin = panel.signed_in("admin");

    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
    std::string add(const std::string& name, const std::string& quota = "10") {
        return admin.said(admin.post("/tenants/add", {{"username", name},
                                                      {"password", Panel::password_of(name)},
                                                      {"email", name + "@b.example"},
                                                      {"quota_gb", quota}}));
    }
    std::string erase(const std::string& name, const char* purge) {
        return admin.said(admin.post("/tenants/delete", {{"username", name}, {"purge", purge}}));
    }
    json record(const std::string& name) const {
        return member(member(panel.settings(), "web_users"), name);
    }
};

TEST_F(Tenants, AreRefusedWhereTheyWouldTakeWhatExists) {
    for (const char* folder : {"taken", "bob.vault", "datastore1"}) make_folders(at(folder));
    for (const auto& [name, quota, text] : std::vector<std::array<std::string, 3>>{
             {"Upper", "1",
              "Invalid tenant name. Use lowercase letters, digits, _ and - (start with a letter)."},
             {"admin", "1", "A web user named 'admin' already exists."},
             {"vovirud", "1", "'vovirud' is reserved by the system and cannot be used."},
             {"taken", "1",
              "'taken' collides with an existing folder or account in /storage. Pick another "
              "name."},
             {"bob", "1",
              "'bob' collides with an existing folder or account in /storage. Pick another name."},
             {"datastore1", "1", "That name is reserved for storage datastores."},
             {"eve", "1.5", "Quota must be a whole number of GB (0 = unlimited)."}}) {
        EXPECT_EQ(add(name, quota), text);
        EXPECT_EQ(record(name).is_null(), name != "admin");
    }
    EXPECT_FALSE(exists(at("eve")));
}

TEST_F(Tenants, AReturningNameOpensNothingOfTheFormerOne) {
    EXPECT_EQ(add("acme"), "Tenant 'acme' created. A welcome email was sent.");
    Client before = panel.signed_in("acme");
    admin.post("/tenants/sendlink", {{"username", "acme"}});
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

    EXPECT_EQ(erase("acme", "1"),
              "Tenant 'acme' deleted with all data (1 FTP account(s) and its folder removed).");
    EXPECT_FALSE(exists(at("acme")));
    EXPECT_FALSE(run({"getent", "passwd", "laptop"}).ok());
    EXPECT_EQ(erase("acme", "1"), "Unknown tenant.");

    usleep(1100000);  // epochs are counted in seconds
    EXPECT_EQ(add("acme"), "Tenant 'acme' created. A welcome email was sent.");
    EXPECT_EQ(before.get("/").location().substr(0, 6), "/login");
    EXPECT_NE(panel.client().get(reset).status, 200);
}

TEST_F(Tenants, LeaveTheirDataUnlessToldOtherwise) {
    add("acme");
    make_folders(at("acme.vault"));
    replace_file(at("acme/backup"), "x");
    const std::string kept = erase("acme", "0");
    EXPECT_TRUE(
        kept.starts_with("Tenant 'acme' login removed. Its folder and FTP accounts were kept"))
        << kept;
    EXPECT_TRUE(exists(at("acme/backup")));
    EXPECT_EQ(member(panel.settings(), "vaults_retired"), json_array{"acme"});
    EXPECT_FALSE(admin.get("/browse/").has("acme.vault"));

    // What can't be deleted is named.
    add("stone");
    replace_file(at("stone/rock"), "x");
    run({"mount", "--bind", at("stone"), at("stone")});
    const std::string text = erase("stone", "1");
    EXPECT_EQ(text,
              "Tenant 'stone' login removed, but not all of its data could be deleted. Left: its "
              "folder (some files "
              "could not be removed).");
    run({"umount", at("stone")});
}

TEST_F(Tenants, StayWhileABackupIsRunning) {
    add("acme");
    panel.signed_in("acme").post(
        "/users/add",
        {{"username", "laptop"}, {"password", "a good password"}, {"folder_select", "__new__"}});
    replace_file(at("acme/laptop/backup"), "x");
    const std::string session = trim(run({"setpriv", "--reuid=laptop", "--clear-groups", "sh", "-c",
                                          "sleep 60 >/dev/null 2>&1 & echo $!"})
                                         .out);
    EXPECT_NE(erase("acme", "1")
                  .find("was not deleted, its data is still there: userdel: user "
                        "laptop is currently used by process"),
              std::string::npos);
    EXPECT_TRUE(exists(at("acme/laptop/backup")));
    EXPECT_EQ(panel.signed_in("acme").get("/").status, 200);

    run({"sh", "-c", "kill " + session + "; while kill -0 " + session + "; do sleep 0.01; done"});
    EXPECT_EQ(erase("acme", "1"),
              "Tenant 'acme' deleted with all data (1 FTP account(s) and its folder removed).");
}

TEST_F(Tenants, TakeAlongWhatTheyMakeDuringTheirDeletion) {
    add("acme");
    panel.signed_in("acme").post(
        "/users/add",
        {{"username", "laptop"}, {"password", "a good password"}, {"folder_select", "__new__"}});
    const std::string tool = "/usr/local/sbin/userdel";
    replace_file(tool,
                 "#!/bin/sh\n/usr/sbin/userdel \"$@\" && [ $1 = laptop ] || exit\n"
                 "useradd -M -d " +
                     at("acme/late") + " late && echo late >>/etc/vsftpd.userlist\n",
                 0755);
    EXPECT_EQ(erase("acme", "1"),
              "Tenant 'acme' deleted with all data (2 FTP account(s) and its folder removed).");
    remove_file(tool);
    EXPECT_FALSE(run({"getent", "passwd", "late"}).ok());
}

TEST_F(Tenants, GetANewPasswordOnlyWhenItReachesThem) {
    add("acme");
    const json before = record("acme").at("hash");
    const std::string wrong =
        admin.said(admin.post("/tenants/edit/acme", {{"email", "nowhere"}, {"quota_gb", "5"}}));
    EXPECT_EQ(wrong, "A valid email is required (used for password recovery).");
    EXPECT_EQ(admin.said(admin.post("/tenants/reset", {{"username", "acme"}})),
              "New password generated and emailed to acme@b.example.");
    const json after = record("acme").at("hash");
    EXPECT_NE(after, before);
    admin.post("/settings",
               {{"form", "smtp"}, {"host", "127.0.0.1"}, {"port", "1"}, {"security", "none"}});
    const std::string failed = admin.said(admin.post("/tenants/reset", {{"username", "acme"}}));
    EXPECT_TRUE(failed.starts_with("Reset cancelled — could not send the email (")) << failed;
    EXPECT_EQ(record("acme").at("hash"), after);
}

}  // namespace
}  // namespace zarn::admin
