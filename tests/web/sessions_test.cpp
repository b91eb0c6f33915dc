// When a sign-in ends, and that it does.
#include "web/sessions.h"

#include <gtest/gtest.h>

#include <list>
#include <thread>

#include "core/settings.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/servers.h"
#include "support/trouble.h"

namespace zarn::web {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

// Whoever had a stolen session could begin a form before the owner's new password, and end it after.
TEST(Sessions, AFormIsJudgedWhenAllOfItIsHere) {
    const Panel panel;
    std::string password = Panel::password_of("admin");
    const auto late = [&](const std::string& type, const std::string& form) {
        Client owner = panel.client();
        owner.post("/login", {{"username", "admin"}, {"password", password}});
        owner.post("/terms");
        const std::string stolen = owner.cookie("session"), token = owner.csrf();
        testing::Connection line = testing::connect_to(panel.port);
        line.write(
            format("POST /settings HTTP/1.1\r\nHost: box\r\nContent-Type: %s\r\n"
                   "Cookie: session=%s\r\nX-CSRF-Token: %s\r\nContent-Length: %d\r\n\r\n%s",
                   type, stolen, token, form.size(), form.substr(0, form.size() / 2)));
        const std::string next = password + "!";
        EXPECT_EQ(
            owner.said(owner.post(
                "/settings",
                {{"form", "password"}, {"current", password}, {"new1", next}, {"new2", next}})),
            "Password updated.");
        password = next;
        line.write(form.substr(form.size() / 2));
        return line.line();
    };
    EXPECT_EQ(late("application/x-www-form-urlencoded", "form=email&email=thief@evil.example"),
              "HTTP/1.1 401 Unauthorized");
    EXPECT_EQ(late("multipart/form-data; boundary=x",
                   "--x\r\nContent-Disposition: form-data; name=\"form\"\r\n\r\nemail\r\n"
                   "--x\r\nContent-Disposition: form-data; name=\"email\"\r\n\r\n"
                   "thief@evil.example\r\n--x--\r\n"),
              "HTTP/1.1 401 Unauthorized");
    EXPECT_EQ(text_of(panel.settings()["web_users"].at("admin").at("email")), "admin@example.com");
}

// Nobody fills the panel's memory with forms that never end. A whole script is welcome.
TEST(Sessions, HoldAFewLargeFormsEach) {
    const Panel panel({{"scheduler_enabled", true}});
    Client admin = panel.signed_in("admin");
    struct Form {
        testing::Connection line;
        Form(const Panel& panel, const std::string& head) : line(testing::connect_to(panel.port)) {
            line.write(head);
        }
    };
    std::list<Form> endless;
    const auto begin_another = [&] {
        endless.emplace_back(panel,
                             format("POST /settings HTTP/1.1\r\nHost: box\r\nCookie: session=%s\r\n"
                                    "X-CSRF-Token: %s\r\nContent-Length: 100000\r\n\r\n",
                                    admin.cookie("session"), admin.csrf()));
    };
    for (int i = 0; i < 8; i++) begin_another();
    const Values script = {{"code", std::string(524288, '\n')}};
    // One of them may have found its place taken by the script.
    int status = 0;
    for (int i = 0; i < 9 && status != 429; i++) {
        if (i) begin_another();
        status = admin.post("/scheduler/save", script).status;
    }
    EXPECT_EQ(status, 429);
    EXPECT_EQ(admin.post("/settings", {{"form", "none"}}).status, 302);
    endless.front().line.write(std::string(100000, 'x'));
    EXPECT_EQ(endless.front().line.line(), "HTTP/1.1 302 Found");
    EXPECT_EQ(admin.post("/scheduler/save", script).status, 302);
    EXPECT_EQ(admin.post("/settings", {{"a", std::string(3 << 20, 'x')}}).status, 413);
}

TEST(Sessions, AnAnswerOnItsWayBringsNoneBack) {
    const Panel panel;
    Client browser = panel.signed_in("admin");
    browser.post("/settings", {{"form", "email"}, {"email", "new@example.com"}});
    Client slow = browser;  // in the same browser, with the message that the next page shows
    panel.answer("systemctl", "sleep 1");
    Reply page;
    std::thread request([&] { page = slow.get("/settings"); });
    while (join(panel.commands(), " ").find("openntpd") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const std::string cookie = browser.cookie("session");
    EXPECT_EQ(browser.get("/logout?_csrf=" + browser.csrf()).location(), "/login");
    request.join();
    EXPECT_TRUE(page.has("Contact email updated."));
    EXPECT_EQ(page.headers.get("Set-Cookie"), "");
    // One that had left already may still arrive.
    browser.set_cookie("session", cookie);
    EXPECT_EQ(browser.get("/settings").location(), "/login?next=/settings");
    EXPECT_EQ(panel.signed_in("admin").get("/settings").status, 200);
}

// Whoever copied the cookie before has nothing, also after a power cut, and nobody else is put out.
TEST(Sessions, EndForGood) {
    Panel panel({{"web_users", {{"ann", Panel::user("ann", "tenant")}}}});
    Client browser = panel.signed_in("admin"), other = panel.signed_in("admin");
    Client left = browser, replaced = other;
    browser.get("/logout?_csrf=" + browser.csrf());
    other.post("/login", {{"username", "ann"}, {"password", Panel::password_of("ann")}});
    panel.kill();
    panel.start();
    EXPECT_EQ(left.get("/settings").location(), "/login?next=/settings");
    EXPECT_EQ(replaced.get("/settings").location(), "/login?next=/settings");
    EXPECT_EQ(other.get("/terms").status, 200);
}

// In one tab a large file has been on its way for hours, and more wait behind it.
TEST(Sessions, GoOnWhenTheirUserSignsInAgain) {
    const Panel panel;
    Client browser = panel.signed_in("admin"), on_its_way = browser;
    const Headers of_the_tab = {{"X-CSRF-Token", browser.csrf()}};
    const Values names{{"username", "admin"}, {"password", Panel::password_of("admin")}};
    EXPECT_EQ(browser.post("/login", names).status, 302);
    for (Client* client : {&on_its_way, &browser})
        EXPECT_EQ(client->send("POST", "/settings", "", of_the_tab).status, 302);
    browser.get("/logout?_csrf=" + browser.csrf());
    EXPECT_EQ(on_its_way.get("/settings").location(), "/login?next=/settings");
}

TEST(Sessions, EndWhereThatCantBeSaved) {
    Panel panel;
    Client browser = panel.signed_in("admin"), left = browser;
    testing::make_read_only(panel.data);
    EXPECT_EQ(browser.get("/logout?_csrf=" + browser.csrf()).location(), "/login");
    EXPECT_EQ(left.get("/settings").location(), "/login?next=/settings");
    panel.kill();
    run({"umount", "-l", panel.data});
}

// By both clocks: the one on the wall is put right while people are signed in.
TEST(Sessions, EndAfterIdlingWhateverTheClockSays) {
    CONFIG.update([](json_object& all) { all = {{"session_timeout_min", 30}}; });
    const auto idle_after = [](int ahead, int passing) {
        Request request({});
        const RequestScope scope(request);
        testing::set_clock_ahead(ahead);
        session().set("user", "ann");
        mark_active();
        testing::set_clock_ahead(0);
        testing::pass_time(passing);
        const bool idle = is_idle();
        testing::pass_time(-passing);
        return idle;
    };
    for (const int ahead : {0, 86400, -86400}) {
        EXPECT_FALSE(idle_after(ahead, 1790)) << ahead;
        EXPECT_TRUE(idle_after(ahead, 1810)) << ahead;
    }
    // The machine was started anew: its steady clock says how long he is away at least.
    const auto idle_since_another_start = [](double seen) {
        Request request({});
        const RequestScope scope(request);
        session().set("seen", int64_t(seen));
        session().set("boot", "another");
        session().set("up", 0);
        return is_idle();
    };
    testing::pass_time(3600);
    EXPECT_TRUE(idle_since_another_start(now() + 86400));
    testing::pass_time(-3600);
}

}  // namespace
}  // namespace zarn::web
