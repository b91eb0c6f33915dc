#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "accounts/passwords.h"
#include "accounts/users.h"
#include "core/db.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/process.h"
#include "platform/router.h"
#include "platform/text.h"
#include "routes.h"
#include "support/mail_server.h"
#include "support/panel.h"
#include "support/trouble.h"
#include "web/globals.h"
#include "web/lockout.h"
#include "web/login_log.h"
#include "web/sign_in.h"

namespace zarn::web {
namespace {

using testing::Client;
using testing::MailServer;
using testing::Panel;
using testing::Reply;

Reply sign_in(Client& client, const std::string& user, const std::string& password,
              const std::string& query = "") {
    return client.post("/login" + query, {{"username", user}, {"password", password}});
}

Panel with_tenant(json_object settings = {}, json_object more = {}) {
    json_object alice = Panel::user("alice", "tenant");
    for (auto& [key, value] : more) alice[key] = value;
    settings["web_users"] = json_object{{"alice", alice}};
    return Panel(settings);
}

TEST(SignIn, LeadsBackToOwnPagesOnly) {
    const Panel panel;
    const std::string password = Panel::password_of("admin");
    for (const auto& [next, target] :
         std::vector<std::pair<std::string, std::string>>{{"/settings?a=1", "/settings?a=1"},
                                                          {"", "/"},
                                                          {"//evil.example", "/"},
                                                          {"/\\evil.example", "/"},
                                                          {"https://evil.example/", "/"},
                                                          {"/\t/evil.example", "/"},
                                                          {"/\x7f", "/"}}) {
        Client client = panel.client();
        const Reply reply = sign_in(client, " admin ", password, "?next=" + percent_encode(next));
        EXPECT_EQ(reply.status, 302) << next;
        EXPECT_EQ(reply.headers.get("Location"), target) << next;
    }
}

TEST(SignIn, LeadsBackToAnyFolder) {
    const Panel panel;
    Client client = panel.client();
    const std::string folder = "/browse/50%25%20off%3F/%C8%99i";
    const Reply asked = client.get(folder);
    const Reply reply = client.post(
        asked.location(), {{"username", "admin"}, {"password", Panel::password_of("admin")}});
    EXPECT_EQ(reply.location(), folder);
}

TEST(SignIn, RefusesInOneWordingAndLocksTheAddressNotTheName) {
    const Panel panel;
    Client guesser = panel.client();
    guesser.address = "203.0.113.7";
    EXPECT_TRUE(sign_in(guesser, "admin", "wrong").has("Invalid username or password."));
    EXPECT_TRUE(sign_in(guesser, "nobody", "wrong").has("Invalid username or password."));
    for (int i = 0; i < 6; i++) sign_in(guesser, "admin", Panel::password_of("admin") + " ");
    EXPECT_TRUE(sign_in(guesser, "admin", Panel::password_of("admin"))
                    .has("Too many attempts. Try again in about"));

    Client other = panel.client();
    other.address = "203.0.113.8";
    EXPECT_EQ(sign_in(other, "admin", Panel::password_of("admin")).status, 302);
}

TEST(SignIn, ForgetsTheSlipsBeforeIt) {
    const Panel panel;
    for (int slips = 0; slips < 15; slips++) {
        Client client = panel.client();
        sign_in(client, "admin", "slip");
        if (slips % 5 != 4) continue;
        EXPECT_EQ(sign_in(client, "admin", Panel::password_of("admin")).status, 302) << slips;
    }
}

// Signing in with a name of one's own clears the address, but not what was tried on another name.
TEST(SignIn, LocksANameForWhoeverGuessesBetweenSignInsOfHisOwn) {
    const Panel panel = with_tenant();
    const auto attempt = [&](const std::string& user, const std::string& password,
                             const std::string& address = "203.0.113.7") {
        Client client = panel.client();
        client.address = address;
        return sign_in(client, user, password);
    };
    for (int i = 0; i < 8; i++) {
        attempt("admin", "wrong");
        if (i % 4 != 3) continue;
        EXPECT_EQ(attempt("alice", Panel::password_of("alice")).status, 302);
    }
    const std::string password = Panel::password_of("admin");
    EXPECT_TRUE(attempt("admin", password).has("Too many attempts."));
    EXPECT_EQ(attempt("alice", Panel::password_of("alice")).status, 302);
    EXPECT_EQ(attempt("admin", password, "203.0.113.8").status, 302);
}

// The least processor time that a wrong password takes. However busy the machine is, that stays.
double cost_of_guess(const std::string& name) {
    double least = 60;
    for (int i = 0; i < 4; i++) {
        const std::string body = "password=wrong&username=" + name;
        size_t given = 0;
        Request request({.method = "POST",
                         .headers = {{"Content-Type", "application/x-www-form-urlencoded"},
                                     {"Content-Length", std::to_string(body.size())}},
                         .remote_addr = format("192.0.2.%d", i)},
                        [&](char* buffer, size_t size) {
                            const size_t more = body.copy(buffer, size, given);
                            given += more;
                            return more;
                        });
        const RequestScope scope(request);
        const auto spent = [] {
            timespec time{};
            ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
            return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
        };
        const double before = spent();
        login();
        least = std::min(least, spent() - before);
    }
    return least;
}

// An answer that comes at once would tell that there is no such name. What is compared with is made once
// in a process, so each case has its own.
TEST(SignIn, TakesItsTimeForNamesThatDontExist) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto with_first_hash = [](const std::string& hash) {
        install(panel("secret"));
        load_templates(page_functions());
        CONFIG.set("web_users", {{"alice", {{"hash", hash}}}});
    };
    EXPECT_EXIT(
        {
            with_first_hash("scrypt:16384:8:1$s$d");
            const double known = cost_of_guess("alice");
            const double unknown = cost_of_guess("nobody");
            fprintf(stderr, "%f s and %f s\n", known, unknown);
            _exit(unknown < known / 2 || unknown > known * 2);
        },
        ::testing::ExitedWithCode(0), "");
    EXPECT_EXIT(
        {
            with_first_hash("scrypt:damaged");  // has no costs to copy
            _exit(!accounts::check_pw(accounts::dummy_hash(), "x"));
        },
        ::testing::ExitedWithCode(0), "");
}

// Somebody in the same office, or another customer behind the one address of their provider.
TEST(SignIn, IsOpenToWhoeverHasSignedInThereWhateverHisNeighboursDo) {
    const Panel panel = with_tenant();
    const auto locks = [&](Client& guesser, const std::string& user) {
        for (int i = 0; i < 8; i++) sign_in(guesser, user, "wrong");
        return sign_in(guesser, user, Panel::password_of(user)).has("Too many attempts.");
    };
    Client alice = panel.signed_in("alice"), neighbour = panel.client();
    alice.get("/logout?_csrf=" + alice.csrf());
    EXPECT_TRUE(locks(neighbour, "alice"));
    EXPECT_EQ(sign_in(alice, "alice", Panel::password_of("alice")).status, 302);
    EXPECT_TRUE(locks(alice, "admin")) << "this browser knows only alice";
    EXPECT_TRUE(locks(alice, "alice")) << "it has no more guesses than others";
}

// Whoever has IPv6 at home has more addresses than anybody could lock.
TEST(SignIn, LocksAWholeIpv6Network) {
    const Panel panel;
    Client client = panel.client();
    for (int i = 0; i < 8; i++) {
        client.address = format("2001:db8:1:%x::%d", i, i);
        EXPECT_TRUE(sign_in(client, format("nobody%d", i), "wrong").has("Invalid username")) << i;
    }
    client.address = "2001:db8:1:99::99";
    EXPECT_TRUE(sign_in(client, "admin", Panel::password_of("admin")).has("Too many attempts."));
    client.address = "2001:db8:2::99";
    EXPECT_EQ(sign_in(client, "admin", Panel::password_of("admin")).status, 302);
}

// A burst of guesses used to pass before the first failure was counted.
TEST(SignIn, CountsAttemptsThatArriveTogether) {
    json_object admin = Panel::user("admin", "admin");
    admin["hash"] = accounts::generate_password_hash("takes its time");
    const Panel panel({{"web_users", json_object{{"admin", admin}}}});
    std::vector<std::thread> guesses;
    for (int i = 0; i < 30; i++)
        guesses.emplace_back([&] {
            Client client = panel.client();
            client.address = "203.0.113.9";
            sign_in(client, "admin", "wrong");
        });
    for (auto& guess : guesses) guess.join();
    EXPECT_EQ(split(panel.log(), "login FAIL").size() - 1, 8u);
    EXPECT_EQ(split(panel.log(), "login LOCKED").size() - 1, 22u);
}

// What anybody may type ends up in the log and in the table of failures.
TEST(SignIn, KeepsLittleOfALongName) {
    const Panel panel;
    Client client = panel.client();
    const size_t before = panel.log().size();
    for (const char* path : {"/login", "/forgot"})
        for (int i = 0; i < 9; i++)
            client.post(path, {{"username", std::string(300000, 'a')}, {"password", "x"}});
    EXPECT_LT(panel.log().size() - before, 20000u);
}

TEST(SignIn, IsKeptOnlyWhereNobodyIsSignedOutForIdling) {
    for (const auto& [idle_end, remember, kept] : std::vector<std::tuple<bool, std::string, bool>>{
             {true, "1", false}, {false, "", false}, {false, "1", true}}) {
        const Panel panel({{"session_timeout_enabled", idle_end}});
        Client client = panel.client();
        EXPECT_EQ(client.get("/login").has("name=\"remember\""), !idle_end);
        const Reply reply = client.post("/login", {{"username", "admin"},
                                                   {"password", Panel::password_of("admin")},
                                                   {"remember", remember}});
        std::string session;
        for (const auto& [name, value] : reply.headers.fields())
            if (value.starts_with("session=")) session = value;
        EXPECT_EQ(session.find("Max-Age=2592000") != session.npos, kept) << session;
    }
}

// Whoever had the session of a stranger's browser before must not have that of its user.
TEST(SignIn, BeginsAnotherSession) {
    const Panel panel;
    Client client = panel.client();
    const std::string before = client.csrf();
    EXPECT_EQ(sign_in(client, "admin", Panel::password_of("admin")).status, 302);
    EXPECT_NE(client.csrf(), before);
}

TEST(SignIn, EndsWithItsOwnTokenAndInOneBrowser) {
    const Panel panel = with_tenant();
    Client here = panel.signed_in("alice"), elsewhere = panel.signed_in("alice");
    const Reply old_page = here.get("/logout?_csrf=wrong");
    EXPECT_EQ(old_page.status, 400);
    EXPECT_TRUE(old_page.has("You have signed in again since you opened that page."));
    EXPECT_EQ(here.get("/").status, 200);
    EXPECT_EQ(here.get("/logout?_csrf=" + here.csrf()).headers.get("Location"), "/login");
    EXPECT_EQ(here.get("/").headers.get("Location"), "/login?next=/");
    EXPECT_EQ(elsewhere.get("/").status, 200);
}

TEST(SignIn, StepsOwedComeInTheirOrder) {
    const Panel panel = with_tenant({}, {{"must_change_pw", true}});
    Client client = panel.client();
    Client second = panel.client();
    sign_in(client, "alice", Panel::password_of("alice"));
    sign_in(second, "alice", Panel::password_of("alice"));
    EXPECT_EQ(client.get("/").headers.get("Location"), "/change-password");
    EXPECT_EQ(client.get("/terms").headers.get("Location"), "/change-password");
    EXPECT_EQ(client.get("/nowhere").headers.get("Location"), "/change-password");
    EXPECT_EQ(client.post("/terms").status, 403);
    // Who follows a guest's link, in a browser that knows him, owes nothing there: the public port has
    // no other page.
    for (const char* link : {"/dl/gone", "/up/gone"}) EXPECT_EQ(client.get(link).location(), "");

    const std::string password = "correct horse";
    EXPECT_TRUE(client.post("/change-password", {{"new1", "short"}, {"new2", "short"}})
                    .has("at least 8 characters"));
    EXPECT_TRUE(
        client.post("/change-password", {{"new1", password}, {"new2", "x"}}).has("do not match"));
    EXPECT_EQ(client.post("/change-password", {{"new1", password}, {"new2", password}})
                  .headers.get("Location"),
              "/");
    EXPECT_EQ(client.get("/").headers.get("Location"), "/terms");
    EXPECT_EQ(second.get("/").headers.get("Location"),
              "/login?next=/");  // signed in with the old one
    EXPECT_TRUE(client.get("/terms").has("Please read and accept the terms below"));
    EXPECT_EQ(client.post("/terms").headers.get("Location"), "/");
    EXPECT_EQ(client.get("/").status, 200);
    // From here on a new password takes the current one.
    EXPECT_EQ(client.get("/change-password").headers.get("Location"), "/settings");
    client.post("/change-password", {{"new1", "of a thief"}, {"new2", "of a thief"}});
    EXPECT_EQ(sign_in(second, "alice", password).status, 302);
}

// Somebody has to get in and mend the disk.
TEST(SignIn, OwesNothingThatCantBeSaved) {
    Panel panel = with_tenant({}, {{"must_change_pw", true}});
    panel.may_fail = true;
    testing::make_read_only(panel.data);
    Client client = panel.client();
    sign_in(client, "alice", Panel::password_of("alice"));
    const std::string password = "correct horse";
    EXPECT_EQ(client.post("/change-password", {{"new1", password}, {"new2", password}}).status,
              500);
    sign_in(client, "alice", password);
    EXPECT_EQ(client.get("/").location(), "/terms");
    EXPECT_EQ(client.post("/terms").status, 500);
    EXPECT_EQ(client.get("/").status, 200);
    panel.kill();
    run({"umount", "-l", panel.data});
}

TEST(SignIn, IsClosedToWhoeverIsBeingDeleted) {
    CONFIG.set("web_users", {{"bob", {{"hash", accounts::generate_password_hash("right")}}}});
    Request request({});
    const RequestScope scope(request);
    {
        const NoSignIn deletion("bob");
        EXPECT_EQ(refuse_password("bob", "right", "wrong"), "wrong");
    }
    EXPECT_EQ(refuse_password("bob", "right", "wrong"), std::nullopt);
}

TEST(SignIn, LogsAnAddressOnlyWhenItsOwnSessionMoved) {
    const Panel panel = with_tenant();
    auto kinds = [&] {
        std::string all;
        Db d(panel.data + "/app.db");
        for (const Row& row : d.all("SELECT kind, ip FROM login_log ORDER BY id"))
            all += row["kind"].text() + " " + row["ip"].text() + "; ";
        return all;
    };
    auto sign_in_from = [&](const std::string& address) {
        Client client = panel.client();
        client.address = address;
        sign_in(client, "alice", Panel::password_of("alice"));
        client.post("/terms");
        return client;
    };
    Client office = sign_in_from("10.0.0.5"), home = sign_in_from("10.0.0.6");
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(office.get("/").status, 200);
        EXPECT_EQ(home.get("/").status, 200);
    }
    EXPECT_EQ(kinds(), "login 10.0.0.5; login 10.0.0.6; ");
    office.address = "10.0.0.7";
    office.get("/");
    office.get("/");
    EXPECT_EQ(kinds(), "login 10.0.0.5; login 10.0.0.6; ip-change 10.0.0.7; ");
    // A client that never takes a new cookie doesn't fill the log either.
    const std::string cookie = home.cookie("session");
    home.address = "10.0.0.8";
    for (int i = 0; i < 3; i++) {
        home.set_cookie("session", cookie);
        EXPECT_EQ(home.get("/").status, 200);
    }
    EXPECT_EQ(kinds(), "login 10.0.0.5; login 10.0.0.6; ip-change 10.0.0.7; ip-change 10.0.0.8; ");
}

