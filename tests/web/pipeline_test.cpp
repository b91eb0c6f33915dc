// The panel's own table, hooks and headers, from request to answer, without a socket.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <set>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/embedded.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/router.h"
#include "routes.h"
#include "support/panel.h"
#include "web/answers.h"
#include "web/first_steps.h"
#include "web/globals.h"
#include "web/hooks.h"
#include "web/icons.h"
#include "web/sessions.h"

namespace zarn {
namespace {

// Each test calls answer() directly on a Request built in memory, so hooks, gates and handlers run
// without a server. The installed panel is shared by the whole suite, while CONFIG is emptied
// before each test. A test that installs an app of its own therefore has to put the usual one
// back, and a test that needs a setting has to set it itself.
struct Pipeline : ::testing::Test {
    static void SetUpTestSuite() {
        install(panel("secret"));
        web::load_templates(page_functions());
    }
    void SetUp() override {
        CONFIG.update([](json_object& all) { all.clear(); });
    }

    // The cookie of a session with these values.
    static std::string cookie(std::initializer_list<std::pair<const char*, json>> values) {
        Session session;
        for (const auto& [name, value] : values) session.set(name, value);
        // The key has to be the one that SetUpTestSuite() gives to panel(). With another, the
        // panel couldn't open the cookie and the values would be lost.
        return "session=" + session.seal("secret");
    }
    static Response send(const std::string& method, const std::string& target, Headers headers = {},
                         std::string text = "") {
        // The length is filled in when there is a text. With an empty one the caller's own
        // Content-Length stays, so a test can announce 70000 bytes and send none.
        if (!text.empty()) headers.set("Content-Length", std::to_string(text.size()));
        size_t at = 0;
        Request request({.method = method, .target = target, .headers = std::move(headers)},
                        [&](char* buffer, size_t size) {
                            // Copies what is left, at most a buffer full, and returns 0 once all
                            // has been handed out. A text of 70 bytes read with a buffer of 50
                            // gives 50, 20 and then 0. The position can't pass the end, where
                            // copy() would throw.
                            const size_t count = text.copy(buffer, size, at);
                            at += count;
                            return count;
                        });
        return answer(request);
    }
};

std::string body(const Response& response) {
    // Works for answers that hold their text in memory. For one that has become a Stream, std::get
    // throws std::bad_variant_access and the test fails.
    return std::get<std::string>(response.body);
}

TEST_F(Pipeline, LargeAnswersWaitInSealedFilesAndOnlySoManyForEachClient) {
    App app = panel("secret");
    const auto large = [] { return text_response(std::string(3 << 20, 'x'), "text/plain"); };
    // The plus turns the lambda, which captures nothing, into a plain function pointer. The route
    // is open to anybody, so the requests need no session and the address alone tells the clients
    // apart.
    app.routes.push_back({"/large", GET, {}, "large", handler(+large), web::FOR_ANYBODY});
    install(app);
    const auto ask = [](const std::string& address) {
        Request request({.target = "/large", .remote_addr = address});
        return answer(request);
    };

    std::vector<Response> unread;
    // The vector keeps the answers alive and unread, so each holds its place. The loop ends with
    // the first refusal, which is the last element: 7 to 19 answers in all mean that 6 to 18 were
    // granted. The bound of 100 ends the loop if nothing is ever refused.
    do unread.push_back(ask("10.0.0.1"));
    while (unread.back().status == 200 && unread.size() < 100);
    EXPECT_EQ(unread.back().status, 429);
    EXPECT_GT(unread.size(), 6u) << "browsers read so many at once";
    EXPECT_LT(unread.size(), 20u);
    EXPECT_EQ(ask("10.0.0.2").status, 200);

    size_t waiting = 0;
    for (const Entry& entry : list_folder(format("/proc/%d/fd", ::getpid()))) {
        // Opening the entry under /proc opens the file anew, with a position of its own, even if
        // its name is already gone from the folder. Reading here doesn't move the position from
        // which the answer will be read. A descriptor that was closed since the listing fails to
        // open and is skipped below.
        const Fd file(::open(("/proc/self/fd/" + entry.name).c_str(), O_RDONLY | O_CLOEXEC));
        struct stat status {};
        if (::fstat(file.get(), &status) != 0 || status.st_size < 3 << 20) continue;
        waiting++;
        // The plain text is nothing but this letter, so eight in a row would mean that it lies on
        // the disk as it is. In sealed bytes such a run is next to impossible.
        EXPECT_EQ(read_some(file.get(), 1 << 20).find("xxxxxxxx"), std::string::npos);
    }
    // The last answer is the refusal and has no file, hence one less. Other open files of that
    // size may be counted too, so this is a lower bound.
    EXPECT_GE(waiting, unread.size() - 1);

    std::string read;
    // The handler returned a text, but the body is now a Stream that unseals the file piece by
    // piece. The pieces together have to give the same 3 MiB again.
    std::get<Stream>(unread[0].body).produce([&](std::string_view piece) {
        read += piece;
        return true;
    });
    EXPECT_EQ(read, std::string(3 << 20, 'x'));
    // The answer has been both read and destroyed before the client asks again, so the test
    // doesn't tell which of the two frees its place.
    unread.erase(unread.begin());
    EXPECT_EQ(ask("10.0.0.1").status, 200) << "one has been read";
    // The suite shares the installed panel, and later tests would otherwise run with the extra
    // route.
    install(panel("secret"));
}

TEST_F(Pipeline, LetsLongWorkGoOnWhenNobodyWaitsAnyMore) {
    // Static, because the work below goes on after the block that started it, and because a lambda
    // without captures can still use them. Atomic, because the work and the test run at the same
    // time.
    static std::atomic<bool> may_end = false, ended = false;
    const auto messages = [] {
        std::string text;
        for (const auto& flash : session().take_flashes()) text += flash.second;
        return text;
    };
    {
        Request request({.headers = {{"Referer", "http://localhost/browse/a"}}});
        const RequestScope scope(request);
        const auto brief = [] {
            flash("Moved.");
            return redirect("/there");
        };
        EXPECT_EQ(web::in_time(brief).headers.get("Location"), "/there");
        EXPECT_EQ(messages(), "Moved.");
        // What is thrown in time reaches the caller as if the work had been called directly, so an
        // HttpError still becomes its own answer.
        EXPECT_THROW(web::in_time([]() -> Response { fail(404); }), HttpError);

        const auto lasting = []() -> Response {
            while (!may_end) ::usleep(1000);
            // By now the block with the Request and its scope has ended. The work still has to
            // find the headers, so it can't depend on the caller's objects. This is set before the
            // throw, so once the error is in the log, it is true.
            ended = zarn::request().headers.has("Referer");
            throw OsError(EIO, "old backups");
        };
        // With no time to wait, the reader is sent back at once to the page he came from, taken
        // from the Referer without its host. The message left for him replaces any result of the
        // work, which is still held up by may_end.
        EXPECT_EQ(web::in_time(lasting, std::chrono::seconds(0)).headers.get("Location"),
                  "/browse/a");
        EXPECT_EQ(messages(),
                  "That takes a while, and goes on without you. Look here again later.");
    }
    // Nobody is there to hear how it ends, but the log.
    const testing::TempFolder folder;
    const auto log = [&] { return read_file(folder / "log"); };
    // The log has to be open before may_end lets the work finish, or its error could be written
    // before there is a file to find it in.
    open_log({.name = "test", .file = folder / "log"});
    may_end = true;
    // Waits for about five seconds at most and stops as soon as the error is there.
    for (int wait = 0; wait < 5000 && log().find("old backups") == std::string::npos; wait++)
        ::usleep(1000);
    EXPECT_TRUE(ended);
    EXPECT_NE(log().find("old backups"), std::string::npos);
    // Closes the log in the temporary folder before that folder is removed at the end of the test.
    open_log({});
}

TEST_F(Pipeline, KnowsEveryUrl) {
    std::set<std::string> endpoints, patterns;
    const auto routes = panel("secret").routes;
    // The sets drop repetitions. Of 119 routes, 118 different rules mean that one rule is used
    // twice, and 116 endpoints mean that three routes share the endpoint of another. Whoever adds
    // or removes a route has to change these numbers.
    for (const Route& route : routes) endpoints.insert(route.endpoint), patterns.insert(route.rule);
    EXPECT_EQ(routes.size(), 119u);  // the static files are the last one
    EXPECT_EQ(patterns.size(), 118u);
    EXPECT_EQ(endpoints.size(), 116u);
}

TEST_F(Pipeline, ChangesNeedTheTokenOfTheirSession) {
    const std::string good(43, 'a');
    const std::string session = cookie({{"_csrf", json(good)}, {"user", "alice"}});
    const Headers::Field form = {"Content-Type", "application/x-www-form-urlencoded"};
    const Headers::Field multipart = {"Content-Type", "multipart/form-data; boundary=x"};
    const std::string part =
        "--x\r\nContent-Disposition: form-data; name=\"_csrf\"\r\n\r\n" + good + "\r\n--x--\r\n";
    // A row passes if the status is anything but 400, so a 404 or a redirect counts as well: only
    // the check of the token is judged. A wrong header isn't made good by a right field, and a
    // multipart body has to bring its token in the header. In "other letters" the first letter
    // takes two bytes in UTF-8, so with the 41 that follow it is as long as the real token, 43
    // bytes.
    const struct {
        const char *what, *method, *target;
        Headers headers;
        std::string text;
        bool passes;
    } cases[] = {
        {"header", "POST", "/link", {{"X-CSRF-Token", good}}, "", true},
        {"field", "POST", "/link", {form}, "_csrf=" + good, true},
        {"header before field",
         "POST",
         "/link",
         {form, {"X-CSRF-Token", "b"}},
         "_csrf=" + good,
         false},
        {"none", "POST", "/link", {}, "", false},
        {"other letters", "POST", "/link", {{"X-CSRF-Token", "ș" + good.substr(2)}}, "", false},
        {"multipart field", "POST", "/upload", {multipart}, part, false},
        {"multipart header", "POST", "/upload", {multipart, {"X-CSRF-Token", good}}, part, true},
        {"unknown page", "POST", "/nowhere", {}, "", false},
        {"put", "PUT", "/nowhere", {}, "", false},
        {"exempt", "POST", "/login", {}, "", true},
        {"exempt on another method", "DELETE", "/login", {}, "", false},
        {"guest upload", "POST", "/up/secret", {}, "", true},
        {"reading", "GET", "/link", {}, "", true},
    };
    for (auto c : cases) {
        c.headers.add("Cookie", session);
        EXPECT_EQ(send(c.method, c.target, c.headers, c.text).status != 400, c.passes) << c.what;
    }
    // A session without a token and an empty header must not count as equal.
    const std::string no_token = cookie({{"user", "alice"}});
    EXPECT_EQ(send("POST", "/link", {{"Cookie", no_token}, {"X-CSRF-Token", ""}}).status, 400);
    EXPECT_TRUE(send("POST", "/upload", {{"Cookie", session}, {"X-CSRF-Token", "of yesterday"}})
                    .headers.has("X-Signed-Out"))
        << "all files after it would hear the same";
}

TEST_F(Pipeline, StrangersSendNoLargeBodies) {
    CONFIG.set("web_users", json_object{{"alice", {{"role", "tenant"}}}});
    const Headers::Field large = {"Content-Length", "70000"},
                         user = {"Cookie", cookie({{"user", "alice"}})};
    // Only the header announces the size here, as send() adds no body, so the refusal has to come
    // before anything is read. 60000 bytes pass below and 70000 don't, so the limit lies between
    // them. A chunked body names no length and is refused as well.
    EXPECT_EQ(send("POST", "/login", {large}).status, 413);
    EXPECT_EQ(send("POST", "/forgot", {{"Transfer-Encoding", "chunked"}}).status, 413);
    EXPECT_EQ(send("POST", "/api/nowhere", {large}).status, 401);
    EXPECT_NE(send("PUT", "/api/pw/vault", {large}).status, 413);
    EXPECT_NE(send("POST", "/login", {{"Content-Length", "60000"}}).status, 413);
    EXPECT_NE(send("POST", "/login", {large, user}).status, 413);
    // Nor do those whose session has ended, but they hear why.
    CONFIG.set("session_timeout_enabled", true);
    // Four ways to have ended: no user in the session, a user who isn't in the settings, an epoch
    // that isn't the stored one, and a last activity long past the idle limit. Each gets 401 and
    // not 413, so that the page can tell its reader to sign in again.
    for (const std::string& ended :
         {cookie({{"_csrf", "t"}}), cookie({{"user", "gone"}}),
          cookie({{"user", "alice"}, {"sev", 9}}), cookie({{"user", "alice"}, {"seen", 1}})})
        EXPECT_EQ(send("POST", "/scheduler/save", {large, {"Cookie", ended}}).status, 401);
    EXPECT_EQ(send("POST", "/up/secret", {large}).status, 404)
        << "a guest's file, if there were a link";
}

TEST_F(Pipeline, EveryAnswerCarriesTheSecurityHeaders) {
    const Response page = send("GET", "/nowhere");
    EXPECT_EQ(page.status, 404);
    const Response data = send("GET", "/healthz");
    const Headers always = {
        {"X-Frame-Options", "DENY"},
        {"X-Content-Type-Options", "nosniff"},
        {"Referrer-Policy", "strict-origin-when-cross-origin"},
        {"Content-Security-Policy", "frame-ancestors 'none'"},
        {"Strict-Transport-Security", "max-age=31536000; includeSubDomains"},
    };
    // The same headers are expected on an error page and on plain data. The two differ in
    // Cache-Control, which the page has and the data hasn't.
    for (const auto& [name, value] : always.fields()) {
        EXPECT_EQ(page.headers.get(name), value);
        EXPECT_EQ(data.headers.get(name), value);
    }
    EXPECT_EQ(page.headers.get("Cache-Control"), "no-store, max-age=0");
    EXPECT_FALSE(data.headers.has("Cache-Control"));
    EXPECT_FALSE(data.headers.has("Access-Control-Allow-Origin"));

    // Browsers send this question without cookie or token, so it has to be answered before those
    // are checked. They may keep the answer for 600 seconds, which is ten minutes.
    const Response preflight = send("OPTIONS", "/api/pw/vault");
    EXPECT_EQ(preflight.status, 200);
    EXPECT_EQ(preflight.headers.get("Access-Control-Allow-Methods"), "GET, PUT, POST, OPTIONS");
    EXPECT_EQ(preflight.headers.get("Access-Control-Max-Age"), "600");
    EXPECT_EQ(send("GET", "/media/x").headers.get("Access-Control-Expose-Headers"),
              "Content-Length, Content-Range, Accept-Ranges, Date, Server");
}

TEST_F(Pipeline, GatesAskForSignInFirst) {
    const std::string tenant = cookie({{"user", "tim"}, {"role", "tenant"}});
    const std::string admin = cookie({{"user", "ann"}, {"role", "admin"}});
    const std::string old_admin = cookie({{"user", "root"}});  // from before there were roles
    // Whoever hasn't accepted the current terms would be sent to them first, and that 302 would
    // hide the gate under test.
    const json owes_nothing = json_object{{"terms_version", json(web::terms_version())}};
    CONFIG.update([&](json_object& all) {
        all = {
            {"admin_user", "root"},
            {"session_timeout_enabled", false},
            {"web_users", {{"tim", owes_nothing}, {"ann", owes_nothing}, {"root", owes_nothing}}}};
    });
    constexpr int THROUGH = 0;  // the handler answers, whatever it is
    // Keeps the statuses that gates give and turns all others into 0, so the cases don't depend on
    // what a handler makes of empty settings.
    auto status = [&](const char* method, const char* target, const std::string& who) {
        const int status = send(method, target, {{"Cookie", who}, {"X-CSRF-Token", "t"}}).status;
        return status == 302 || status == 403 || status == 404 || status == 409 ? status : THROUGH;
    };
    // Streaming and the scheduler are switched off here, since the settings don't name them. That
    // gives 404 even to an administrator, and to a tenant before his role is looked at.
    const struct {
        const char* target;
        std::string cookie;
        int status;
    } cases[] = {
        {"/reports", tenant, 403},        {"/reports", admin, THROUGH},
        {"/reports", old_admin, THROUGH}, {"/streaming", tenant, 404},
        {"/streaming/castr/x", "", 404},  {"/scheduler", admin, 404},
    };
    for (const auto& c : cases) EXPECT_EQ(status("GET", c.target, c.cookie), c.status) << c.target;
    // A stranger is asked to sign in even for a feature that is switched off, so he doesn't learn
    // whether it is. The query isn't carried over into next.
    for (const char* target : {"/settings", "/tenants", "/streaming"}) {
        const Response response = send("GET", std::string(target) + "?a=1");
        EXPECT_EQ(response.status, 302);
        EXPECT_EQ(response.headers.get("Location"), std::string("/login?next=") + target);
    }

    // 2.100 has to count as newer than 2.55, so the parts are compared as numbers: 100 is more
    // than 55, though as text or as a decimal fraction it would be less. The update then holds up
    // the administrator, while the tenant still reaches the scheduler.
    CONFIG.update([](json_object& all) {
        all["scheduler_enabled"] = true;
        all["update_mandatory"] = true;
        all["update_url"] = "u";
        all["update_sha256"] = "s";
        all["update_latest"] = "2.100";
    });
    EXPECT_EQ(status("GET", "/scheduler", tenant), THROUGH);
    EXPECT_EQ(send("GET", "/reports", {{"Cookie", admin}}).headers.get("Location"), "/update");
    // The earlier cookies hold no token. A POST with one of them would end with 400, which
    // status() turns into 0, before the gate for updates could answer 409.
    const std::string posting = cookie({{"user", "ann"}, {"role", "admin"}, {"_csrf", "t"}});
    EXPECT_EQ(status("POST", "/disks/rescan", posting), 409);
}

TEST_F(Pipeline, SessionsEndWithTheirPasswordAndTheirUser) {
    CONFIG.set("web_users",
               {{"ann", {{"sess_epoch", 2}, {"terms_version", web::terms_version()}}}});
    // The stored epoch is 2. A session with 2 goes on, while one with 1 or with none was begun
    // under an earlier password. The last user isn't in the settings at all, so his epoch doesn't
    // matter.
    const struct {
        const char* user;
        json epoch;
        bool ends;
    } cases[] = {{"ann", 2, false}, {"ann", 1, true}, {"ann", nullptr, true}, {"gone", 0, true}};
    for (const auto& c : cases) {
        const Headers headers = {
            {"Cookie",
             cookie({{"user", c.user}, {"role", "tenant"}, {"sev", c.epoch}, {"_csrf", "t"}})},
            {"X-CSRF-Token", "t"}};
        const Response page = send("GET", "/terms?a=1", headers);
        // A reader who asks for a page is led to the sign-in, with the path but not the query to
        // return to. POST and HEAD get a plain 401 instead. The service worker is served in either
        // case.
        EXPECT_EQ(page.headers.get("Location"), c.ends ? "/login?next=/terms" : "")
            << c.user << c.epoch;
        EXPECT_EQ(send("POST", "/nowhere", headers).status, c.ends ? 401 : 404);
        EXPECT_EQ(send("HEAD", "/terms", headers).status, c.ends ? 401 : 200);
        EXPECT_EQ(send("GET", "/sw.js", headers).status, 200);
    }
}

TEST_F(Pipeline, WhatIsForAnybodyOutlivesTheSession) {
    const Headers ended = {{"Cookie", cookie({{"user", "gone"}, {"_csrf", "t"}})}};
    // The session is over in every row, yet these URLs answer for themselves: 404 comes from a
    // link that doesn't exist, and the token still counts for leaving and for the language. The
    // last row is the contrast, a page that does need a user.
    const struct {
        const char *method, *target;
        int status;
        const char* location;
    } cases[] = {
        {"GET", "/healthz", 200, ""},
        {"GET", "/login", 200, ""},  // and not back here after signing in
        {"POST", "/login", 200, ""},
        {"GET", "/forgot", 200, ""},
        {"GET", "/dl/forged", 404, ""},
        {"POST", "/up/none/check", 404, ""},
        {"GET", "/logout?_csrf=t", 302, "/login"},
        {"GET", "/lang/ro?_csrf=t", 302, "/login"},
        {"GET", "/reports", 302, "/login?next=/reports"},
    };
    for (const auto& c : cases) {
        const Response response = send(c.method, c.target, ended);
        EXPECT_EQ(response.status, c.status) << c.method << c.target;
        EXPECT_EQ(response.headers.get("Location"), c.location) << c.target;
        EXPECT_FALSE(response.headers.get("Set-Cookie").empty())
            << c.target;  // without the old user
    }
}

TEST_F(Pipeline, ResetLinksEndWithTheirUser) {
    for (const char* method : {"GET", "POST"}) {
        // The settings are empty, so the token is properly made but its user doesn't exist. Both
        // showing the form and sending it have to lead to the sign-in.
        const std::string link = "/reset/" + accounts::make_reset_token("gone");
        EXPECT_EQ(send(method, link).headers.get("Location"), "/login") << method;
    }
}

TEST_F(Pipeline, VisitorsOfTheDemonstrationKeepItsAdministratorsPassword) {
    CONFIG.set("demo_mode", true);
    CONFIG.set("web_users", {{"ann", {{"role", "admin"}, {"hash", "first"}}}});
    const std::string link = "/reset/" + accounts::make_reset_token("ann");
    // The link is genuine and both passwords are the same, so the demonstration mode is what has
    // to stop the change. The answer doesn't matter here, just the stored hash.
    send("POST", link, {{"Content-Type", "application/x-www-form-urlencoded"}},
         "new1=another+one&new2=another+one");
    EXPECT_EQ(text_of(accounts::user_value("ann", "hash")), "first");
}

TEST_F(Pipeline, TheIdleWindowIsAlwaysSensible) {
    // Nothing, zero and words give the default of 30, while numbers are cut to whole minutes and
    // kept between 1 and 1440, which is a day. 1e300 fits no int, and converting it would be
    // undefined in C++, so the limit has to come before the conversion.
    for (const auto& [stored, minutes] : std::vector<std::pair<json, int>>{{nullptr, 30},
                                                                           {"", 30},
                                                                           {0, 30},
                                                                           {"soon", 30},
                                                                           {"45", 45},
                                                                           {45.9, 45},
                                                                           {-5, 1},
                                                                           {5000, 1440},
                                                                           {1e300, 1440}}) {
        CONFIG.set("session_timeout_min", stored);
        EXPECT_EQ(web::session_timeout_min(), minutes) << stored;
    }
}

TEST_F(Pipeline, SpeaksTheLanguageOfTheReader) {
    CONFIG.set("web_users", {{"ana", {{"lang", "ro"}}}, {"bob", {{"lang", "de"}}}});
    // The user's own language comes first, then the cookie, then English. A language that the
    // panel doesn't have is passed over at each step: bob's "de" gives way to the cookie, and a
    // cookie with "de" gives way to English.
    const struct {
        const char *user, *cookie, *lang;
    } cases[] = {{"ana", "en", "ro"},
                 {"bob", "ro", "ro"},
                 {"", "ro", "ro"},
                 {"", "de", "en"},
                 {"bob", "", "en"}};
    for (const auto& c : cases) {
        Request request({.headers = {{"Cookie", std::string("lang=") + c.cookie}}});
        const RequestScope scope(request);
        session().set("user", c.user);
        EXPECT_EQ(current_lang(), c.lang) << c.user << " " << c.cookie;
    }
    // Without a request there is no cookie to fall back on, so bob gets English here.
    EXPECT_EQ(user_lang("ana"), "ro");
    EXPECT_EQ(user_lang("bob"), "en");
    EXPECT_EQ(user_lang(""), "en");
    EXPECT_EQ(t_in("nav_files", "ro"), "Fișiere");
    EXPECT_EQ(t_in("nav_files", "de"), "Files");
}

TEST_F(Pipeline, TheLanguageSwitchLeadsBack) {
    const std::string session = cookie({{"_csrf", "token"}});
    // The way back is the path and query of the referrer, if its host is exactly this one. A path
    // that begins with two slashes would be taken by browsers for another host, so it becomes "/".
    // An unknown language is stored as English, and without the right token nothing is changed.
    const struct {
        const char *target, *referrer;
        int status;
        const char *cookie, *location;
    } cases[] = {
        {"/lang/ro?_csrf=token", "http://localhost/login?a=1", 302, "lang=ro;", "/login?a=1"},
        {"/lang/de?_csrf=token", "http://localhost.evil.example/", 302, "lang=en;", "/"},
        {"/lang/ro?_csrf=token", "http://localhost//evil.example/a", 302, "lang=ro;", "/"},
        {"/lang/ro?_csrf=token", "", 302, "lang=ro;", "/"},
        {"/lang/ro?_csrf=other", "", 400, "", ""},
        {"/lang/ro", "", 400, "", ""},
    };
    for (const auto& c : cases) {
        const Response response =
            send("GET", c.target, {{"Cookie", session}, {"Referer", c.referrer}});
        EXPECT_EQ(response.status, c.status) << c.target;
        EXPECT_EQ(response.headers.get("Location"), c.location);
        // For the refused rows the expected start is empty, which any value has, so there this
        // checks nothing.
        EXPECT_TRUE(response.headers.get("Set-Cookie").starts_with(c.cookie)) << c.target;
    }
}

TEST_F(Pipeline, ServesTheWebApp) {
    // The version stands here and in the name of the worker's cache below, so both change with
    // each release.
    EXPECT_EQ(parse_json(body(send("GET", "/healthz"))), json({{"ok", true}, {"version", "2.55"}}));

    const Response manifest = send("GET", "/manifest.webmanifest");
    EXPECT_EQ(manifest.headers.get("Content-Type"), "application/manifest+json");
    const json app = parse_json(body(manifest));
    EXPECT_EQ(app.as_object().size(), 10u);
    EXPECT_EQ(member(app, "icons").as_array().size(), 2u);

    const Response worker = send("GET", "/sw.js");
    EXPECT_EQ(worker.headers.get("Content-Type"), "application/javascript");
    EXPECT_EQ(worker.headers.get("Service-Worker-Allowed"), "/");
    EXPECT_EQ(worker.headers.get("Cache-Control"), "no-cache");
    EXPECT_TRUE(body(worker).starts_with("const CACHE='zarnstorage-v2.55';\n"));
}

TEST_F(Pipeline, StaticFilesStayInTheirFolder) {
    const testing::TempFolder folder;
    make_folders(folder / "static/fonts");
    replace_file(folder / "static/fonts/a.ttf", "font");
    // A real file beside the static folder: a path that got out would find it and answer 200, so
    // the 404 doesn't come from a file that is missing anyway.
    replace_file(folder / "secret", "secret");
    INSTALL_DIR = folder.path;
    // Dots and slashes are tried both plain and encoded, as the path may be decoded after a check.
    // With %00 at its end, a name handed to the system as a C string would stop there and find the
    // font. The double slash would make an absolute path if it were joined carelessly.
    for (const char* outside :
         {"/static/../secret", "/static/%2e%2e/secret", "/static/%2e%2e%2fsecret", "/static/fonts",
          "/static/fonts/a.ttf%00", "/static//etc/passwd", "/static/none"})
        EXPECT_EQ(send("GET", outside).status, 404) << outside;
    // Longer than Linux allows for a name, so opening fails with another error than for a missing
    // file, and that has to become 404 too.
    EXPECT_EQ(send("GET", "/static/" + std::string(20000, 'a')).status, 404);
    const Response font = send("GET", "/static/fonts/a.ttf");
    EXPECT_EQ(font.status, 200);
    EXPECT_EQ(
        send("GET", "/static/fonts/a.ttf", {{"If-None-Match", font.headers.get("ETag")}}).status,
        304);
}

TEST_F(Pipeline, HasTheIconsThatPagesName) {
    int named = 0;
    for (const EmbeddedFile& file : embedded_files())
        for (const std::string& rest : split(file.text, "icon(")) {
            // Each piece begins right after "icon(". From 'disk') the closing quote is found at 5,
            // so four letters from position 1 give disk. Pieces that don't begin with a quote,
            // such as the text before the first call or a call with a variable, are skipped.
            const std::string name = rest.substr(1, rest.find_first_of("'\"", 1) - 1);
            if (!rest.starts_with('"') && !rest.starts_with('\'')) continue;
            EXPECT_TRUE(web::icon(name).starts_with("<svg ")) << name << " in " << file.name;
            named++;
        }
    // Without this, the test would pass even if the search found no names at all.
    EXPECT_GT(named, 30);
    EXPECT_EQ(web::icon("none"), "");
}

}  // namespace
}  // namespace zarn
