// How administrators find, put off and start an update, on the real panel. Its package is always a
// wrong one: a right one would take the place of this build.
#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/clock.h"
#include "update/feed.h"

namespace zarn::testing {
namespace {

TEST(UpdatePages, AreForAdministratorsAlone) {
    Feed feed;
    feed.announce("2.55");
    // The Feed sets the address in this process only. The panel learns it from the environment
    // when it is started, so the variable is removed again straight after that.
    setenv("ZARN_UPDATE_URL", feed.url("/version.json").c_str(), 1);
    Panel panel({{"web_users", {{"tim", Panel::user("tim", "tenant")}}}});
    unsetenv("ZARN_UPDATE_URL");
    Client admin = panel.signed_in("admin"), tenant = panel.signed_in("tim");
    const auto look = [&] { return admin.post("/settings", {{"form", "check_update"}}); };

    EXPECT_EQ(admin.said(look()), "You are on the latest version (v2.55).");
    EXPECT_EQ(admin.post("/update/apply").status, 400);
    EXPECT_TRUE(admin.get("/update").has("This server is up to date."));
    // An empty page carries no signature. The panel reports that like a server that can't be
    // reached.
    feed.serve("/version.json", "");
    EXPECT_TRUE(admin.said(look()).starts_with("Couldn't reach the update server."));

    feed.announce("2.56", "package");
    // The manifest keeps the hash of "package" while other bytes are served, so the installation
    // has to fail at the comparison and can't touch this build.
    feed.serve("/package", "another");
    // Gives the page a client ends up on after one step: the target of a redirect, or the page
    // itself when it is shown.
    const auto led_to = [&](Client& client, const char* page) {
        const Reply reply = client.get(page);
        return reply.status == 302 ? reply.location() : page;
    };
    EXPECT_EQ(led_to(admin, look().location().c_str()), "/update");
    EXPECT_TRUE(admin.get("/update").has("<b>v2.56</b>"));
    // Putting an update off opens the other pages again, but only until somebody asks for a check.
    EXPECT_EQ(admin.post("/update/skip").location(), "/");
    EXPECT_EQ(led_to(admin, "/browse/"), "/browse/");
    look();
    EXPECT_EQ(led_to(admin, "/browse/"), "/update") << "asked for again, it is offered again";

    EXPECT_EQ(led_to(tenant, "/update"), "/");
    EXPECT_EQ(tenant.get("/update/status").status, 403);
    for (const char* page : {"/update/apply", "/update/skip"})
        EXPECT_EQ(tenant.post(page).status, 403);
    json status = admin.get("/update/status").as_json();
    // The version is the one that runs, not the one on offer. No installation has been tried yet,
    // so the step is empty.
    EXPECT_EQ(status, json({{"state", "idle"},
                            {"step", ""},
                            {"error", ""},
                            {"pct", 0},
                            {"target", ""},
                            {"available", true},
                            {"version", "2.55"}}));

    // Starts an installation and polls its progress for up to 30 seconds. The step must be filled
    // as well, or the "idle" from before the start could pass for the end.
    const auto installed_until = [&](const char* state) {
        EXPECT_EQ(admin.post("/update/apply").status, 200);
        for (double end = steady_now() + 30; steady_now() < end; usleep(10'000)) {
            status = admin.get("/update/status").as_json();
            if (text_of(member(status, "state")) == state && truthy(member(status, "step"))) return;
        }
        ADD_FAILURE() << status;
    };
    installed_until("error");
    EXPECT_TRUE(text_of(member(status, "error")).starts_with("sha256 mismatch")) << status;
    EXPECT_EQ(text_of(member(status, "target")), "2.56");

    // This serves "package" again, so the hash is right this time. The installation fails further
    // on, because those seven bytes are no archive.
    feed.announce("2.57", "package", {{"mandatory", true}});
    look();
    EXPECT_EQ(led_to(admin, "/browse/"), "/update");
    EXPECT_FALSE(admin.get("/update").has("Skip for now"));
    // A mandatory update can't be put off before it has been tried. Once it has failed here, the
    // same request lets the administrator through.
    admin.post("/update/skip");
    EXPECT_EQ(led_to(admin, "/browse/"), "/update");
    installed_until("error");  // what fails here must not keep him out for ever
    EXPECT_TRUE(admin.get("/update").has("was tried here"));
    admin.post("/update/skip");
    EXPECT_EQ(led_to(admin, "/browse/"), "/browse/");
    // The exception holds for the version that failed, so a newer mandatory one stands in the way
    // again.
    feed.announce("2.58", "package", {{"mandatory", true}});
    look();
    EXPECT_EQ(led_to(admin, "/browse/"), "/update");

    feed.announce("2.55");  // the release was withdrawn
    // Nobody asks for a check here: the attempt reads the feed itself, finds nothing newer and so
    // ends the offer.
    installed_until("idle");
    EXPECT_EQ(member(status, "available"), json(false));
    EXPECT_EQ(led_to(admin, "/browse/"), "/browse/");
}

// The page that follows an update asks on when the new version wants something of its reader first.
TEST(UpdatePages, TellTheStateBehindEveryGate) {
    json_object owing = Panel::user("admin", "admin");
    // Terms that aren't the current ones hold the administrator back: pages lead to /terms, yet
    // the status must still be told.
    owing["terms_version"] = "old";
    Panel panel({{"web_users", {{"admin", owing}}}});
    Client admin = panel.client();
    admin.post("/login", {{"username", "admin"}, {"password", Panel::password_of("admin")}});
    EXPECT_EQ(admin.get("/browse/").location(), "/terms");
    EXPECT_EQ(text_of(member(admin.get("/update/status").as_json(), "version")), "2.55");
}

}  // namespace
}  // namespace zarn::testing
