#include "accounts/mail.h"

#include <gtest/gtest.h>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/text.h"
#include "support/mail_server.h"

using namespace zarn;
using namespace zarn::accounts;
using zarn::testing::MailServer;

namespace {

const std::string FOOTER = "\n\n— ZarnStorage · Secure storage for your backups";

size_t count(const std::string& text, const std::string& part) {
    return split(text, part).size() - 1;
}

TEST(Mail, BrandedBodiesHoldTheirValues) {
    auto bare = branded_email("Heading", {});
    EXPECT_EQ(bare.text, "Heading\n\n" + FOOTER);
    EXPECT_EQ(count(bare.html, "<p "), 0u);
    EXPECT_EQ(count(bare.html, "<a "), 0u);

    auto full = branded_email("A & B", {"Password: <x>&amp;\"'", "Second"},
                              MailButton{"Sign in", "https://host/reset/a?b=1&c=2"});
    EXPECT_EQ(full.text,
              "A & B\n\nPassword: <x>&amp;\"'\n\nSecond\n\nSign in: https://host/reset/a?b=1&c=2" +
                  FOOTER);
    EXPECT_EQ(count(full.html, "<p "), 2u);
    for (auto part : {">A &amp; B</h1>", "Password: &lt;x&gt;&amp;amp;",
                      "href=\"https://host/reset/a?b=1&amp;c=2\"", "cid:zarnlogo",
                      "ZarnStorage &middot; Secure"})
        EXPECT_EQ(count(full.html, part), 1u) << part;
    EXPECT_EQ(count(full.html, "<x>"), 0u);
}

TEST(Mail, GoesOutAsTheSettingsSay) {
    CONFIG.remove("smtp");
    EXPECT_FALSE(mail_configured());
    EXPECT_EQ(send_mail("", "Subject", {"Text"}).detail, "Mail (SMTP) is not configured.");

    MailServer server;
    auto settings = server.settings();
    auto with = [&](std::initializer_list<std::pair<std::string, json>> changes) {
        auto changed = settings;
        for (auto& [key, value] : changes) changed[key] = value;
        CONFIG.set("smtp", changed);
    };
    with({});
    EXPECT_TRUE(mail_configured());
    EXPECT_EQ(send_mail("", "Subject", {"Text"}).detail, "No destination email address.");

    // Without the logo's file the mail goes out all the same.
    const auto folder = INSTALL_DIR;
    INSTALL_DIR = "/nowhere";
    EXPECT_TRUE(send_mail("alice@example.org", "Hello", branded_email("Heading", {"Text"})).ok);
    INSTALL_DIR = parent_path(folder);  // the tests lie one folder below the panel
    auto sent = send_mail("alice@example.org", "Hello", branded_email("Heading", {"Text"}));
    EXPECT_TRUE(sent.ok) << sent.detail;
    EXPECT_EQ(sent.detail, "sent");
    with({{"from", ""},
          {"user", "bot@example.org"},
          {"pass", "secret"},
          {"security", ""},
          {"port", json(format("%d", server.port()))}});
    EXPECT_TRUE(send_mail("alice@example.org", "Hello", {"Text", "<p>no logo</p>"}).ok);
    with({{"from", ""}});
    EXPECT_TRUE(send_mail("alice@example.org", "Hello", {"Text cid:zarnlogo"}).ok);

    INSTALL_DIR = folder;

    auto mails = server.received();
    ASSERT_EQ(mails.size(), 4u);
    EXPECT_EQ(text_of(member(mails[0].parsed(), "structure")),
              "multipart/alternative(text/plain multipart/related(text/html))");
    mails.erase(mails.begin());
    EXPECT_EQ(text_of(member(mails[0].parsed(), "structure")),
              "multipart/alternative(text/plain multipart/related(text/html image/png))");
    EXPECT_EQ(mails[0].from, "panel@example.org");
    EXPECT_EQ(text_of(member(mails[1].parsed(), "structure")),
              "multipart/alternative(text/plain multipart/related(text/html))");
    EXPECT_EQ(mails[1].from, "bot@example.org");
    EXPECT_EQ(mails[1].login, "PLAIN bot@example.org secret");
    EXPECT_EQ(text_of(member(mails[2].parsed(), "structure")), "multipart/alternative(text/plain)");
    EXPECT_TRUE(mails[2].from.ends_with("@localhost"));

    // Failures are answers, not exceptions; without a word on security, TLS is a must.
    auto unsaid = settings;
    unsaid.erase("security");
    auto implicit = settings;
    implicit["security"] = "ssl";
    for (auto& [what, record] :
         {std::pair{"no TLS", unsaid},
          {"no TLS from the start", implicit},
          std::pair{"bad port", json_object{{"host", "x"}, {"port", "smtp"}}}}) {
        CONFIG.set("smtp", record);
        auto result = send_mail("alice@example.org", "Hello", {"Text"});
        EXPECT_FALSE(result.ok) << what;
        EXPECT_NE(result.detail, "") << what;
    }
    with({});
    EXPECT_FALSE(send_mail("alice@example.org", "Hello\nBcc: x@y.z", {"Text"}).ok);
    EXPECT_EQ(server.received().size(), 4u);
    CONFIG.remove("smtp");
}

}  // namespace
