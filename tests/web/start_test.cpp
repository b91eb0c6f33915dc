// The real program, from its first start on.
#include <gtest/gtest.h>

#include "support/panel.h"

namespace zarn::testing {
namespace {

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
    for (const char* path :
         {"/reset/SECRET", "/dl/SECRET?key=SECRET", "/SECRET", "/lang/ro?_csrf=SECRET"})
        for (const char* method : {"GET", "POST", "PUT"}) guest.send(method, path);
    EXPECT_NE(panel.log().find("CSRF reject"), std::string::npos);
    EXPECT_EQ(panel.log().find("SECRET"), std::string::npos) << panel.log();
}

TEST(Start, RefusesAKeyThatAnybodyKnows) {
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

}  // namespace
}  // namespace zarn::testing
