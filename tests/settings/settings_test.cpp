#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "core/constants.h"
#include "core/register.h"
#include "host/clock.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/sntp.h"
#include "platform/text.h"
#include "support/mail_server.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::settings {
namespace {

using testing::Client;
using testing::MailServer;
using testing::Panel;

constexpr const char* NEW = "quite another one";

// Changes this in a card of the page, saves it and returns what the page says then.
std::string save(Client& client, const Values& changes) {
    return client.said(client.submit(client.get("/settings"), "", changes));
}

json saved(const Panel& panel, std::string_view key) {
    return member(panel.settings(), key);
}

TEST(Settings, ATenantSeesAndChangesTheOwnAccountAlone) {
    Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client alice = panel.signed_in("alice"), other = panel.signed_in("alice");
    const auto commands = panel.commands();
    const auto page = alice.get("/settings");
    EXPECT_EQ(panel.commands(), commands) << "the host is nothing to a tenant";
    EXPECT_TRUE(page.has("My account"));
    EXPECT_FALSE(page.has("SMTP"));

    for (const char* form :
         {"smtp", "smtptest", "session_timeout", "publicurl", "logging", "unknown"})
        EXPECT_EQ(
            alice.said(alice.post(
                "/settings", {{"form", form}, {"host", "evil"}, {"public_url", "https://evil"}})),
            "");
    EXPECT_TRUE(saved(panel, "smtp").is_null());
    EXPECT_TRUE(saved(panel, "public_url").is_null());

    EXPECT_EQ(save(alice, {{"form", "email"}, {"email", " "}}),
              "Please enter a valid email address.");
    EXPECT_TRUE(alice.refused);
    EXPECT_EQ(save(alice, {{"form", "email"}, {"email", " a@b.example "}}),
              "Contact email updated.");
    EXPECT_EQ(saved(panel, "web_users").at("alice").at("email"), "a@b.example");

    const std::string old = Panel::password_of("alice");
    for (const auto& [current, new1, new2, text] : std::vector<std::array<std::string, 4>>{
             {"wrong", NEW, "else", "Current password is incorrect."},
             {old, "", "", "New passwords do not match."},
             {old, "short", "short", "Password must be at least 8 characters."},
             {old, NEW, NEW, "Password updated."}}) {
        EXPECT_EQ(save(alice, {{"current", current}, {"new1", new1}, {"new2", new2}}), text);
        EXPECT_EQ(alice.refused, text != "Password updated.") << text;
    }
    EXPECT_EQ(alice.get("/settings").status, 200);
    EXPECT_EQ(other.get("/settings").status, 302) << "the other session ends";

    // Guesses count as those at the sign-in do.
    std::string told;
    for (int i = 0; i < 8; i++) told = save(alice, {{"current", "guess"}});
    EXPECT_TRUE(told.starts_with("Too many attempts.")) << told;
    EXPECT_TRUE(save(alice, {{"current", NEW}, {"new1", old}, {"new2", old}})
                    .starts_with("Too many attempts."));
    EXPECT_THROW(panel.signed_in("admin"), std::runtime_error);
}

TEST(Settings, AMailServerIsTriedWithoutShowingItsPassword) {
    MailServer server;
    Panel panel;
    Client admin = panel.signed_in("admin");
    EXPECT_EQ(save(admin, {{"form", "smtptest"}}), "Test failed: Mail (SMTP) is not configured.");
    EXPECT_TRUE(admin.refused);
    for (const char* pass : {"s3cret", ""}) {
        const Values form{{"form", "smtp"},
                          {"host", " 127.0.0.1 "},
                          {"port", std::to_string(server.port())},
                          {"security", "none"},
                          {"from", "box@b.example"},
                          {"pass", pass}};
        EXPECT_EQ(save(admin, form), "Mail settings saved.");
        EXPECT_FALSE(admin.refused);
    }
    for (const auto& [field, wrong] : std::vector<std::pair<std::string, std::string>>{
             {"host", "mail exemplu"}, {"host", "smtp://mail"}, {"port", "99999"}, {"port", "0"}})
        EXPECT_TRUE(save(admin, {{"form", "smtp"}, {field, wrong}}).starts_with("Enter a "))
            << wrong;
    EXPECT_EQ(saved(panel, "smtp").at("host"), "127.0.0.1");
    EXPECT_EQ(saved(panel, "smtp").at("pass"), "s3cret");
    EXPECT_FALSE(admin.get("/settings").has("s3cret"));

    EXPECT_EQ(save(admin, {{"form", "smtptest"}, {"to", "x@y.example"}}),
              "Test email sent to x@y.example.");
    ASSERT_EQ(server.received().size(), 1u);
    EXPECT_NE(server.received()[0].text.find("This is a test email from ZarnStorage."),
              std::string::npos);
}

TEST(Settings, NumbersAndAddressesAreKeptWithinTheirBounds) {
    Panel panel;
    Client admin = panel.signed_in("admin");
    const auto page = admin.get("/settings");
    struct Case {
        Values form;
        const char* key;
        json stored;
        const char* text;
    };
    for (const Case& c : std::vector<Case>{
             {{{"form", "dllink"}, {"hours", "1.5"}},
              "dl_link_hours",
              1.5,
              "Download-link validity saved."},
             {{{"form", "dllink"}, {"hours", "8761"}},
              "dl_link_hours",
              1.5,
              "Link validity (hours): 1–8760."},
             {{{"form", "dllink"}, {"hours", "nan"}},
              "dl_link_hours",
              1.5,
              "Link validity (hours): 1–8760."},
             {{{"form", "upload_links"},
               {"upload_links_enable", "on"},
               {"upload_link_hours", "99"}},
              "upload_link_hours",
              48,
              "Upload links ENABLED (default 48 h)."},
             {{{"form", "upload_links"}, {"upload_link_hours", "7.5"}},
              "upload_link_hours",
              7.5,
              "Upload links disabled (default 7.5 h)."},
             {{{"form", "upload_links"}, {"upload_link_hours", "nan"}},
              "upload_link_hours",
              48,
              "Upload links disabled (default 48 h)."},
             {{{"form", "upload_links"}, {"upload_link_hours", "-inf"}},
              "upload_link_hours",
              1,
              "Upload links disabled (default 1 h)."},
             {{{"form", "upload_links"}, {"upload_link_hours", "x"}},
              "upload_link_hours",
              24,
              "Upload links disabled (default 24 h)."},
             {{{"form", "session_timeout"},
               {"session_timeout_enable", "on"},
               {"session_timeout_min", "2000"}},
              "session_timeout_min",
              1440,
              "Automatic sign-out settings saved."},
             {{{"form", "session_timeout"}, {"session_timeout_enable", "on"}},
              "session_timeout_enabled",
              true,
              "Automatic sign-out settings saved."},
             {{{"form", "jobs_net"}, {"jobs_net_block", "on"}},
              "jobs_net_blocked",
              true,
              "Internet access for all scripts is now blocked."},
             {{{"form", "publicurl"}, {"public_url", " HTTPS://Box.example:8443// "}},
              "public_url",
              "HTTPS://Box.example:8443",
              "Public address saved."},
             {{{"form", "letsencrypt"},
               {"domain", "a.b\"; id; \".example"},
               {"email", "a@b.example"}},
              "le_domain",
              nullptr,
              "Enter a valid domain, e.g. storage.company.example."},
             {{{"form", "timezone"}, {"timezone", "Europe/../../../../etc/passwd"}},
              "timezone",
              nullptr,
              "Please choose a valid timezone."},
             {{{"form", "ntp"}, {"ntp1", "clock.example\nlisten on *"}},
              "ntp_servers",
              nullptr,
              "Not a valid IP or domain: clock.example\nlisten on *"},
             {{{"form", "publicurl"}, {"public_url", "http://box.example"}},
              "public_url",
              "HTTPS://Box.example:8443",
              "That is not a valid https:// address."},
             {{{"form", "publicurl"}, {"public_url", "https://[::1"}},
              "public_url",
              "HTTPS://Box.example:8443",
              "That is not a valid https:// address."},
             {{{"form", "publicurl"}}, "public_url", nullptr, "Public address saved."},
         }) {
        EXPECT_EQ(admin.said(admin.submit(page, "", c.form)), c.text);
        EXPECT_EQ(saved(panel, c.key), c.stored) << c.key;
    }
}

TEST(Settings, NobodyTakesTheAdministratorsAccountOfADemo) {
    Panel panel({{"demo_mode", true}});
    Client admin = panel.signed_in("admin");
    admin.post("/settings",
               {{"current", Panel::password_of("admin")}, {"new1", NEW}, {"new2", NEW}});
    panel.signed_in("admin");  // with the same password
}

TEST(Settings, GraceIsGivenToTenantsWhoseVaultCountsNow) {
    Panel panel(
        {{"web_users",
          {{"alice", Panel::user("alice", "tenant")}, {"bob", Panel::user("bob", "tenant")}}},
         {"quota_vault_notice", {"alice", "gone"}}});
    Client admin = panel.signed_in("admin");
    EXPECT_EQ(save(admin, {{"form", "quotagrace"}, {"quota_grace_days", "120"}}),
              "Quota grace period saved. Applied to 1 tenant(s) affected by the Vault change; any "
              "that were suspended "
              "are now re-enabled.");
    const json users = saved(panel, "web_users");
    EXPECT_NEAR(users.at("alice").at("quota_grace_until").to_number<double>(), now() + 90 * 86400,
                60);
    EXPECT_FALSE(users.at("bob").as_object().contains("quota_grace_until"));
}

// The forms that a page lacks.
std::vector<std::string> missing(const testing::Reply& page) {
    std::vector<std::string> names;
    for (const std::string& name : split_words(
             "email password session_timeout letsencrypt ftptls smtp smtptest cast dllink "
             "streaming_feat public_dl upload_links scheduler_feat jobs_net job_limits logging "
             "publicurl quotagrace check_update timezone ntpsync ntp network firewall"))
        if (!page.has("name=\"form\" value=\"" + name + "\"")) names.push_back(name);
    return names;
}

TEST(Settings, AHangingHostTakesNothingFromThePage) {
    // Programs of this test's own come before the host's.
    const testing::TempFolder programs;
    const std::string path = getenv("PATH");
    setenv("PATH", (programs.path + ":" + path).c_str(), 1);
    Panel panel;
    setenv("PATH", path.c_str(), 1);
    Client admin = panel.signed_in("admin");
    double before = steady_now();
    EXPECT_EQ(missing(admin.get("/settings")), std::vector<std::string>());
    const double usual = steady_now() - before;

    for (const char* name : {"systemctl", "ntpctl", "openssl", "iptables-save", "ip6tables-save",
                             "ip", "timedatectl", "vsftpd"})
        replace_file(programs / name, "#!/bin/sh\nsleep 98765 & wait\n", 0755);
    before = steady_now();
    EXPECT_EQ(missing(admin.get("/settings")), std::vector<std::string>());
    EXPECT_GT(steady_now() - before, usual + 1) << "nothing was asked";
    EXPECT_LT(steady_now() - before, usual + 8);
    EXPECT_EQ(run({"pgrep", "-f", "sleep 98765"}).out, "") << "left behind";
    EXPECT_EQ(save(admin, {{"form", "cast"}, {"cast_app_id", "X"}}), "Cast settings saved.");

    // A file that nobody can read to its end.
    make_folders(parent_path(host::NTP_CONF));
    remove_file(host::NTP_CONF);
    ASSERT_EQ(mkfifo(host::NTP_CONF, 0600), 0);
    before = steady_now();
    const auto page = admin.get("/settings");
    EXPECT_LT(steady_now() - before, usual + 10);
    EXPECT_EQ(missing(page), (std::vector<std::string>{"timezone", "ntpsync", "ntp"}));
    EXPECT_TRUE(page.has("This part can&#39;t be read right now."));
    remove_file(host::NTP_CONF);
}

TEST(Settings, ValuesOfTheWrongKindCanBeReplaced) {
    for (const json& wrong : std::vector<json>{"text", 7, {1, 2}, {{"a", 1}}}) {
        json_object all;
        for (const SettingInfo& setting : SETTINGS)
            if (setting.key != "web_users" && setting.key != "secret_key" &&
                setting.key != "demo_mode")
                all[setting.key] = wrong;
        Panel panel(all);
        Client admin = panel.signed_in("admin");
        const auto page = admin.get("/settings");
        EXPECT_EQ(missing(page), std::vector<std::string>()) << wrong;
        EXPECT_EQ(admin.said(admin.submit(page, "", {{"form", "smtp"}, {"host", "mail"}})),
                  "Mail settings saved.");
        EXPECT_EQ(saved(panel, "smtp").at("host"), "mail");
    }
}

TEST(Settings, TheFtpChoiceIsWhatTheServiceWillStartWith) {
    const std::string before = exists(VSFTPD_CONF) ? read_file(VSFTPD_CONF) : "";
    replace_file(VSFTPD_CONF, "force_local_logins_ssl=YES\n");
    Panel panel;
    Client admin = panel.signed_in("admin");
    panel.answer("systemctl", "echo no such user >&2; exit 1");
    EXPECT_EQ(save(admin, {{"form", "ftptls"}, {"allow_plain_ftp", "on"}}),
              "Saved, but vsftpd restart failed: no such user");
    EXPECT_EQ(saved(panel, "allow_plain_ftp"), true) << "the file says so";
    EXPECT_NE(read_file(VSFTPD_CONF).find("force_local_logins_ssl=NO"), std::string::npos);
    remove_file(VSFTPD_CONF);
    EXPECT_EQ(save(admin, {{"form", "ftptls"}, {"allow_plain_ftp", ""}}),
              "Could not read /etc/vsftpd.conf: No such file or directory");
    EXPECT_TRUE(admin.refused);
    EXPECT_EQ(saved(panel, "allow_plain_ftp"), true);
    replace_file(VSFTPD_CONF, before);
}

TEST(Settings, WhatCantBeSavedIsntInForceEither) {
    const std::string ftp = exists(VSFTPD_CONF) ? read_file(VSFTPD_CONF) : "";
    replace_file(VSFTPD_CONF, "force_local_logins_ssl=YES\nforce_local_data_ssl=YES\n");
    Panel panel({{"logging_enabled", true},
                 {"quota_vault_notice", {"alice"}},
                 {"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    panel.may_fail = true;
    Client admin = panel.signed_in("admin");
    EXPECT_EQ(save(admin, {{"form", "cast"}, {"cast_app_id", "X"}}), "Cast settings saved.");
    const std::string before = dump_json(panel.settings()), data = panel.data,
                      service = read_file(VSFTPD_CONF), zone = host::current_timezone();
    const auto page = admin.get("/settings");
    testing::make_read_only(data);
    for (const Values& form : std::vector<Values>{
             {{"form", "session_timeout"}, {"session_timeout_min", "7"}},
             {{"form", "letsencrypt"}, {"domain", "box.example"}, {"email", "a@b.example"}},
             {{"form", "ftptls"}, {"allow_plain_ftp", "on"}},
             {{"form", "smtp"}, {"host", "mail.example"}},
             {{"form", "cast"}, {"cast_app_id", "Y"}},
             {{"form", "dllink"}, {"hours", "3"}},
             {{"form", "streaming_feat"}, {"streaming_enable", "on"}},
             {{"form", "public_dl"}, {"public_dl_enable", "on"}, {"public_dl_port", "8600"}},
             {{"form", "upload_links"}, {"upload_links_enable", "on"}},
             {{"form", "scheduler_feat"}, {"scheduler_enable", "on"}},
             {{"form", "jobs_net"}, {"jobs_net_block", "on"}},
             {{"form", "job_limits"},
              {"job_timeout_s", "100"},
              {"job_mem_mb", "200"},
              {"job_cpu_pct", "50"},
              {"job_runs_keep", "20"}},
             {{"form", "logging"}, {"logging_enable", ""}},
             {{"form", "publicurl"}, {"public_url", "https://new.example"}},
             {{"form", "quotagrace"}, {"quota_grace_days", "9"}},
             {{"form", "timezone"}, {"timezone", "Europe/Bucharest"}},
             {{"form", "firewall"}}})
        EXPECT_EQ(admin.submit(page, "", form).status, 500) << form.get("form");
    ASSERT_EQ(umount2(data.c_str(), MNT_DETACH), 0);
    EXPECT_EQ(read_file(VSFTPD_CONF), service);
    EXPECT_EQ(host::current_timezone(), zone);
    // Saves all that the panel believes.
    EXPECT_EQ(save(admin, {{"form", "cast"}, {"cast_app_id", "X"}}), "Cast settings saved.");
    EXPECT_EQ(dump_json(panel.settings()), before);
    replace_file(VSFTPD_CONF, ftp);
}

TEST(Settings, ClockAndTimeServersHoldOnAHostWhereTheSettingsWereRestored) {
    make_folders(parent_path(host::NTP_CONF));
    remove_file(std::string(host::NTP_CONF) + ".bak");
    replace_file(host::NTP_CONF, "servers pool.example\n");
    Panel panel({{"ntp_servers", {"clock.example"}}, {"timezone", "Asia/Tokyo"}});
    EXPECT_NE(std::ranges::count(panel.commands(), "timedatectl set-timezone Asia/Tokyo"), 0);
    EXPECT_EQ(configured_servers(host::NTP_CONF), std::vector<std::string>{"clock.example"});
    EXPECT_NE(std::ranges::count(panel.commands(), "systemctl restart openntpd"), 0);
    // Newer ones, from before an older copy of the settings was put back.
    replace_file(host::NTP_CONF, replace_all(read_file(host::NTP_CONF), "clock.", "newer."));
    panel.kill();
    panel.start();
    EXPECT_EQ(configured_servers(host::NTP_CONF), std::vector<std::string>{"clock.example"});
    const std::string own = "servers mine.example\n";
    replace_file(host::NTP_CONF, own);
    panel.kill();
    panel.start();
    EXPECT_EQ(read_file(host::NTP_CONF), own) << "its administrator knows why";
}

TEST(Settings, ATimeZoneIsSetThoughItsToolHangs) {
    Panel panel;
    Client admin = panel.signed_in("admin");
    panel.answer("timedatectl", "sleep 60");
    EXPECT_EQ(save(admin, {{"form", "timezone"}, {"timezone", "Europe/Bucharest"}}),
              "Timezone updated to Europe/Bucharest.");
    EXPECT_EQ(host::current_timezone(), "Europe/Bucharest");
}

}  // namespace
}  // namespace zarn::settings