TEST(SignIn, KeepsFourThousandInItsLogAndEverybodysShare) {
    const Panel panel;
    Db d(panel.data + "/app.db");
    d.script(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000) "
        "INSERT INTO login_log(ts, user, ip, device, ua, kind) SELECT i, CASE WHEN i > 9 "
        "THEN 'busy' ELSE 'quiet' END, '10.0.0.1', '', '', 'login' FROM n");
    Client client = panel.client();
    sign_in(client, "admin", Panel::password_of("admin"));  // from the machine itself: not logged
    client.address = "10.0.0.5";
    client.headers = {{"User-Agent", std::string(500, 'x') + " Firefox/1 Linux"}};
    sign_in(client, "admin", Panel::password_of("admin"));
    const auto rows =
        d.all("SELECT id, user, device, length(ua) AS kept FROM login_log ORDER BY id");
    ASSERT_EQ(rows.size(), 4000u);
    EXPECT_EQ(rows[8]["user"].text(), "quiet");
    EXPECT_EQ(rows[9]["id"].integer(), 11);  // whoever has most made room
    EXPECT_EQ(rows.back()["user"].text() + " " + rows.back()["device"].text(),
              "admin Firefox · Linux");
    EXPECT_EQ(rows.back()["kept"].integer(), 280);
    EXPECT_EQ(text_of(panel.settings()["web_users"].at("admin").at("last_ip")), "10.0.0.5");
}

