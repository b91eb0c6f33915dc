/*
 * Drives the router in memory, with no network: the fixture installs a small table of routes,
 * send() builds a Request and hands it to answer(), and the tests compare what comes back. The
 * handlers put the endpoint or the captured value into the body, which shows what rule matched and
 * what it caught. Hooks and gates add letters to one shared trace, which shows the order they ran
 * in. install() decides what answer() uses from then on, so SetUp installs the app and empties the
 * trace before each test. A test that looks at the trace after further requests has to clear it
 * itself.
 */
#include "platform/router.h"

#include <gtest/gtest.h>

#include "platform/json.h"
#include "support/trouble.h"

namespace zarn {
namespace {

// Only pass() and greet() write here. refuse() leaves no letter, so a refusal shows by what is
// missing after it.
std::string trace;  // what ran, in order

// Fits both as a hook and as a gate. The empty optional means "no answer yet", so the router goes
// on to the next step. Each letter makes a function of its own, which lets a table name it without
// captured state.
template <char letter>
std::optional<Response> pass() {
    trace += letter;
    return {};
}
// An answer from a hook or gate takes the place of all that would follow: at /closed neither
// pass<'x'> nor greet() gets to run.
std::optional<Response> refuse() {
    return Response("refused", 403);
}

// The endpoint is read from the current request, so one handler can serve several rules and still
// tell them apart. A rule without a capture hands over an empty string, hence "browse()" for
// /browse/.
Response show(const std::string& a) {
    return Response(request().endpoint + "(" + a + ")");
}
// The rule "/" captures nothing, and the number is then 0.
Response show_number(int number) {
    return Response("number " + std::to_string(number));
}
Response show_secret_check(const std::string& secret) {
    return Response("check " + secret);
}
// This is no HttpError, so it ends at crash_page and not at error_page.
Response crash() {
    throw std::runtime_error("broken");
}
// fail() leaves by an exception, so no value is returned here. The header travels in the error
// until error_page copies it.
Response missing_file() {
    fail(404, {{"X-Why", "gone"}});
}
// A finished response can be thrown as well: its status and text arrive unchanged, without passing
// through error_page.
Response no_more() {
    throw Answered{Response("ready made", 299)};
}
// The flash changes the session, so this answer carries a session cookie; the cookie test gets its
// cookie from here.
Response greet() {
    trace += 'h';
    flash("hello");
    return Response("greeted");
}
// The clock moves on while the request is being handled, so the session read at its start is old
// by the time the answer is made.
Response receive_slowly() {
    testing::pass_time(11);
    return Response("received");
}
Response read_flashes() {
    return Response(std::to_string(session().take_flashes().size()));
}
Response sign_out() {
    session().clear();
    return Response("bye");
}

// When no rule matched, the endpoint is empty, and the header is set with an empty value.
void mark(Response& response) {
    response.headers.set("X-After", request().endpoint);
}

// The two browse rules share an endpoint and a handler, which a table may do. The two rules for
// /up/<secret> differ in method and endpoint, so a path alone doesn't settle which one is meant.
App small_app() {
    return {.routes = {{"/", GET, {}, "index", handler(show_number)},
                       {"/browse/", GET, {}, "browse", handler(show)},
                       {"/browse/<path:subpath>", GET, {}, "browse", handler(show)},
                       {"/dl/<token>", GET, {}, "dl", handler(show)},
                       {"/up/<secret>", GET, {}, "up_page", handler(show)},
                       {"/up/<secret>/check", POST, {}, "up_check", handler(show_secret_check)},
                       {"/up/<secret>", POST, {}, "up_receive", handler(show)},
                       {"/log/<int:rid>", GET, {}, "log", handler(show_number)},
                       {"/guarded", GET, {pass<'1'>, pass<'2'>}, "guarded", handler(greet)},
                       {"/closed", GET, {refuse, pass<'x'>}, "closed", handler(greet)},
                       {"/crash", GET, {}, "crash", handler(crash)},
                       {"/gone", GET, {}, "gone", handler(missing_file)},
                       {"/ready", GET, {}, "ready", handler(no_more)},
                       {"/flashes", GET, {}, "flashes", handler(read_flashes)},
                       {"/out", GET, {}, "out", handler(sign_out)},
                       {"/slow", POST, {}, "slow", handler(receive_slowly)},
                       {"/both", GET | PUT, {}, "both", handler(show)}},
            .before = {pass<'a'>, pass<'b'>},
            .after = mark,
            .was_ended = [](const Session& session) { return truthy(session.get("ended")); },
            .error_page =
                [](const HttpError& error) {
                    Response page("error", error.status);
                    // Without this copy the headers given to fail(), such as X-Why, would be lost
                    // with the error.
                    for (const auto& [name, value] : error.headers.fields())
                        page.headers.set(name, value);
                    return page;
                },
            .crash_page = [] { return Response("crashed", 500); },
            .session_secret = "secret"};
}

struct Router : ::testing::Test {
    void SetUp() override {
        install(small_app());
        trace.clear();
    }
    Response send(const std::string& method, const std::string& target, Headers headers = {}) {
        Request request({.method = method, .target = target, .headers = std::move(headers)});
        return answer(request);
    }
};

// A body of another kind, such as a Stream, makes std::get throw, and the test fails.
std::string body(const Response& response) {
    return std::get<std::string>(response.body);
}

// A plain capture takes one segment and no slash, not even an escaped one: /dl/a%2Fb is a 404. A
// path capture takes slashes in both forms, and bytes that aren't UTF-8 as well. 4294967296 is 2
// to the 32nd, too big for an int; it must end in a 404 and not wrap round to 0. A known path with
// a wrong method gives 405, even if nobody knows the method.
TEST_F(Router, FindsTheRuleOfAPath) {
    const struct {
        const char *method, *target;
        int status;
        const char* text;
    } cases[] = {
        {"GET", "/", 200, "number 0"},
        {"GET", "/?x=/browse/", 200, "number 0"},
        {"HEAD", "/browse/", 200, "browse()"},
        {"GET", "/browse/a/b%20c", 200, "browse(a/b c)"},
        {"GET", "/browse/%FF%2F", 200, "browse(\xff/)"},
        {"GET", "/browse", 404, "error"},
        {"GET", "/dl/abc", 200, "dl(abc)"},
        {"GET", "/dl/", 404, "error"},
        {"GET", "/dl/a/b", 404, "error"},
        {"GET", "/dl/a%2Fb", 404, "error"},
        {"GET", "/up/s", 200, "up_page(s)"},
        {"POST", "/up/s", 200, "up_receive(s)"},
        {"POST", "/up/s/check", 200, "check s"},
        {"GET", "/up/s/check", 405, "error"},
        {"GET", "/log/12", 200, "number 12"},
        {"GET", "/log/-1", 404, "error"},
        {"GET", "/log/x", 404, "error"},
        {"GET", "/log/4294967296", 404, "error"},
        {"GET", "/log/1234567890123456789012345678901234567890", 404, "error"},
        {"POST", "/", 405, "error"},
        {"BREW", "/", 405, "error"},
        {"GET", "/ready", 299, "ready made"},
        {"GET", "/crash", 500, "crashed"},
    };
    for (const auto& c : cases) {
        const Response response = send(c.method, c.target);
        EXPECT_EQ(response.status, c.status) << c.method << " " << c.target;
        EXPECT_EQ(body(response), c.text) << c.method << " " << c.target;
    }
}

TEST_F(Router, NamesTheMethodsOfAPath) {
    // Two rules share this path, and the header joins their methods. HEAD comes along with GET
    // though no rule names it.
    EXPECT_EQ(send("DELETE", "/up/s").headers.get("Allow"), "OPTIONS, GET, HEAD, POST");
    const Response options = send("OPTIONS", "/both");
    EXPECT_EQ(options.status, 200);
    EXPECT_EQ(options.headers.get("Allow"), "OPTIONS, GET, HEAD, PUT");
    EXPECT_EQ(options.headers.get("X-After"), "both");
}

TEST_F(Router, RunsHooksThenGatesThenTheHandler) {
    // The hooks give a and b, the gates of the route 1 and 2, and the handler h.
    send("GET", "/guarded");
    EXPECT_EQ(trace, "ab12h");
    trace.clear();
    EXPECT_EQ(send("OPTIONS", "/guarded").status, 200);
    // The router answers OPTIONS itself, so neither the gates nor the handler run.
    EXPECT_EQ(trace, "ab");
    trace.clear();
    for (const char* method : {"GET", "HEAD"}) {
        EXPECT_EQ(send(method, "/closed").status, 403);
        EXPECT_EQ(trace, "ab");
        trace.clear();
    }
    const Response missing = send("GET", "/nowhere");  // hooks see missing pages too
    EXPECT_EQ(trace, "ab");
    EXPECT_TRUE(missing.headers.has("X-After"));
    EXPECT_EQ(missing.headers.get("X-After"), "");
    EXPECT_EQ(send("GET", "/gone").headers.get("X-Why"), "gone");

    App strict = small_app();
    // The first hook answers before a missing page can become a 404, and the second hook is
    // skipped: the status is 403 and the trace stays empty.
    strict.before = {refuse, pass<'x'>};
    install(strict);
    trace.clear();
    EXPECT_EQ(send("GET", "/nowhere").status, 403);
    EXPECT_EQ(trace, "");
}

TEST_F(Router, KeepsTheSessionInACookie) {
    // A session that nobody changed sends no cookie.
    EXPECT_FALSE(send("GET", "/").headers.has("Set-Cookie"));
    const std::string set = send("GET", "/guarded").headers.get("Set-Cookie");
    for (const char* attribute : {"session=", "Path=/", "HttpOnly", "Secure", "SameSite=Lax"})
        EXPECT_NE(set.find(attribute), set.npos) << attribute;
    // Without Max-Age the browser drops the cookie when its own session ends.
    EXPECT_EQ(set.find("Max-Age"), set.npos);

    // A browser sends back only the name and value, so everything from the first semicolon on is
    // cut off.
    const Headers cookie = {{"Cookie", set.substr(0, set.find(';'))}};
    EXPECT_FALSE(send("GET", "/", cookie).headers.has("Set-Cookie"));
    EXPECT_EQ(body(send("GET", "/flashes", cookie)), "1");
    // Clearing the session has to reach the browser too: an empty value with Max-Age=0 makes it
    // delete the cookie.
    const std::string ended = send("GET", "/out", cookie).headers.get("Set-Cookie");
    EXPECT_TRUE(ended.starts_with("session=;")) << ended;
    EXPECT_NE(ended.find("Max-Age=0"), ended.npos) << ended;

    // During a long upload somebody may have signed out: a mark of activity must not undo that.
    App active = small_app();
    // This hook changes the session on each request. A quick answer then renews the cookie, but at
    // /slow the clock moves by 11 meanwhile and the change is dropped.
    active.before = {[]() -> std::optional<Response> {
        session().set("seen", 1);
        return {};
    }};
    install(active);
    EXPECT_TRUE(send("GET", "/", cookie).headers.has("Set-Cookie"));
    EXPECT_FALSE(send("POST", "/slow", cookie).headers.has("Set-Cookie"));
    // Takes back what receive_slowly() added, so that the next check doesn't pass merely because
    // time went by.
    testing::pass_time(-11);
    // With this value was_ended says yes, and the changed session isn't sent although the request
    // was quick.
    active.before = {[]() -> std::optional<Response> {
        session().set("ended", true);
        return {};
    }};
    install(active);
    EXPECT_FALSE(send("GET", "/", cookie).headers.has("Set-Cookie"));

    // With one character too many the cookie counts as no session at all, so the flash that gave 1
    // above is gone.
    Headers forged = {{"Cookie", set.substr(0, set.find(';')) + "x"}};
    EXPECT_EQ(body(send("GET", "/flashes", forged)), "0");
}

// Values named in the rule fill the path, and the others become the query in the order given. A
// path capture keeps its slashes and a plain one escapes them. In the query "&" is escaped, since
// it would start another value, while "/" stays.
TEST_F(Router, BuildsPaths) {
    const struct {
        const char* endpoint;
        Values values;
        const char* path;
    } cases[] = {
        {"browse", {}, "/browse/"},
        {"browse", {{"subpath", ""}}, "/browse/"},
        {"browse", {{"subpath", "a b/ș?"}, {"q", "1&2"}}, "/browse/a%20b/%C8%99%3F?q=1%262"},
        {"dl", {{"token", "a/b"}}, "/dl/a%2Fb"},
        {"index", {{"next", "/x"}, {"b", "2"}}, "/?next=/x&b=2"},
        {"up_check", {{"secret", "s"}}, "/up/s/check"},
    };
    for (const auto& c : cases) EXPECT_EQ(url_for(c.endpoint, c.values), c.path);
    EXPECT_THROW(url_for("nothing"), ValueError);
    // The endpoint exists, but its token is missing, and no path can be built without it.
    EXPECT_THROW(url_for("dl"), ValueError);
}

// In order: text before a capture in its segment, a capture that isn't closed, an unknown kind, a
// path capture that isn't last, a rule without its leading slash, an empty endpoint, and one
// endpoint with two handlers. The last would be fine with the same handler, as browse shows.
TEST_F(Router, RefusesABrokenTable) {
    const std::vector<Route> bad[] = {
        {{"/a<b>", GET, {}, "x", handler(greet)}},
        {{"/<b", GET, {}, "x", handler(greet)}},
        {{"/<float:b>", GET, {}, "x", handler(greet)}},
        {{"/<path:b>/c", GET, {}, "x", handler(greet)}},
        {{"a", GET, {}, "x", handler(greet)}},
        {{"/a", GET, {}, "", handler(greet)}},
        {{"/a", GET, {}, "x", handler(greet)}, {"/b", GET, {}, "x", handler(crash)}},
    };
    for (const auto& routes : bad) {
        App app = small_app();
        app.routes = routes;
        EXPECT_THROW(install(app), ValueError) << routes[0].rule;
    }
}

// The log gets the rule in place of the path, which keeps captured secrets and the query out of
// it. The method doesn't matter: /dl has no DELETE and is still found. An unknown path gives an
// empty string and not the path itself.
TEST_F(Router, NamesRulesForTheLog) {
    const auto rule = [](const char* target) {
        return rule_of(Request({.method = "DELETE", .target = target}));
    };
    EXPECT_EQ(rule("/dl/secret?key=1"), "/dl/<token>");
    EXPECT_EQ(rule("/secret"), "");
}

}  // namespace
}  // namespace zarn
