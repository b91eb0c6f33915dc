/*
 * Sends mail through send_smtp to small mail servers of its own and checks both sides: what the
 * sender reports and what the server took. failure() turns the outcome into a string, empty on
 * success, so one comparison covers success, refusal and timeout. The options of MailServer decide
 * which login it refuses, where it falls silent and whether it uses TLS. Each test makes its own
 * servers, so nothing received in one test shows up in another.
 */
#include "platform/smtp.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/text.h"
#include "support/mail_server.h"

using namespace zarn;
using namespace zarn::testing;

namespace {

// A message that gets through as it stands. Tests copy it and spoil one field, so a refusal can
// only be due to that field.
const MailMessage SHORT = {
    .from = "panel@example.org", .to = "alice@example.org", .subject = "Hello", .text = "Text"};

// The timeout is kept short because the tests of silence wait it out several times.
SmtpServer to(const MailServer& server, SmtpServer::Security security = SmtpServer::plain) {
    return {.host = "127.0.0.1", .port = server.port(), .security = security, .timeout = 1};
}

// Silence is kept apart from refusals, whose text is handed on. Any other exception passes through
// and fails the test.
std::string failure(const SmtpServer& server, const MailMessage& message = SHORT) {
    try {
        send_smtp(server, message);
        return "";
    } catch (const TimeoutError&) {
        return "timeout";
    } catch (const ValueError& error) {
        return error.what();
    }
}

TEST(Smtp, DeliversWhatWasWritten) {
    MailServer server;
    std::string long_line(2000, 'x');
    // Each part holds a trap. The comma in the sender's name would split the address unless
    // quoted, a line with a single dot would end the message in SMTP, "=3D" looks as if it were
    // already encoded, and the last line is longer than SMTP allows. The image contains a zero
    // byte, hence its explicit length.
    MailMessage message{
        .from = "Zarn, Inc. <panel@example.org>",
        .to = "Ștefan cel Mare <stefan@example.org>",
        .subject =
            "Contul tău a fost suspendat: spațiul de stocare a fost depășit în întregime "
            "de fișierele încărcate",
        .text = "Ünï\n.\n..dots\ntrailing blank \n=3D\r\nlast " + long_line,
        .html = "<p>a &amp; b</p><img src=\"cid:zarnlogo\">",
        .images = {{"zarnlogo", "image/png", std::string("\x89PNG\0\xff", 6)}}};
    send_smtp(to(server), message);
    send_smtp(to(server), SHORT);
    ASSERT_EQ(server.received().size(), 2u);

    // The envelope carries bare addresses; the names appear only in the headers below.
    auto mail = server.received()[0];
    EXPECT_EQ(mail.from, "panel@example.org");
    EXPECT_EQ(mail.to, "stefan@example.org");
    EXPECT_EQ(mail.header("from"), "\"Zarn, Inc.\" <panel@example.org>");
    EXPECT_EQ(mail.header("to"), message.to);
    EXPECT_EQ(mail.header("subject"), message.subject);
    // Only the zone differs from an HTTP date, so it is swapped to reuse that parser. A date that
    // can't be read becomes 0, which is far more than 60 seconds from now.
    EXPECT_NEAR(parse_http_date(replace_all(mail.header("date"), "+0000", "GMT")).value_or(0),
                now(), 60);
    const std::string id = mail.header("message-id");
    EXPECT_TRUE(id.starts_with("<") && id.ends_with("@example.org>")) << id;
    // Two messages must never share an id, even when sent one right after the other.
    EXPECT_NE(server.received()[1].header("message-id"), id);
    auto parsed = mail.parsed();
    EXPECT_EQ(member(parsed, "defects"), json(json_array()));
    EXPECT_EQ(text_of(member(parsed, "structure")),
              "multipart/alternative(text/plain multipart/related(text/html image/png))");
    auto& parts = member(parsed, "parts").as_array();
    // The text mixes both kinds of line ends and mail has only one, so they are made equal before
    // comparing.
    auto lines = [](const std::string& text) { return replace_all(text, "\r\n", "\n"); };
    EXPECT_EQ(lines(text_of(member(parts[0], "content"))), lines(message.text));
    EXPECT_EQ(text_of(member(parts[1], "content")), message.html);
    // The image comes back as hexadecimal digits, zero byte included.
    EXPECT_EQ(text_of(member(parts[2], "content")), "89504e4700ff");
    EXPECT_EQ(text_of(member(parts[2], "id")), "<zarnlogo>");
    // The line of 2000 letters has to be broken up by the encoding, and the content checked above
    // shows that it is joined again.
    for (auto& line : split(mail.text, "\r\n")) EXPECT_LE(line.size(), 100u) << line;

    auto plain = server.received()[1].parsed();
    EXPECT_EQ(text_of(member(plain, "structure")), "multipart/alternative(text/plain)");
    // Line ends around the text don't count here.
    EXPECT_EQ(trim(text_of(member(member(plain, "parts").as_array()[0], "content"))), "Text");
    EXPECT_EQ(server.received()[1].header("subject"), "Hello");
}

// A line break in an address or subject would start a header of its own, here a hidden recipient.
// "SIZE=1" would slip a parameter into the SMTP command, and the others hold no address, two of
// them, or a blank. Each is tried as recipient and as sender, and nothing may reach the server.
TEST(Smtp, RefusesForgedHeaders) {
    MailServer server;
    for (auto bad : {"a@b.c\r\nBcc: x@y.z", "a@b.c\nBcc: x@y.z", "Name\nBcc: x <a@b.c>", "",
                     "Name <>", "<a@b.c> SIZE=1", "a@b.c, x@y.z", "a b@c.d"}) {
        auto message = SHORT;
        message.to = bad;
        EXPECT_NE(failure(to(server), message), "") << bad;
        message = SHORT;
        message.from = bad;
        EXPECT_NE(failure(to(server), message), "") << bad;
    }
    auto message = SHORT;
    message.subject = "Hello\r\nBcc: x@y.z";
    EXPECT_NE(failure(to(server), message), "");
    EXPECT_TRUE(server.received().empty());
}

TEST(Smtp, LogsInAsTheServerLikes) {
    auto with_login = [](const MailServer& server) {
        auto result = to(server);
        result.user = "Ana";
        result.password = "pässword";
        return result;
    };
    MailServer usual;
    EXPECT_EQ(failure(with_login(usual)), "");
    EXPECT_EQ(usual.received().at(0).login, "PLAIN Ana pässword");

    MailServer choosy(
        {.logins = {"LOGIN", "PLAIN", "CRAM-MD5"}, .refused_logins = {"CRAM-MD5", "PLAIN"}});
    EXPECT_EQ(failure(with_login(choosy)), "");
    EXPECT_EQ(choosy.received().at(0).login, "LOGIN Ana pässword");
    // The order of the attempts is the sender's and not the one the server lists. After a refusal
    // it goes on with the next login on the same list.
    EXPECT_EQ(choosy.tried_logins(), (std::vector<std::string>{"CRAM-MD5", "PLAIN", "LOGIN"}));

    MailServer refusing({.refused_logins = {"PLAIN", "LOGIN"}});
    // When every login fails, the server's own words reach the caller.
    EXPECT_NE(failure(with_login(refusing)).find("535 5.7.8 wrong password"), std::string::npos);
    EXPECT_EQ(refusing.tried_logins().size(), 2u);
    MailServer open({.logins = {}});
    // With a user given, a server without logins is an error; the mail isn't sent without logging
    // in.
    EXPECT_EQ(failure(with_login(open)), "the server offers no login");
    EXPECT_TRUE(refusing.received().empty() && open.received().empty());
}

TEST(Smtp, ReportsRefusalsAndSilence) {
    for (std::string command : {"MAIL", "RCPT", "DATA"}) {
        MailServer server({.refuse = command});
        // The refusal has two lines. They are joined by a comma, and the second loses its repeated
        // code.
        EXPECT_NE(failure(to(server)).find("550-5.7.1 not here, 5.7.1 see https://mail.example/"),
                  std::string::npos)
            << command;
        EXPECT_TRUE(server.received().empty());
    }
    // The silences fall at the greeting, at two commands, and after the final dot, when the whole
    // message has been sent but not yet confirmed.
    for (std::string command : {"220", "EHLO", "RCPT", "."}) {
        MailServer server({.silent_at = command});
        double start = steady_now();
        EXPECT_EQ(failure(to(server)), "timeout") << command;
        EXPECT_LT(steady_now() - start, 6) << command;
    }
    // The message was taken; that nobody says goodbye changes nothing.
    MailServer rude({.silent_at = "QUIT"});
    EXPECT_EQ(failure(to(rude)), "");
    EXPECT_EQ(rude.received().size(), 1u);

    // The server is a temporary and is gone after this line, so nobody listens at its port any
    // more.
    int free_port = MailServer().port();
    EXPECT_NE(failure({.host = "127.0.0.1", .port = free_port}), "");
    EXPECT_NE(failure({.host = "a/b", .port = 25}), "");
}

TEST(Smtp, TrustsOnlyTheRightCertificate) {
    auto identity = identity_for("mail.test");
    auto work = [&] {
        for (auto [ours, theirs] : {std::pair{SmtpServer::starttls, MailServerOptions::starttls},
                                    std::pair{SmtpServer::tls, MailServerOptions::tls}}) {
            MailServerOptions options{.identity = identity};
            options.security = theirs;
            MailServer server(options);
            auto target = to(server, ours);
            target.host = "mail.test";
            EXPECT_EQ(failure(target), "");
            EXPECT_TRUE(server.received().at(0).encrypted);
            // The same server and certificate, but asked for under another name: trust in the
            // certificate alone isn't enough.
            target.host = "other.test";
            EXPECT_NE(failure(target), "");
            options.identity =
                identity_for("mail.test");  // the right name, but nobody vouches for it
            MailServer forged(options);
            target = to(forged, ours);
            target.host = "mail.test";
            EXPECT_NE(failure(target), "");
            // Of the three attempts only the first may have delivered anything.
            EXPECT_EQ(server.received().size() + forged.received().size(), 1u);
        }
        // Never without TLS where TLS was asked for.
        MailServer plain;
        EXPECT_NE(failure(to(plain, SmtpServer::starttls)), "");
        EXPECT_TRUE(plain.received().empty());
    };
    // False means that such a network couldn't be set up here, so the test is skipped and not
    // failed.
    if (!on_private_network({.hosts = "127.0.0.1 localhost mail.test other.test\n",
                             .trusted = identity.certificate},
                            work))
        GTEST_SKIP() << "needs root and namespaces";
}

}  // namespace