// The administrator must get in to make room.
TEST(SignIn, WorksOnAFullDisk) {
    Panel panel({{"quota_vault_notice", {"moved out"}}});  // his home page has something to forget
    const auto shell = [&](const std::string& script) {
        return run({"sh", "-c", script, panel.data});
    };
    panel.kill();
    ASSERT_TRUE(
        shell(
            R"(cp -a "$0" "$0.old" && mount -t tmpfs -o size=4m,mode=700 full "$0" && cp -a "$0.old/." "$0")")
            .ok());
    panel.start();
    EXPECT_FALSE(shell(R"(cat /dev/zero >"$0/backup")").ok());

    Client client = panel.client();
    client.address = "10.0.0.5";
    EXPECT_EQ(sign_in(client, "admin", Panel::password_of("admin")).status, 302);
    client.address = "10.0.0.6";
    EXPECT_EQ(client.get("/terms").status, 200);
    panel.kill();
    panel.start();
    client = panel.signed_in("admin");
    EXPECT_EQ(client.get("/").status, 200);
    // A password that can't be saved counts until the next start. Nobody is put out over it.
    EXPECT_EQ(client
                  .post("/settings", {{"form", "password"},
                                      {"current", Panel::password_of("admin")},
                                      {"new1", "another password"},
                                      {"new2", "another password"}})
                  .status,
              507);
    EXPECT_EQ(client.get("/").status, 200);

    EXPECT_TRUE(shell(R"(rm "$0/backup")").ok());
    client.address = "10.0.0.7";
    EXPECT_EQ(client.get("/terms").status, 200);
    EXPECT_EQ(text_of(panel.settings()["web_users"].at("admin").at("last_ip")), "10.0.0.7");
    panel.kill();
    EXPECT_TRUE(shell(R"(umount "$0")").ok());
}

