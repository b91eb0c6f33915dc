// Outgoing mail: one message over one SMTP conversation.
#pragma once

#include <string>
#include <vector>

#include "platform/errors.h"

namespace zarn {

struct SmtpServer {
    enum Security { starttls, tls, plain };
    std::string host;
    int port = 587;
    Security security = starttls;  // starttls never falls back to plain
    std::string user;              // "" for no login; otherwise nothing is sent without one
    std::string password;
    double timeout = 20;  // seconds of silence
};

struct InlineImage {
    std::string id;  // "zarnlogo" for <img src="cid:zarnlogo">
    std::string type;
    std::string data;
};

struct MailMessage {
    std::string from;  // "a@b" or "Name <a@b>"
    std::string to;
    std::string subject;
    std::string text;
    std::string html;  // "" for plain text alone
    std::vector<InlineImage> images;
};

// Throws ValueError with the reason when the message was not taken: a refused login, a certificate
// that doesn't fit, a line break in a header; TimeoutError for a silent server.
void send_smtp(const SmtpServer& server, const MailMessage& message);

}  // namespace zarn
