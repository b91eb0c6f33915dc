// A mail server in the test's own process, which keeps what it is sent.
//
//     MailServer mail;
//     Panel panel({{"smtp", mail.settings()}});
//     ...
//     EXPECT_EQ(mail.received().at(0).to, "alice@example.org");
#pragma once

#include "platform/json.h"
#include "support/servers.h"

namespace zarn::testing {

struct ReceivedMail {
    std::string from;  // of the envelope
    std::string to;
    std::string login;  // "PLAIN user password", or "" without one
    bool encrypted = false;
    std::string text;                            // headers and body as they came
    std::string header(const char* name) const;  // decoded
    // The parts that hold no others, decoded, in order: {"type", "id", "content"}; and, under
    // "structure", how they are nested: "multipart/alternative(text/plain text/html)".
    json parsed() const;
};

struct MailServerOptions {
    enum { plain, starttls, tls } security = plain;
    Identity identity = {};
    std::vector<std::string> logins = {"PLAIN", "LOGIN"};  // as offered
    std::vector<std::string> refused_logins = {};
    std::string refuse = "";     // answers this command with an error: "RCPT"
    std::string silent_at = "";  // never answers it: "EHLO"; "220" is the greeting, "." a message
};

class MailServer {
  public:
    explicit MailServer(MailServerOptions options = {});
    int port() const { return server_.port(); }
    json_object settings() const;  // the setting `smtp` for this server, without TLS
    std::vector<ReceivedMail> received() const;
    // Waits a few seconds for that many, for mails that are sent in the background.
    std::vector<ReceivedMail> wait_for(size_t count) const;
    std::vector<std::string> tried_logins() const;

  private:
    void serve(Connection& client);
    std::string login(Connection& client, const std::vector<std::string>& words);
    const MailServerOptions options_;
    mutable std::mutex lock_;
    std::vector<ReceivedMail> received_;
    std::vector<std::string> tried_logins_;
    TestServer server_;  // last: its threads use the others
};

}  // namespace zarn::testing