TEST(SignIn, IdleSessionsEnd) {
    const Panel panel({{"session_timeout_min", 1}});
    Client client = panel.signed_in("admin");
    const auto secret = text_of(
        member(parse_json(read_file(panel.data + "/config.json.pre-sqlite.bak")), "secret_key"));
    auto seen_ago = [&](int64_t seconds) {
        Session session = Session::open(client.cookie("session"), secret);
        session.set("up", int64_t(steady_now()) - seconds);
        client.set_cookie("session", session.seal(secret));
    };
    seen_ago(59);
    EXPECT_EQ(client.get("/").status, 200);
    seen_ago(62);
    EXPECT_EQ(client.get("/healthz").status, 200);
    EXPECT_EQ(client.post("/terms").status, 401);
    EXPECT_EQ(client.get("/").headers.get("Location"), "/login?next=/");
}

TEST(ForgottenPassword, IsSetThroughTheMailedLinkOnce) {
    MailServer mail;
    Panel panel = with_tenant({{"smtp", mail.settings()}, {"public_url", "https://box.example/"}});
    panel.may_fail = true;
    Client client = panel.client();
    for (const char* name : {"alice", "nobody"}) {
        const Reply sent = client.submit(client.get("/forgot"), "", {{"username", name}});
        EXPECT_EQ(sent.headers.get("Location"), "/login");
        EXPECT_TRUE(client.get("/login").has("If that account exists and has an email on file"))
            << name;
    }
    const Panel mute;  // where no mail can come, nobody is left to wait for it
    EXPECT_TRUE(mute.client().get("/forgot").has("no link will arrive"));
    EXPECT_FALSE(client.get("/forgot").has("no link will arrive"));
    const auto mailed_link = [&](size_t number) {
        const auto mails = mail.wait_for(number);
        EXPECT_EQ(mails.size(), number);
        EXPECT_EQ(mails.back().to, "alice@example.com");
        const std::string text = text_of(mails.back().parsed().at("parts").at(0).at("content"));
        const size_t at = text.find("https://box.example/reset/");
        return at == text.npos ? text : text.substr(at + 19, 7 + 43);
    };
    const std::string path = mailed_link(1);

    EXPECT_TRUE(client.get(path).has("alice"));
    Reply retry = client.post(path, {{"new1", "a new password"}, {"new2", "another"}});
    EXPECT_EQ(client.get(path).headers.get("Location"), "/login");  // used up
    retry = client.post(retry.location(), {{"new1", "short"}, {"new2", "short"}});
    EXPECT_TRUE(client.follow(retry).has("at least 8 characters"));
    const std::string fresh = retry.headers.get("Location");
    const Values next{{"new1", "a new password"}, {"new2", "a new password"}};
    EXPECT_EQ(client.submit(client.get(fresh), "", next).headers.get("Location"), "/login");
    EXPECT_EQ(client.post(fresh, {{"new1", "x"}, {"new2", "x"}}).headers.get("Location"), "/login");
    EXPECT_EQ(sign_in(client, "alice", "a new password").status, 302);

    // Whoever reads the log can't use a link, not even one that failed.
    Client late = panel.client();
    late.post("/forgot", {{"username", "alice"}});
    const std::string failing = mailed_link(2);
    Db(panel.data + "/app.db").script("ALTER TABLE users RENAME TO away");
    EXPECT_EQ(late.post(failing, {{"new1", "one more word"}, {"new2", "one more word"}}).status,
              500);
    const std::string log = panel.log() + panel.output();
    EXPECT_NE(log.find("POST /reset/<token>"), log.npos);
    for (const std::string& link : {path, fresh, failing})
        EXPECT_EQ(log.find(base_name(link)), log.npos) << log;
}

