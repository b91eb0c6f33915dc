#include "host/certificates.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <thread>

#include "core/db.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/servers.h"

namespace zarn::host {
namespace {

using testing::Connection;
using testing::identity_for;
using testing::refusal_of;
using testing::TempFolder;

const std::string LIVE = "/etc/letsencrypt/live";

// What certbot leaves after it has issued a certificate or renewed one.
std::string issue(const std::string& name) {
    const std::string folder = LIVE + "/" + name;
    const auto pair = identity_for(name);
    make_folders(folder);
    replace_file(folder + "/fullchain.pem", pair.certificate);
    replace_file(folder + "/privkey.pem", pair.key);
    return pair.certificate + pair.key;
}

std::string in_use() {
    return read_file(tls_cert()) + read_file(tls_key());
}

int renewed(const std::string& name, const std::string& domains = "") {
    return run({"/etc/letsencrypt/renewal-hooks/deploy/zarnstorage"},
               {.env = {{"RENEWED_LINEAGE", LIVE + "/" + name},
                        {"RENEWED_DOMAINS", domains.empty() ? name : domains}}})
        .status;
}

class Certificates : public ::testing::Test {
  protected:
    void SetUp() override {
        remove_file(DB_FILE);
        make_folders(DATA_DIR);
        make_folders(folder_ / "answers");
        init_db();
        setenv("ZARN_ANSWERS", (folder_ / "answers").c_str(), 1);
        CONFIG.update([&](json_object& all) {
            all = {{"secret_key", "s"},
                   {"le_domain", "box.example"},
                   {"tls_cert_path", json(folder_ / "cert.pem")},
                   {"tls_key_path", json(folder_ / "key.pem")}};
        });
    }
    void certbot(const std::string& script) {
        replace_file(folder_ / "answers/certbot", "#!/bin/sh\n" + script + "\n", 0755);
    }
    const TempFolder folder_;
};

TEST_F(Certificates, AreRequestedAndRenewedUnderTheNameOfTheBoxAlone) {
    EXPECT_TRUE(cert_info().is_null());
    certbot("echo no such name >&2; exit 1");
    const auto request = [] { request_le_cert("box.example", "a@b.example"); };
    EXPECT_EQ(refusal_of(request), "certbot failed: no such name");

    std::string wanted = issue("box.example");
    certbot("[ -e '" + LE_INFLIGHT +
            "' ] && [ -d /var/www/zarnstorage-acme/.well-known/acme-challenge ]");
    EXPECT_EQ(refusal_of(request), "");
    EXPECT_FALSE(le_renewal_active());
    EXPECT_EQ(in_use(), wanted);
    EXPECT_EQ(stat_of(tls_key())->st_mode & 0777, 0640u);
    EXPECT_EQ(text_of(member(cert_info(), "issuer")), "CN = box.example");
    EXPECT_EQ(int_of(member(cert_info(), "days_left"), -1), 0);

    issue("former.example");
    EXPECT_EQ(renewed("former.example"), 0);
    EXPECT_EQ(in_use(), wanted);
    wanted = issue("box.example");
    // An Apache that refuses to reload starts anew, but not with a mistake in another site: it would end.
    replace_file(folder_ / "answers/systemctl", "#!/bin/sh\nexit 1\n", 0755);
    setenv("ZARN_COMMANDS", (folder_ / "commands").c_str(), 1);
    for (const auto& [mistake, restart] :
         {std::pair("0", "systemctl restart apache2\n"), {"1", ""}}) {
        wanted = issue("box.example");
        remove_file(folder_ / "commands");
        replace_file(folder_ / "answers/apache2ctl", format("#!/bin/sh\nexit %s\n", mistake), 0755);
        EXPECT_EQ(renewed("box.example"), 0);
        EXPECT_EQ(in_use(), wanted);
        EXPECT_EQ(read_file(folder_ / "commands"),
                  format("systemctl try-reload-or-restart apache2\napache2ctl configtest\n%s"
                         "systemctl try-restart vsftpd\n",
                         restart));
    }
    unsetenv("ZARN_COMMANDS");
}

TEST_F(Certificates, ThatSomebodyGotByHandAreUsedToo) {
    CONFIG.set("le_domain", "");
    install_renew_cron();
    std::string wanted = issue("by-hand.example");
    EXPECT_EQ(renewed("by-hand.example"), 0);
    EXPECT_EQ(in_use(), wanted);

    CONFIG.set("le_domain", "box.example");
    install_renew_cron();
    issue("box.example");
    wanted = issue("box.example-0001");  // so certbot calls a second one for a name
    EXPECT_EQ(renewed("box.example-0001", "www.example box.example"), 0);
    EXPECT_EQ(in_use(), wanted);

    run({"touch", "-d", "100 days ago", LIVE + "/box.example/fullchain.pem"});
    certbot("exit 0");
    request_le_cert("box.example", "a@b.example");
    EXPECT_EQ(in_use(), wanted) << "the first one may have expired";
    run({"rm", "-r", LIVE + "/box.example-0001"});
}

TEST_F(Certificates, FitTheirKeyWheneverThePowerGoes) {
    install_renew_cron();
    const std::string path = getenv("PATH"), first = issue("box.example");
    ASSERT_EQ(renewed("box.example"), 0);
    // The files as they are installed: no links yet.
    const std::string cert = read_file(tls_cert()), key = read_file(tls_key());
    const TempFolder tools;
    for (const char* tool : {"mv", "ln", "rm", "install", "cp"})
        replace_file(tools / tool,
                     format("#!/bin/sh\nleft=$(cat %s/left)\n[ $left -gt 0 ] || kill -9 $PPID\n"
                            "echo $((left - 1)) >%s/left\nPATH=%s exec %s \"$@\"\n",
                            tools.path, tools.path, path, tool),
                     0755);
    bool done = false;
    for (int steps = 0; !done; steps++) {
        ASSERT_LT(steps, 50);
        remove_file(tls_cert());
        remove_file(tls_key());
        replace_file(tls_cert(), cert);
        replace_file(tls_key(), key);
        const std::string second = issue("box.example");
        replace_file(tools / "left", std::to_string(steps));
        setenv("PATH", (tools.path + ":" + path).c_str(), 1);
        done = renewed("box.example") == 0;
        setenv("PATH", path.c_str(), 1);
        EXPECT_TRUE(in_use() == second || (!done && in_use() == first)) << "after " << steps;
    }
}

TEST_F(Certificates, AreRenewedAgainFromTheNextStartOn) {
    const std::string cron = "/etc/cron.d/zarnstorage-certbot",
                      hook = "/etc/letsencrypt/renewal-hooks/deploy/zarnstorage",
                      old = "/etc/letsencrypt/renewal/box.example.conf";
    const auto purge = [&] {
        for (const std::string& file : {cron, hook, LE_HOOK}) remove_file(file);
        make_folders(parent_path(old));
        replace_file(old, "[renewalparams]\nauthenticator = standalone\n");
    };
    for (const auto& [domain, by_hand, wanted] : std::vector<std::tuple<const char*, bool, bool>>{
             {"box.example", false, true}, {"", true, true}, {"", false, false}}) {
        purge();
        CONFIG.set("le_domain", domain);
        issue("by-hand.example");
        replace_file(tls_cert(),
                     by_hand ? read_file(LIVE + "/by-hand.example/fullchain.pem") : "own");
        ensure_le_renewal();
        EXPECT_EQ(exists(cron) && exists(hook), wanted) << domain << by_hand;
        EXPECT_EQ(read_file(old).find("standalone") == std::string::npos, wanted);
    }
}

TEST_F(Certificates, ARequestFromTheFutureIsOver) {
    replace_file(LE_INFLIGHT, "");
    EXPECT_TRUE(le_renewal_active());
    run({"touch", "-d", "tomorrow", LE_INFLIGHT});
    EXPECT_FALSE(le_renewal_active());
    remove_file(LE_INFLIGHT);

    // One that this panel makes isn't over before its end, whatever the clock says meanwhile.
    issue("box.example");
    certbot("touch -d '2 days ago' '" + LE_INFLIGHT + "'; touch '" + folder_ / "asked" +
            "'; while [ ! -e '" + folder_ / "answer" + "' ]; do sleep 0.05; done");
    std::thread request([] { request_le_cert("box.example", "a@b.example"); });
    while (!exists(folder_ / "asked")) std::this_thread::yield();
    EXPECT_TRUE(le_renewal_active());
    replace_file(folder_ / "answer", "");
    request.join();
    EXPECT_FALSE(le_renewal_active());
}

TEST_F(Certificates, KeepTheirKeyWhenTheDiskIsFull) {
    const std::string disk = folder_ / "disk";
    make_folders(disk);
    ASSERT_EQ(mount("disk", disk.c_str(), "tmpfs", 0, "size=16k"), 0);
    CONFIG.set("tls_cert_path", json(disk + "/cert.pem"));
    CONFIG.set("tls_key_path", json(disk + "/key.pem"));
    certbot("exit 0");
    const std::string first = issue("box.example");
    request_le_cert("box.example", "a@b.example");
    run({"sh", "-c", "head -c 4096 /dev/zero >" + disk + "/full"});  // room for one of the two
    issue("box.example");
    EXPECT_NE(renewed("box.example"), 0);
    EXPECT_THROW(request_le_cert("box.example", "a@b.example"), ValueError);
    EXPECT_EQ(in_use(), first);
    umount(disk.c_str());
}

TEST_F(Certificates, TheBoxsOwnIsValidWhateverItsClockSaidAtTheInstallation) {
    run({"rm", "-rf", "/etc/ssl/zarnstorage"});
    ASSERT_TRUE(run({"deploy/make-certificate"}).ok());
    const std::string own = "/etc/ssl/zarnstorage/cert.pem";
    for (const std::string time : {"1000000000", "2500000000"})  // 2001, 2049
        EXPECT_TRUE(run({"openssl", "verify", "-attime", time, "-CAfile", own, own}).ok()) << time;
    // Browsers look for the name there alone.
    EXPECT_NE(run({"openssl", "x509", "-noout", "-ext", "subjectAltName", "-in", own})
                  .out.find("DNS:" + trim(run({"hostname"}).out)),
              std::string::npos);
}

TEST_F(Certificates, ThatVisitorsDontGetAreNoticed) {
    const auto stored = identity_for("box.example"), former = identity_for("box.example");
    replace_file(tls_cert(), stored.certificate);
    const std::string sites = "/etc/apache2/sites-available";
    make_folders(sites);
    for (const auto& [site, shown, all_well] : {std::tuple(tls_cert(), stored, true),
                                                {tls_cert(), former, false},
                                                {"own", former, true}}) {
        replace_file(sites + "/zarnstorage.conf", "SSLCertificateFile " + site);
        const testing::TestServer apache([&](Connection& visitor) { visitor.start_tls(shown); },
                                         "127.0.0.1", 8443);
        EXPECT_EQ(visitors_get_stored_cert(), all_well) << site;
    }
    EXPECT_TRUE(visitors_get_stored_cert()) << "nobody can tell";
}

TEST_F(Certificates, OldRenewalsStopTakingPort80ForThemselves) {
    const std::string old =
        "version = 2\n[renewalparams]\n  authenticator = standalone\nserver = x\n";
    const std::string now =
        "version = 2\n[renewalparams]\nwebroot_path = /var/www/zarnstorage-acme,\n"
        "authenticator = webroot\nserver = x\n";
    replace_file(folder_ / "a.conf", old);
    replace_file(folder_ / "b.conf.bak", old);
    for (int i = 0; i < 2; i++) migrate_le_renewals(folder_.path);
    EXPECT_EQ(read_file(folder_ / "a.conf"), now);
    EXPECT_EQ(read_file(folder_ / "b.conf.bak"), old);
}

}  // namespace
}  // namespace zarn::host
