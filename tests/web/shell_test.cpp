// What the shell shows to whom, and what a failed request gets.
#include <gtest/gtest.h>

#include "core/settings.h"
#include "platform/router.h"
#include "routes.h"
#include "web/errors.h"
#include "web/first_steps.h"
#include "web/globals.h"
#include "web/pages.h"

namespace zarn {
namespace {

struct Shell : ::testing::Test {
    static void SetUpTestSuite() {
        install(panel("secret"));
        web::load_templates(page_functions());
    }
    void SetUp() override {
        CONFIG.update([](json_object& all) {
            const json_object record{{"terms_version", web::terms_version()},
                                     {"email", "a@b.example"}};
            all = {{"web_users", json_object{{"ann", record}, {"tim", record}}}};
        });
    }
};

// A request by "ann", an administrator, "tim", a tenant, or nobody, for the length of a block.
struct Visit {
    Request request;
    RequestScope scope{request};
    explicit Visit(const std::string& user, const std::string& endpoint = "index",
                   RequestHead head = {})
        : request(std::move(head)) {
        request.endpoint = endpoint;
        if (user.empty()) return;
        session().set("user", json(user));
        session().set("role", user == "ann" ? "admin" : "tenant");
    }
};

std::string body(const Response& response) {
    return std::get<std::string>(response.body);
}
bool has(const Response& response, std::string_view text) {
    return body(response).find(text) != std::string::npos;
}

// Where the links of one navigation lead, the current page in brackets.
std::string links(const Response& page, const std::string& id) {
    const std::string html = body(page);
    const size_t start = html.find("<nav id=\"" + id + "\"");
    if (start == html.npos) return "none";
    std::string found;
    const std::string nav = html.substr(start, html.find("</nav>", start) - start);
    for (const std::string& link : split(nav, "class=\"entry\" href=\"")) {
        if (link.starts_with("<nav")) continue;
        const std::string path = link.substr(0, link.find('"'));
        const bool current = link.substr(0, link.find('>')).find("aria-current") != link.npos;
        found += (found.empty() ? "" : " ") + (current ? "[" + path + "]" : path);
    }
    return found;
}

TEST_F(Shell, OffersWhatTheUserMayUse) {
    const struct {
        const char *user, *endpoint;
        bool switches;  // upload links, scheduler, streaming
        const char *sidebar, *bottom;
    } cases[] = {
        {"", "login", true, "none", "none"},
        {"tim", "index", false, "[/] /browse/ /vault /passwords /settings /help",
         "[/] /browse/ /passwords /settings /help"},
        {"tim", "vault_upload", true,
         "/ /browse/ [/vault] /passwords /uploads /scheduler /settings /help",
         "/ /browse/ /passwords /uploads /settings /help"},
        {"ann", "download", false,
         "/ [/browse/] /vault /passwords /tenants /reports /logs /disks /settings /help",
         "/ [/browse/] /passwords /tenants /reports /logs /disks /settings"},
        {"ann", "streaming_play", true,
         "/ /browse/ /vault /passwords /uploads /scheduler /tenants /reports [/streaming] /logs "
         "/disks /settings /help",
         "/ /browse/ /passwords /uploads /tenants /reports [/streaming] /logs /disks /settings"},
    };
    for (const auto& c : cases) {
        for (const Setting name : std::initializer_list<Setting>{
                 "upload_links_enabled", "scheduler_enabled", "streaming_enabled"})
            CONFIG.set(name, c.switches);
        const Visit visit(c.user, c.endpoint);
        const Response page = web::page("CHANGE_PW");
        EXPECT_EQ(links(page, "sb"), c.sidebar) << c.endpoint;
        EXPECT_EQ(links(page, "bnav"), c.bottom) << c.endpoint;
    }
}

TEST_F(Shell, ShowsMessagesAsTextAndOnce) {
    const Visit visit("");
    flash("<script>alert('&')</script>", "warn");
    EXPECT_TRUE(has(web::page("CHANGE_PW"), "&lt;script&gt;alert(&#39;&amp;&#39;)&lt;/script&gt;"));
    EXPECT_FALSE(has(web::page("CHANGE_PW"), "alert("));
}

TEST_F(Shell, AsksForAMissingEmail) {
    const std::string banner = "Please add an email";
    const Visit visit("tim");
    EXPECT_FALSE(has(web::page("CHANGE_PW"), banner));
    CONFIG.set("web_users", {{"tim", {{"email", ""}}}});
    EXPECT_TRUE(has(web::page("CHANGE_PW"), banner));
    EXPECT_TRUE(has(web::render_error(404), banner));
}

TEST_F(Shell, AMandatoryUpdateTakesThePlaceOfAdministratorsPages) {
    CONFIG.update([](json_object& all) {
        all["update_url"] = "u";
        all["update_sha256"] = "s";
        all["update_latest"] = "2.100";
        all["update_mandatory"] = true;
    });
    const std::string update = "Update this server to stay protected";
    const auto shows_update = [&](const char* user, const char* endpoint) {
        const Visit visit(user, endpoint);
        return has(web::page("CHANGE_PW"), update);
    };
    EXPECT_TRUE(shows_update("ann", "settings"));
    EXPECT_FALSE(shows_update("ann", "fw_confirm_route"));
    EXPECT_FALSE(shows_update("tim", "settings"));
    EXPECT_FALSE(shows_update("", "login"));
    {
        const Visit visit("ann");
        EXPECT_FALSE(has(web::render_error(409), update));
    }
    // The terms come first.
    CONFIG.set("web_users", {{"ann", {{"terms_version", "older"}}}});
    EXPECT_FALSE(shows_update("ann", "settings"));
}

TEST_F(Shell, ErrorsComeAsJsonToWhoPrefersIt) {
    const struct {
        const char *target, *header, *value;
        bool json;
    } cases[] = {
        {"/x", "Accept", "", false},
        {"/api/x", "Accept", "text/html", true},
        {"/cast/x", "Accept", "text/html", true},
        {"/apis", "Accept", "*/*", false},
        {"/x", "X-Requested-With", "XMLHttpRequest", true},
        {"/x", "X-Requested-With", "xmlhttprequest", false},
        {"/x", "Accept", "text/html,application/xhtml+xml,*/*;q=0.8", false},
        {"/x", "Accept", "application/json", true},
        {"/x", "Accept", "Application/JSON; charset=utf-8, text/html; q=0.9", true},
        {"/x", "Accept", "application/json, text/html", false},
        {"/x", "Accept", "application/json, text/*;q=0.5", true},
        {"/x", "Accept", "application/json;q=0.4, text/*;q=0.5", false},
        {"/x", "Accept", "application/*, text/html;q=0.5", true},
        {"/x", "Accept", "text/html;q=0.1, */*;q=0.2", true},
        {"/x", "Accept", "*/*;q=0.9, application/json;q=0", false},
        {"/x", "Accept", "application/json;q=much", false},
        {"/x", "Accept", ",;q=1,,", false},
    };
    for (const auto& c : cases) {
        const Visit visit("", "", {.target = c.target, .headers = {{c.header, c.value}}});
        EXPECT_EQ(web::wants_json(), c.json) << c.target << " " << c.header << ": " << c.value;
    }
}

TEST_F(Shell, ErrorsSpeakTheReadersLanguageAndKeepTheirHeaders) {
    const HttpError error(
        405,
        {{"Allow", "GET"}, {"Content-Type", "x"}, {"content-length", "7"}, {"Retry-After", "5"}});
    {
        const Visit visit("", "", {.headers = {{"Cookie", "lang=ro"}}});
        const Response page = web::error_page(error);
        EXPECT_EQ(page.status, 405);
        EXPECT_TRUE(has(page, "Nu merge așa aici"));
        EXPECT_EQ(page.headers.get("Allow"), "GET");
        EXPECT_EQ(page.headers.get("Retry-After"), "5");
        EXPECT_EQ(page.headers.get("Content-Type"), "text/html; charset=utf-8");
        EXPECT_FALSE(page.headers.has("Content-Length"));
    }
    const Visit visit("", "", {.target = "/api/x"});
    EXPECT_EQ(parse_json(body(web::render_error(409))),
              json({{"ok", false}, {"error", "That didn't work"}, {"code", 409}}));
}

TEST_F(Shell, TheTermsHaveOneVersionForBothLanguages) {
    EXPECT_EQ(web::terms_version().size(), 12u);
    EXPECT_EQ(web::terms_version().find_first_not_of("0123456789abcdef"), std::string::npos);
    EXPECT_NE(web::terms_text("ro"), web::terms_text("en"));
    EXPECT_EQ(web::terms_text("de"), web::terms_text("en"));
}

}  // namespace
}  // namespace zarn