// Anybody can ask for somebody else's link, and name any host.
TEST(ForgottenPassword, IsNeverMailedWithALinkToAnotherHost) {
    MailServer mail;
    const Panel panel({{"smtp", mail.settings()}});
    panel.client().post("/forgot", {{"username", "admin"}}, {{"Host", "evil.example"}});
    const auto mails = mail.wait_for(1);
    ASSERT_EQ(mails.size(), 1u);
    const std::string text = text_of(mails[0].parsed().at("parts").at(0).at("content"));
    EXPECT_NE(text.find("/reset/"), text.npos);
    EXPECT_EQ(text.find("evil.example"), text.npos) << text;
}

// Waiting for the mail server would tell that there is such a user.
TEST(ForgottenPassword, NeverWaitsForTheMailServer) {
    MailServer silent({.silent_at = "220"});
    const Panel panel({{"smtp", silent.settings()}});
    Client client = panel.client();
    const double began = steady_now();
    EXPECT_EQ(client.post("/forgot", {{"username", "admin"}}).headers.get("Location"), "/login");
    EXPECT_LT(steady_now() - began, 5);
}

// For whoever asks, and for whoever gets the mails.
TEST(ForgottenPassword, IsThrottledInOneStep) {
    for (const bool one_address : {true, false}) {
        const Panel panel;
        std::atomic<int> accepted = 0;
        std::vector<std::thread> requests;
        for (int i = 0; i < 20; i++)
            requests.emplace_back([&, i] {
                Client client = panel.client();
                client.address = format("203.0.113.%d", one_address ? 1 : i);
                client.post("/forgot", {{"username", format("user%d", one_address ? i : 1)}});
                if (client.get("/login").has("If that account exists")) accepted++;
            });
        for (auto& request : requests) request.join();
        EXPECT_EQ(accepted, 8) << one_address;
    }
}

