// The real program, from its first start on.
#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/process.h"
#include "support/panel.h"

namespace zarn::testing {
namespace {

// The same client asks again after kill() and start(), so a restart on what the first run left
// must serve it too.
TEST(Start, AnswersAndStaysUp) {
    Panel panel;
    Client guest = panel.client();
    EXPECT_EQ(guest.get("/healthz").as_json(), json({{"ok", true}, {"version", "2.55"}}));
    EXPECT_EQ(guest.get("/static/logo_icon.png").status, 200);
    EXPECT_EQ(guest.get("/").location(), "/login?next=/");
    panel.kill();
    panel.start();
    EXPECT_EQ(guest.get("/healthz").status, 200);
}

TEST(Start, KeepsSecretsOutOfTheLog) {
    Panel panel;
    Client guest = panel.client();
    // Four paths by three methods make twelve requests, with the marker as a path segment, as a
    // query value and as the whole path.
    for (const char* path :
         {"/reset/SECRET", "/dl/SECRET?key=SECRET", "/SECRET", "/lang/ro?_csrf=SECRET"})
        for (const char* method : {"GET", "POST", "PUT"}) guest.send(method, path);
    // Shows that these requests did reach the log; without it, the next check would also pass on a
    // log that recorded nothing.
    EXPECT_NE(panel.log().find("CSRF reject"), std::string::npos);
    EXPECT_EQ(panel.log().find("SECRET"), std::string::npos) << panel.log();
}

TEST(Start, RefusesAKeyThatAnybodyKnows) {
    // The Panel constructor has to throw, and the error must name the setting, so a start that
    // fails for some other reason does not count.
    for (const json& key : {json(""), json(nullptr), json(5)}) {
        try {
            Panel panel({{"secret_key", key}});
            ADD_FAILURE() << "started with " << key;
        } catch (const std::exception& error) {
            EXPECT_NE(std::string(error.what()).find("secret_key"), std::string::npos)
                << error.what();
        }
    }
}

// Whatever it made there would pass for settings: a new installation would then make no administrator.
TEST(Start, MakesNoSettingsWhereTheyAreLost) {
    Panel panel;
    panel.kill();
    for (const char* left : {"", "app.db"}) {  // what a running panel makes when its files go
        // -mindepth 1 spares the data directory itself, which find would otherwise delete along
        // with its contents.
        run({"find", panel.data, "-mindepth", "1", "-delete"});
        if (*left) replace_file(join_path(panel.data, left), "");
        try {
            panel.start();
            ADD_FAILURE() << "it started";
        } catch (const std::exception& error) {
            EXPECT_NE(std::string(error.what()).find("there are no settings in " + panel.data),
                      std::string::npos)
                << error.what();
        }
        // find rounds sizes up to whole blocks, so +0 matches a file of even one byte, while the
        // empty app.db of the second round is allowed.
        EXPECT_EQ(run({"find", panel.data, "-type", "f", "-size", "+0"}).out, "");
    }
}

}  // namespace
}  // namespace zarn::testing
