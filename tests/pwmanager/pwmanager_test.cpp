// The browser extension's service, as the extension and the account's owner use it.
#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <functional>
#include <set>
#include <thread>
#include <utility>

#include "core/db.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "pwmanager/access.h"
#include "pwmanager/totp.h"
#include "support/panel.h"
#include "support/servers.h"

namespace zarn::pwmanager {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

const char* const PASSWORD = "for the extension";
const char* const SECRET = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";  // "12345678901234567890"

struct PasswordManager : ::testing::Test {
    Panel panel{
        {{"web_users",
          {{"alice", Panel::user("alice", "tenant")}, {"bob", Panel::user("bob", "tenant")}}}}};
    Client alice = panel.signed_in("alice");
    Client extension = panel.client();
    Db d{panel.data + "/" + base_name(DB_FILE)};
    std::vector<std::string> secrets{PASSWORD, SECRET};

    void SetUp() override { extension.address = "203.0.113.7"; }
    void TearDown() override {
        const std::string log = panel.output();
        for (const std::string& secret : secrets) EXPECT_EQ(log.find(secret), log.npos) << secret;
    }
    void restart_with(const char* setting) {
        panel.kill();
        d.run("INSERT INTO settings(key, value) VALUES(?, 'true')", setting);
        d.commit();
        panel.start();
    }
    std::string access(Client& owner, const Values& form) {
        return owner.said(owner.post("/passwords/access", form));
    }
    std::string create(Client& owner, const std::string& name) {
        return access(owner, {{"action", "set"}, {"pwm_user", name}, {"pw", PASSWORD}});
    }
    Reply api(const std::string& method, const std::string& path, const std::string& token,
              const json& body = json_object()) {
        return extension.send(method, "/api/pw/" + path, method == "GET" ? "" : dump_json(body),
                              {{"Authorization", "Bearer " + token}});
    }
    Reply enroll(const std::string& name, const std::string& password = PASSWORD,
                 const json& code = nullptr) {
        return api("POST", "enroll", "",
                   {{"username", name}, {"password", password}, {"label", "Work"}, {"totp", code}});
    }
    std::string token_of(const std::string& name) {
        return secrets.emplace_back(text_of(enroll(name).as_json().at("token")));
    }
    Reply put(const std::string& token, const json& blob, const json& base_revision) {
        return api("PUT", "vault", token, {{"blob", blob}, {"base_revision", base_revision}});
    }
    int64_t save(const std::string& token, int64_t base_revision) {  // returns the new revision
        const json answer = put(token, "AAE=", base_revision).as_json();
        EXPECT_TRUE(answer.at("ok").as_bool()) << dump_json(answer);
        return int_of(member(answer, "revision"));
    }
    // The panel has accepted the token, and the body is still to come.
    void begin(testing::Connection& browser, const char* what, const std::string& token,
               size_t length) {
        browser.write(
            format("%s HTTP/1.1\r\nHost: x\r\nX-Forwarded-For: %s\r\n"
                   "Authorization: Bearer %s\r\nExpect: 100-continue\r\n"
                   "Content-Length: %d\r\n\r\n",
                   what, extension.address, token, length));
        EXPECT_EQ(browser.line() + browser.line(), "HTTP/1.1 100 Continue");
    }
    // After BEGIN IMMEDIATE: lets requests come as far as their first change, is there before
    // them, and lets them go on.
    void overtake(const std::string& change) {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        d.run(change);
        d.commit();
    }
    int64_t count(const char* table) {
        return d.one(format("SELECT COUNT(*) FROM %s", table))->values[0].integer();
    }
    static std::string error(const Reply& reply) {
        return format("%d %s", reply.status, text_of(member(reply.as_json(), "error")));
    }
};

TEST_F(PasswordManager, GivesEachOwnerOneAccessAccount) {
    EXPECT_EQ(create(alice, "root"),
              "Choose a valid access username (letters, digits, _-; not a reserved name).");
    EXPECT_EQ(access(alice, {{"action", "set"}, {"pwm_user", "x"}, {"pw", "short"}}),
              "Password must be at least 8 characters.");
    EXPECT_TRUE(alice.refused);
    std::vector<std::thread> clicks;
    for (int i = 0; i < 4; i++)
        clicks.emplace_back([&, i, browser = alice]() mutable {
            const Reply reply = browser.post(
                "/passwords/access",
                {{"action", "set"}, {"pwm_user", format(" Office_PC%d ", i)}, {"pw", PASSWORD}});
            EXPECT_EQ(reply.location(), "/passwords");
        });
    for (auto& click : clicks) click.join();
    ASSERT_EQ(count("pw_creds"), 1);
    const std::string name = d.one("SELECT pwm_user FROM pw_creds")->values[0].text();
    EXPECT_TRUE(name.starts_with("office_pc")) << name;

    Client bob = panel.signed_in("bob");
    EXPECT_EQ(create(bob, name), "That access username is already taken — pick another.");
    EXPECT_EQ(create(bob, "bob"), "Password-manager access created. Enter it in the extension.");
    const std::string mine = token_of(name), bobs = token_of("bob");
    EXPECT_EQ(put(mine, "QUJD", 0).status, 200);

    // Nobody sees or reaches into another one's account, and a new password ends every browser.
    const json devices = api("GET", "devices", mine).as_json().at("devices");
    ASSERT_EQ(devices.as_array().size(), 1u);
    const std::string device = text_of(devices.at(0).at("id"));
    EXPECT_FALSE(bob.get("/passwords").has(device));
    api("POST", "revoke", bobs, {{"device_id", device}});
    api("POST", "revoke", bobs, {{"all", true}});
    bob.post("/passwords/revoke", {{"device_id", device}});
    bob.post("/passwords/reset-vault");
    EXPECT_EQ(api("GET", "vault", mine).as_json().at("blob"), "QUJD");
    EXPECT_TRUE(alice.get("/passwords").has("Work"));
    EXPECT_EQ(access(alice, {{"action", "changepw"}, {"pw", "short"}}),
              "Password must be at least 8 characters.");
    const std::string next = secrets.emplace_back("another for the extension");
    const Reply changed = alice.submit(alice.get("/passwords"), "/passwords/access",
                                       {{"action", "changepw"}, {"pw", next}});
    EXPECT_EQ(error(api("GET", "meta", mine)), "401 unauthorized");
    EXPECT_EQ(count("pw_devices"), 0) << "the dead one is gone";
    EXPECT_EQ(alice.said(changed),
              "Access password changed — every enrolled browser must reconnect.");
    EXPECT_EQ(error(enroll(name)), "401 invalid_credentials");

    EXPECT_EQ(enroll(name, next).status, 200);
    const std::string bobs_next = token_of("bob");
    EXPECT_EQ(access(alice, {{"action", "remove"}}),
              "Password-manager access removed. Your saved vault was deleted.");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(count("pw_vaults"), 0);
    EXPECT_EQ(count("pw_devices"), 1);

    // Of two clicks the second finds the name in other hands.
    ASSERT_EQ(put(bobs_next, "QUJD", 0).status, 200);
    for (const auto& [button, action] :
         {std::pair("access", "remove"), {"reset-vault", ""}, {"2fa", "disable"}}) {
        d.run("BEGIN IMMEDIATE");
        std::thread click([&, path = format("/passwords/%s", button),
                           form = Values{{"action", action}}] { bob.post(path, form); });
        overtake("UPDATE pw_creds SET owner = 'alice', totp = 'hers'");
        click.join();
        EXPECT_TRUE(truthy(member(api("GET", "vault", bobs_next).as_json(), "exists"))) << button;
        EXPECT_EQ(d.one("SELECT totp FROM pw_creds")->values[0].text(), "hers") << button;
        d.run("UPDATE pw_creds SET owner = 'bob'");
        d.commit();
    }
}

// On another device it may still be open, with the access of last week.
TEST_F(PasswordManager, AnOldPageRemovesNothingNew) {
    const auto remove_on = [&](const Reply& page) {
        alice.submit(page, "/passwords/access", {{"action", "remove"}});
    };
    create(alice, "alice");
    const Reply old = alice.get("/passwords");
    remove_on(old);
    EXPECT_EQ(count("pw_creds"), 0);
    create(alice, "alice");
    ASSERT_EQ(put(token_of("alice"), "AAE=", 0).status, 200);
    remove_on(old);
    EXPECT_EQ(count("pw_vaults"), 1);
    // Nor the vault that came after the one whose keys were lost.
    const auto reset_on = [&](const Reply& page) {
        return alice.said(alice.submit(page, "/passwords/reset-vault"));
    };
    const Reply lost = alice.get("/passwords");
    const std::string done = reset_on(lost);
    EXPECT_TRUE(done.starts_with("Vault deleted.")) << done;
    const std::string token = token_of("alice");
    ASSERT_EQ(put(token, "AAI=", 0).status, 200);
    EXPECT_TRUE(reset_on(lost).ends_with("Nothing was deleted."));
    EXPECT_EQ(api("GET", "vault", token).as_json().at("blob"), "AAI=");

    remove_on(alice.get("/passwords"));
    EXPECT_EQ(count("pw_vaults"), 0);
}

TEST_F(PasswordManager, KeepsTheVaultThatWasSeenLast) {
    create(alice, "alice");
    const std::string first = token_of("alice"), second = token_of("alice");
    EXPECT_EQ(api("GET", "vault", first).body, R"({"ok": true, "exists": false, "revision": 0})");
    EXPECT_EQ(put(first, "AAE=", 1).body, R"({"ok": false, "error": "conflict", "revision": 0})");

    const json stored = put(first, "AAE=", 0).as_json();
    const int64_t revision = int_of(stored.at("revision"));
    EXPECT_EQ(put(second, "AAI=", 0).as_json(),
              json({{"ok", false}, {"error", "conflict"}, {"revision", revision}}));
    const json read = api("GET", "vault", second).as_json();
    EXPECT_EQ(read.at("blob"), "AAE=");
    EXPECT_TRUE(read.at("updated").is_double());
    EXPECT_EQ(read.at("updated"), stored.at("updated"));
    EXPECT_EQ(api("GET", "meta", second).as_json().at("updated"), stored.at("updated"));
    EXPECT_FALSE(api("GET", "meta", second).has("blob"));

    const std::string full = base64(std::string(PW_VAULT_MAX, 'x'));
    const struct {
        json blob, base;
        const char* answer;
    } cases[] = {
        {"", 1.0, "400 bad_request"},
        {"", true, "400 bad_request"},
        {"", "1", "400 bad_request"},
        {nullptr, 1, "400 bad_request"},
        {"AAE", 1, "400 bad_base64"},
        {"AAE==", 1, "400 bad_base64"},
        {"AAAA====", 1, "400 bad_base64"},
        {"AA E", 1, "400 bad_base64"},
        {"AA-_", 1, "400 bad_base64"},
        {json(full.substr(0, full.size() - 4) + "eHh4"), 1, "413 too_large"},
        {json(full), revision, "200 "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(error(put(first, c.blob, c.base)), c.answer)
            << text_of(c.blob).substr(0, 10) << " " << dump_json(c.base);
    const int64_t lost = int_of(api("GET", "meta", first).as_json().at("revision"));

    // A browser that missed the reset must not replace the new vault by the one that nobody can open.
    alice.post("/passwords/reset-vault");
    EXPECT_EQ(api("GET", "vault", second).body, R"({"ok": true, "exists": false, "revision": 0})");
    EXPECT_EQ(enroll("alice").as_json().at("exists"), false);
    EXPECT_FALSE(alice.get("/passwords").has("/passwords/reset-vault"));
    EXPECT_EQ(put(second, "", lost).body, R"({"ok": false, "error": "conflict", "revision": 0})");
    const int64_t last = int_of(put(first, "", 0).as_json().at("revision"));
    EXPECT_EQ(api("GET", "vault", first).as_json().at("blob"), "");
    for (const int64_t seen : {int64_t(0), revision, lost})
        EXPECT_EQ(error(put(second, "AAE=", seen)), "409 conflict");

    // Two at once have both seen the same revision.
    const std::string vault = format(R"({"blob": "AAE=", "base_revision": %d})", last);
    testing::Connection one = testing::connect_to(panel.port),
                        two = testing::connect_to(panel.port);
    begin(one, "PUT /api/pw/vault", first, vault.size());
    begin(two, "PUT /api/pw/vault", second, vault.size());
    d.run("BEGIN IMMEDIATE");
    one.write(vault);
    two.write(vault);
    overtake("UPDATE pw_vaults SET updated = 0");
    const std::set<std::string> answers{one.line(), two.line()};
    EXPECT_EQ(answers, (std::set<std::string>{"HTTP/1.1 200 OK", "HTTP/1.1 409 Conflict"}));
}

// Browsers still know the revisions that came after the copy, and must not replace what comes now.
TEST_F(PasswordManager, TellsOldRevisionsFromNewOnesAfterARestore) {
    create(alice, "alice");
    const std::string desk = token_of("alice"), laptop = token_of("alice");
    const auto meet_none = [&](int64_t revision, const std::set<int64_t>& seen) {
        for (int i = 0; i < 4; i++) {
            const int64_t before = std::exchange(revision, save(desk, revision));
            EXPECT_GT(revision, before);
            for (const int64_t old : seen)
                EXPECT_EQ(error(put(laptop, "AAI=", old)), "409 conflict");
        }
        return revision;
    };
    const auto saved_thrice = [&](int64_t revision) {
        std::set<int64_t> seen;
        for (int i = 0; i < 3; i++) seen.insert(revision = save(laptop, revision));
        return seen;
    };
    std::set<int64_t> seen = saved_thrice(0);
    d.run("DELETE FROM pw_vaults");  // the copy is older than the vault
    d.commit();
    const int64_t day = 86'400'000'000, copied = meet_none(0, seen) + day;
    d.run("UPDATE pw_vaults SET revision = revision + ?", day);  // the clock was ahead at that time
    d.commit();
    d.run("CREATE TEMP TABLE copy AS SELECT * FROM pw_vaults");
    seen = saved_thrice(copied);
    d.run("DELETE FROM pw_vaults");
    d.run("INSERT INTO pw_vaults SELECT * FROM copy");
    d.commit();
    meet_none(copied, seen);
}

// Before there were access accounts, a vault had the name of its user.
TEST_F(PasswordManager, KeepsAnOldVaultForItsUser) {
    d.run("INSERT INTO pw_vaults VALUES('alice', x'00', 7, 0), ('bob', x'01', 3, 0)");
    d.commit();
    Client bob = panel.signed_in("bob");
    EXPECT_EQ(create(bob, "alice"), "That access username is already taken — pick another.");
    create(bob, "other");
    create(alice, "alice");
    EXPECT_EQ(api("GET", "vault", token_of("alice")).as_json().at("revision"), 7);

    // Nor does the next tenant of that name get it, or anybody the other one.
    ASSERT_EQ(put(token_of("other"), "AAE=", 0).status, 200);
    Client admin = panel.signed_in("admin");
    admin.post("/tenants/delete", {{"username", "bob"}, {"purge", "0"}});
    for (const char* table : {"pw_creds", "pw_vaults", "pw_devices"}) EXPECT_EQ(count(table), 1);
}

// The password that is needed to make room may be among them.
TEST_F(PasswordManager, GivesTheVaultWhateverTheDiskRefuses) {
    const auto shell = [&](const std::string& script) {
        return run({"sh", "-c", script, panel.data}).ok();
    };
    create(alice, "alice");
    const std::string token = token_of("alice");
    const json revision = put(token, "QUJD", 0).as_json().at("revision");
    const std::string ended = token_of("alice");  // by a new password, and not yet forgotten
    d.run("UPDATE pw_devices SET epoch = -1 WHERE token_hash = ?", hex(sha256(ended)));
    d.commit();
    panel.kill();
    ASSERT_TRUE(shell(R"(cp -a "$0" "$0.old" && mount -t tmpfs -o size=4m full "$0")"
                      R"( && cp -a "$0.old/." "$0")"));
    panel.start();
    EXPECT_FALSE(shell(R"(cat /dev/zero >"$0/backup")"));
    EXPECT_EQ(put(token, "REVG", revision).status, 507);
    EXPECT_EQ(api("GET", "vault", token).as_json().at("blob"), "QUJD");
    panel.kill();

    ASSERT_TRUE(shell(R"(mount -o remount,ro "$0")"));
    panel.start();
    EXPECT_EQ(api("GET", "vault", token).as_json().at("blob"), "QUJD");
    EXPECT_EQ(api("GET", "vault", ended).status, 401);
    const Reply browsers = api("GET", "devices", token);
    ASSERT_EQ(browsers.status, 200);
    EXPECT_EQ(browsers.as_json().at("devices").as_array().size(), 1u);
    EXPECT_EQ(alice.get("/passwords").status, 200);
    panel.kill();
    EXPECT_TRUE(shell(R"(umount "$0")"));
}

// The headers decide before a byte of the body has come; what comes is never read beyond its limit.
TEST_F(PasswordManager, JudgesARequestByItsHeadersFirst) {
    create(alice, "alice");
    const std::string token = token_of("alice");
    const auto declared = [&](const std::string& method, const std::string& path,
                              const std::string& shown, size_t length) {
        return error(extension.send(method, "/api/pw/" + path, std::string(length, ' '),
                                    {{"Authorization", shown}}));
    };
    for (const std::string& shown :
         {std::string("bearer ") + token, std::string("Bearer  "), token, std::string("Bearer x")})
        EXPECT_EQ(declared("PUT", "vault", shown, PW_PUT_MAX + 1), "401 unauthorized") << shown;
    const std::string good = "Bearer  " + token + " ";
    EXPECT_EQ(declared("PUT", "vault", good, PW_PUT_MAX + 1), "413 too_large");
    EXPECT_EQ(declared("PUT", "vault", good, PW_PUT_MAX), "400 bad_request");
    // Nothing but brackets would take many times its size in memory before anybody looks at it.
    EXPECT_EQ(error(api("PUT", "vault", token,
                        {{"blob", ""}, {"base_revision", 0}, {"x", json_array(10'000)}})),
              "400 bad_request");
    EXPECT_EQ(declared("POST", "enroll", "", PW_ENROLL_MAX + 1), "413 too_large");
    EXPECT_EQ(declared("POST", "enroll", "", PW_ENROLL_MAX), "401 invalid_credentials");
    EXPECT_EQ(declared("POST", "revoke", good, PW_ENROLL_MAX + 1), "413 too_large");

    // No object, no JSON and no UTF-8 count as an empty object, which revokes the caller itself.
    const std::string others = token_of("alice");
    for (const char* body : {"[1]", "{\"all\": true", "{\"all\": \"\xff\"}", ""}) {
        const std::string own = token_of("alice");
        extension.send("POST", "/api/pw/revoke", body, {{"Authorization", "Bearer " + own}});
        EXPECT_EQ(api("GET", "meta", own).status, 401) << body;
        EXPECT_EQ(api("GET", "meta", others).status, 200) << body;
    }
    EXPECT_EQ(api("POST", "revoke", others, {{"all", "no"}}).status, 200);
    EXPECT_EQ(count("pw_devices"), 0);
}

TEST_F(PasswordManager, LocksWhoeverGuesses) {
    Client bob = panel.signed_in("bob");
    create(alice, "alice");
    create(bob, "bob");
    // One who has an account of his own, and enrols between his guesses.
    for (int i = 0; i < 8; i++) {
        EXPECT_EQ(error(enroll("alice", "wrong")), "401 invalid_credentials") << i;
        if (i % 4 != 3) continue;
        EXPECT_EQ(enroll("bob").status, 200);
    }
    const json locked = enroll("alice").as_json();
    EXPECT_EQ(locked.at("error"), "locked");
    EXPECT_GT(int_of(locked.at("retry_after")), 290);
    EXPECT_EQ(enroll("bob").status, 200);

    // And one who sends all at once, from all over his network.
    std::atomic<int> checked = 0;
    std::vector<std::thread> guesses;
    for (int i = 0; i < 20; i++)
        guesses.emplace_back([&, i] {
            Client client = panel.client();
            client.address = format("2001:db8::%x", i + 1);
            const json guess{{"username", format("nobody%d", i)}, {"password", "x"}};
            checked += client.send("POST", "/api/pw/enroll", dump_json(guess)).status == 401;
        });
    for (auto& guess : guesses) guess.join();
    EXPECT_EQ(checked, 8);
}

TEST_F(PasswordManager, AsksForACodeWhereTheOwnerWantsIt) {
    create(alice, "alice");
    const std::string before = token_of("alice");
    EXPECT_EQ(api("POST", "verify2fa", before).body, R"({"ok": true, "needed": false})");
    d.run("UPDATE pw_creds SET totp = ?", SECRET);
    d.commit();
    const auto code_now = [] {  // as an authenticator app shows it
        return trim(run({"oathtool", "--totp", "--base32", SECRET}).out);
    };
    EXPECT_EQ(error(enroll("alice")), "401 invalid_2fa");
    EXPECT_EQ(error(enroll("alice", "wrong", json(code_now()))), "401 invalid_credentials");
    EXPECT_EQ(enroll("alice", PASSWORD, json(code_now())).status, 200);
    // Whoever has the password must not try all codes.
    const std::string home = std::exchange(extension.address, "203.0.113.8");
    for (int i = 0; i < 8; i++) EXPECT_EQ(error(enroll("alice", PASSWORD, "x")), "401 invalid_2fa");
    EXPECT_EQ(error(enroll("alice", PASSWORD, json(code_now()))), "429 locked");
    extension.address = home;
    EXPECT_EQ(api("GET", "meta", before).status, 200) << "enrolled browsers go on";

    EXPECT_EQ(error(api("POST", "verify2fa", before)), "401 2fa_required");
    EXPECT_EQ(api("POST", "verify2fa", before, {{"totp", code_now()}}).body, R"({"ok": true})");
    EXPECT_EQ(error(api("POST", "verify2fa", before, {{"totp", "12345x"}})), "401 invalid_2fa");
    // The other guesses come all at once.
    const std::string guess = R"({"totp": "12345x"})";
    std::atomic<int> checked = 1;
    std::barrier<> ready(12);
    std::vector<std::thread> guesses;
    for (int i = 0; i < 12; i++)
        guesses.emplace_back([&] {
            testing::Connection browser = testing::connect_to(panel.port);
            begin(browser, "POST /api/pw/verify2fa", before, guess.size());
            ready.arrive_and_wait();
            browser.write(guess);
            checked += browser.line() == "HTTP/1.1 401 Unauthorized";
        });
    for (auto& thread : guesses) thread.join();
    EXPECT_EQ(checked, 8);
    EXPECT_EQ(error(api("POST", "verify2fa", before, {{"totp", code_now()}})), "429 locked");
    EXPECT_EQ(error(enroll("alice", PASSWORD, json(code_now()))), "429 locked");

    // Its owner turns it off, and on again with the first code of a new secret.
    const auto second_factor = [&](const std::string& action, const std::string& code = "") {
        return alice.said(alice.post("/passwords/2fa", {{"action", action}, {"code", code}}));
    };
    const char* const mismatch =
        "That code didn't match. Check your authenticator's clock and try again.";
    EXPECT_EQ(alice.said(
                  alice.submit(alice.get("/passwords"), "/passwords/2fa", {{"action", "disable"}})),
              "Two-factor authentication disabled.");
    EXPECT_EQ(second_factor("confirm", code_now()), mismatch);
    second_factor("setup");
    EXPECT_EQ(second_factor("confirm", "000 00"), mismatch);
    EXPECT_TRUE(d.one("SELECT totp FROM pw_creds")->values[0].is_null());
}

// Each of them waits in the memory that everybody shares.
TEST_F(PasswordManager, KeepsFewVaultsInMemoryAtOnce) {
    create(alice, "alice");
    const std::string token = token_of("alice");
    std::vector<std::unique_ptr<testing::Connection>> browsers;
    for (int i = 0; i < 8; i++) {
        browsers.emplace_back(new testing::Connection(testing::connect_to(panel.port)));
        begin(*browsers.back(), "PUT /api/pw/vault", token, PW_PUT_MAX);
    }
    EXPECT_EQ(error(put(token, "AAE=", 0)), "429 busy");
    EXPECT_EQ(error(api("GET", "vault", token)), "429 busy");
}

// Nobody revokes the browsers that he no longer has.
TEST_F(PasswordManager, ForgetsTheBrowserThatWasAwayLongest) {
    create(alice, "alice");
    d.run(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 600) "
        "INSERT INTO pw_devices(id, username, token_hash, created, last_seen, epoch) "
        "SELECT 'old' || i, 'alice', i, 0, 1e12 + i, 0 FROM n");
    d.commit();
    const std::string token = token_of("alice");
    EXPECT_EQ(count("pw_devices"), PW_DEVICES_MAX);
    EXPECT_FALSE(d.one("SELECT 1 FROM pw_devices WHERE id = 'old101'"));
    EXPECT_TRUE(d.one("SELECT 1 FROM pw_devices WHERE id = 'old102'"));
    EXPECT_EQ(api("GET", "meta", token).status, 200) << "however the clock was set";
}

// While an upload or a password check lasts, the owner may take the access away.
TEST_F(PasswordManager, StoresNothingForAnAccessThatIsGone) {
    create(alice, "shared");
    const std::string vault = R"({"blob": "AAE=", "base_revision": 0})";
    const auto upload_during = [&](const std::function<void()>& change) {
        testing::Connection browser = testing::connect_to(panel.port);
        begin(browser, "PUT /api/pw/vault", token_of("shared"), vault.size());
        change();
        browser.write(vault);
        EXPECT_EQ(browser.line(), "HTTP/1.1 401 Unauthorized");
        EXPECT_EQ(count("pw_vaults"), 0);
    };
    upload_during([&] {  // the page isn't opened: that would remove the browser
        alice.post("/passwords/access", {{"action", "changepw"}, {"pw", PASSWORD}});
    });
    upload_during([&] {
        const std::string device =
            d.one("SELECT id FROM pw_devices ORDER BY created DESC")->values[0].text();
        alice.post("/passwords/revoke", {{"device_id", device}});
    });
    // Nor does a stolen browser throw the others out after it was itself.
    const std::string own = token_of("shared"), stolen = token_of("shared"),
                      everybody = R"({"all": true})";
    testing::Connection thief = testing::connect_to(panel.port);
    begin(thief, "POST /api/pw/revoke", stolen, everybody.size());
    api("POST", "revoke", stolen);
    thief.write(everybody);
    EXPECT_EQ(thief.line(), "HTTP/1.1 401 Unauthorized");
    EXPECT_EQ(api("GET", "meta", own).status, 200);

    Client bob = panel.signed_in("bob");
    upload_during([&] {
        access(alice, {{"action", "remove"}});
        create(bob, "shared");
    });

    // A password that is replaced during its check gives no token that works.
    std::vector<std::thread> enrolments;
    std::mutex lock;
    std::vector<std::string> tokens;
    for (int i = 0; i < 6; i++)
        enrolments.emplace_back([&, i] {
            Client client = panel.client();
            client.address = format("10.0.0.%d", i);
            const json form{{"username", "shared"}, {"password", PASSWORD}};
            const json answer = client.send("POST", "/api/pw/enroll", dump_json(form)).as_json();
            const std::lock_guard hold(lock);
            if (truthy(member(answer, "ok"))) tokens.push_back(text_of(answer.at("token")));
        });
    access(bob, {{"action", "changepw"}, {"pw", "another password"}});
    for (auto& enrolment : enrolments) enrolment.join();
    for (const std::string& old : tokens) EXPECT_EQ(api("GET", "meta", old).status, 401);
}

TEST_F(PasswordManager, TellsTheAddressToEnter) {
    const auto shown = [&](const std::string& host) {
        const std::string page = alice.get("/passwords", {{"X-Forwarded-Host", host}}).body;
        const std::string mark = "<code id=\"address\">";
        const size_t at = page.find(mark) + mark.size();
        return page.substr(at, page.find('<', at) - at);
    };
    EXPECT_TRUE(shown("[2001:db8::1]:8443").ends_with("://[2001:db8::1]:8443"));
    restart_with("public_dl_enabled");
    EXPECT_EQ(shown("[2001:db8::1]:8443"), "https://[2001:db8::1]:8444");
    EXPECT_EQ(shown("192.0.2.10:8443"), "https://192.0.2.10:8444");
}

TEST_F(PasswordManager, EnrolsNobodyInADemonstration) {
    create(alice, "alice");
    restart_with("demo_mode");
    EXPECT_EQ(enroll("alice").body, R"({"ok": false, "error": "disabled_in_demo"})");
    EXPECT_EQ(count("pw_devices"), 0);
}

TEST(Totp, MatchesTheStandardsOwnCodes) {
    const struct {
        double time;
        json code;
        bool fits;
    } cases[] = {
        {59, "287082", true},
        {59, 287082, true},
        {89, "287082", true},
        {0, "287082", true},
        {90, "287082", false},
        {1111111109, "081804", true},
        {1111111109, " 081\t804\n", true},
        {1111111109, 81804, false},
        {59, "28708", false},
        {59, "28708٢", false},
        {59, nullptr, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(totp_verify(SECRET, c.code, c.time), c.fits)
            << c.time << " " << dump_json(c.code);
    EXPECT_TRUE(totp_verify(lower(SECRET) + "======", "287082", 59));
    EXPECT_FALSE(totp_verify("GEZDGNBVGY3TQOJ1", "287082", 59));
    const std::string secret = totp_new_secret();
    EXPECT_EQ(secret.size(), 32u);
    EXPECT_EQ(secret.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"), secret.npos);
    EXPECT_NE(secret, totp_new_secret());
}

}  // namespace
}  // namespace zarn::pwmanager