TEST(Lockout, CountsWithinAWindowThatDoesNotSlide) {
    for (int i = 0; i < 7; i++) sign_ins().record_fail("ip:a");
    EXPECT_EQ(sign_ins().locked_for("ip:a"), 0);
    sign_ins().record_fail("ip:a");
    EXPECT_GE(sign_ins().locked_for("ip:a"), 299);
    EXPECT_EQ(sign_ins().locked_for("user:a"), 0);
    sign_ins().record_ok("ip:a");
    EXPECT_EQ(sign_ins().locked_for("ip:a"), 0);
}

TEST(Devices, AreNamedByBrowserAndSystem) {
    for (const auto& [agent, device] : std::vector<std::pair<std::string, std::string>>{
             {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/120.0 Safari/537.36",
              "Chrome · Windows"},
             {"Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) Version/17.0 Safari/604.1",
              "Safari · iOS"},
             {"Mozilla/5.0 (X11; Linux x86_64; rv:120.0) Gecko/20100101 Firefox/120.0",
              "Firefox · Linux"},
             {"Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15) Chrome/120.0 Safari/537.36 Edg/120.0",
              "Edge · macOS"},
             {"Mozilla/5.0 (X11; Linux x86_64) Ubuntu Chromium/120.0 Chrome/120.0 Safari/537.36",
              "Unknown · Linux"},
             {"", "Unknown · Unknown OS"}})
        EXPECT_EQ(parse_device(agent), device);
}

