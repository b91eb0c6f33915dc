// Links in mails lead to this box, whatever host a request names. The addresses are real ones of
// the test's own network.
#include "accounts/links.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "core/settings.h"
#include "platform/process.h"
#include "platform/router.h"
#include "routes.h"

namespace zarn::web {
namespace {

struct Links : ::testing::Test {
    void SetUp() override {
        install(panel("secret"));
        CONFIG.update([](json_object& all) { all.clear(); });
        run({"ip", "link", "del", "box"});
    }
    void TearDown() override { run({"ip", "link", "del", "box"}); }

    // A network card with these addresses.
    static void connect(const std::vector<std::string>& addresses) {
        ASSERT_TRUE(run({"ip", "link", "add", "box", "type", "bridge"}).ok());
        for (const std::string& address : addresses)
            ASSERT_TRUE(run({"ip", "addr", "add", address, "dev", "box", "noprefixroute"}).ok())
                << address;
        ASSERT_TRUE(run({"ip", "link", "set", "box", "up"}).ok());
    }
    static std::string link(std::string (*make)(const std::string&, const Values&),
                            const std::string& host) {
        Request request({.scheme = "https", .host = host});
        const RequestScope scope(request);
        return make("dl", {{"token", "a b"}});
    }
};

TEST_F(Links, InMailsNameThisBox) {
    connect({"192.0.2.7/24", "2001:db8::7/64"});
    CONFIG.set("le_domain", " Box.Example ");
    ASSERT_EQ(sethostname("nas.office.example", 18), 0);
    for (const auto& [host, base] : std::vector<std::pair<std::string, std::string>>{
             {"box.example", "https://box.example:8443"},
             {"BOX.example:9000", "https://box.example:8443"},
             {"nas.office.example", "https://nas.office.example:8443"},
             {"192.0.2.7:8443", "https://192.0.2.7:8443"},
             {"[2001:DB8::7]:8443", "https://[2001:db8::7]:8443"},
             {"2001:db8::7", "https://[2001:db8::7]:8443"},
             {"evil.example", "https://192.0.2.7:8443"},
             {"box.example@evil.example", "https://192.0.2.7:8443"},
             {"evil.example/box.example", "https://192.0.2.7:8443"},
             {"127.0.0.1", "https://192.0.2.7:8443"},
             {"", "https://192.0.2.7:8443"}})
        EXPECT_EQ(link(accounts::mail_url, host), base + "/dl/a%20b") << host;
    EXPECT_EQ(accounts::mail_url("login"),
              "https://192.0.2.7:8443/login");  // on a thread without a request

    ASSERT_EQ(sethostname("nas", 3), 0);
    EXPECT_FALSE(accounts::known_hosts().contains("nas"));
}

TEST_F(Links, TakeTheAddressThatIsSet) {
    EXPECT_EQ(link(accounts::ext_url, "evil.example:99"),
              "https://evil.example:99/dl/a%20b");  // whoever asked sees it
    CONFIG.set("public_url", "https://files.example:444/panel//");
    for (const auto make : {accounts::ext_url, accounts::mail_url})
        EXPECT_EQ(link(make, "evil.example"), "https://files.example:444/panel/dl/a%20b");
    EXPECT_TRUE(accounts::known_hosts().contains("files.example"));
}

TEST_F(Links, FallBackToTheAddressThatThereIs) {
    EXPECT_EQ(accounts::fallback_base(), "https://127.0.0.1:8443");
    connect({"2001:db8::9/64", "2001:db8::10/64"});
    EXPECT_EQ(accounts::fallback_base(), "https://[2001:db8::10]:8443");  // the first one as text
}

}  // namespace
}  // namespace zarn::web