TEST(Passwords, OfEveryStoredFormAreChecked) {
    const std::string made = accounts::generate_password_hash("pässword");
    EXPECT_EQ(made.size() - made.find('$'), 146u);
    EXPECT_TRUE(accounts::check_pw(made, "pässword"));
    EXPECT_FALSE(accounts::check_pw(made, "password"));
    const std::string costly =
        "scrypt:32768:8:1$s$" + zarn::hex(zarn::scrypt("secret", "s", {}, 64));
    EXPECT_TRUE(accounts::check_pw(costly, "secret"));
    EXPECT_FALSE(accounts::check_pw(costly, "Secret"));
    const std::string old =
        "pbkdf2:sha256:1000$s$" + zarn::hex(pbkdf2("sha256", "secret", "s", 1000, 32));
    EXPECT_TRUE(accounts::check_pw(old, "secret"));
    for (const std::string broken :
         {"", "scrypt:32768:8:1$salt", "scrypt:32768:8$s$d", "scrypt:1000:8:1$s$d", "plain"})
        EXPECT_FALSE(accounts::check_pw(broken, "x")) << broken;
    EXPECT_THROW(accounts::check_pw("md5$s$d", "x"), ValueError);
    EXPECT_TRUE(accounts::check_pw(accounts::dummy_hash(), "x"));
}

}  // namespace
}  // namespace zarn::web
