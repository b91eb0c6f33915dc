/*
 * Plays an SMTP server for tests. The connections of TestServer run serve(), which greets the
 * client, reads a command per line and answers as the options say. What a client tells about its
 * mail gathers in a local ReceivedMail, which enters received_ at the end of DATA; login() notes
 * its attempts in tried_logins_. Both lists are shared with the test's thread, so lock_ guards
 * them and the getters hand out copies.
 */
#include "support/mail_server.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::testing {
namespace {

// Another program's reading of the message.
constexpr const char* PARSER = R"python(
import email, email.policy, json, sys
message = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
def nested(part):
    inner = " ".join(map(nested, part.iter_parts())) if part.is_multipart() else ""
    return part.get_content_type() + ("(" + inner + ")" if inner else "")
def content(part):
    data = part.get_content()
    return data if isinstance(data, str) else data.hex()
json.dump({
    "structure" : nested(message), "headers" : {name.lower(): value for name, value in message.items()
    },
    "defects": [str(defect) for part in message.walk() for defect in part.defects],
    "parts": [{
        "type" : part.get_content_type(), "id" : part.get("Content-ID", ""),
            "content" : content(part)} for part in message.walk() if not part.is_multipart()],
}, sys.stdout)
)python";

}  // namespace

json ReceivedMail::parsed() const {
    return parse_json(run({"python3", "-c", PARSER}, {.input = text}).out);
}

// Runs the Python parser anew at each call, so keep parsed() when several headers are wanted. The
// script lower-cases the names: ask for "subject", not "Subject". Of a repeated header the last
// one counts.
std::string ReceivedMail::header(const char* name) const {
    return text_of(member(member(parsed(), "headers"), name));
}

MailServer::MailServer(MailServerOptions options)
    : options_(std::move(options)), server_([this](Connection& client) { serve(client); }) {}

json_object MailServer::settings() const {
    return {{"host", "127.0.0.1"},
            {"port", port()},
            {"security", "none"},
            {"from", "panel@example.org"}};
}

std::vector<ReceivedMail> MailServer::received() const {
    std::lock_guard guard(lock_);
    return received_;
}

// Looks every 20 ms for up to 10 seconds. When the time is up it returns what there is, so the
// result can be shorter than `count`; check its size.
std::vector<ReceivedMail> MailServer::wait_for(size_t count) const {
    for (double end = steady_now() + 10; received().size() < count && steady_now() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return received();
}

std::vector<std::string> MailServer::tried_logins() const {
    std::lock_guard guard(lock_);
    return tried_logins_;
}

// Any name and password are right. Returns how, who and with what, or "".
std::string MailServer::login(Connection& client, const std::vector<std::string>& words) {
    // One step of the dialogue: the question goes out in base64 after 334, and an answer that
    // can't be decoded counts as "".
    auto ask = [&](std::string_view question) {
        client.write("334 " + base64(question) + "\r\n");
        return unbase64(client.line()).value_or("");
    };
    std::string kind = words.at(1), who;
    // The answer is "\0user\0password": the first NUL goes, the other becomes a space, which gives
    // "user password". The view needs its length of 1, else it would end before the NUL.
    if (kind == "PLAIN") who = replace_all(ask("").substr(1), std::string_view("\0", 1), " ");
    if (kind == "LOGIN") {
        who = ask("Username:");
        who += " " + ask("Password:");
    }
    if (kind == "CRAM-MD5") who = ask("<1.2@test>");
    // Locked after the dialogue, so that a slow client doesn't hold up the getters. Refused
    // attempts are noted as well.
    std::lock_guard guard(lock_);
    tried_logins_.push_back(kind);
    return std::ranges::count(options_.refused_logins, kind) ? "" : kind + " " + who;
}

void MailServer::serve(Connection& client) {
    ReceivedMail mail;
    auto start_tls = [&] {
        client.start_tls(options_.identity);
        // What the client said before TLS is forgotten, as SMTP asks for, so a login made in the
        // clear doesn't count for the mail.
        mail = {.encrypted = true};
    };
    // Swallows the client's lines without an answer. The condition can't change, so the loop ends
    // only by an exception.
    auto silent_at = [&](std::string_view command) {
        while (command == options_.silent_at) client.line();
    };
    if (options_.security == MailServerOptions::tls) start_tls();
    silent_at("220");
    client.write("220 test ESMTP\r\n");
    while (true) {
        auto line = client.line();
        auto words = split_words(line);
        auto command = words.at(0);
        silent_at(command);
        // Comes before the other branches, so that a command known below can be refused too.
        if (command == options_.refuse) {
            client.write("550-5.7.1 not here,\r\n550 5.7.1 see https://mail.example/\r\n");
        } else if (command == "EHLO") {
            // After the handshake the client sends EHLO again and must no longer find STARTTLS on
            // offer.
            bool offer_tls =
                options_.security == MailServerOptions::starttls && !client.encrypted();
            // A hyphen after the code says that more lines follow; the last line has a space
            // there.
            client.write(
                std::string("250-test\r\n") + (offer_tls ? "250-STARTTLS\r\n" : "") +
                (options_.logins.empty() ? "" : "250-AUTH " + join(options_.logins, " ") + "\r\n") +
                "250 8BITMIME\r\n");
        } else if (command == "STARTTLS" && options_.security == MailServerOptions::starttls) {
            client.write("220 go on\r\n");
            start_tls();
        } else if (command == "AUTH") {
            mail.login = login(client, words);
            client.write(mail.login.empty() ? "535 5.7.8 wrong password\r\n" : "235 welcome\r\n");
        } else if (command == "MAIL" || command == "RCPT") {
            auto address = line.substr(line.find('<') + 1);
            (command == "MAIL" ? mail.from : mail.to) = address.substr(0, address.find('>'));
            client.write("250 fine\r\n");
        } else if (command == "DATA") {
            client.write("354 go on\r\n");
            // A lone dot ends the message. Clients double a dot that begins a line, so one is
            // dropped here: "..x" is stored as ".x".
            for (std::string text; (text = client.line()) != ".";)
                mail.text += text.substr(text.starts_with('.')) + "\r\n";
            // Has to come before the lock: a server that stays silent here would otherwise hold it
            // and block received(). Such a message isn't recorded.
            silent_at(".");
            std::lock_guard guard(lock_);
            // Stored before the answer, so a client that has read the 250 finds its mail in
            // received().
            received_.push_back(mail);
            client.write("250 taken\r\n");
        } else if (command == "QUIT") {
            client.write("221 bye\r\n");
            return;
        } else {
            client.write("502 unknown\r\n");
        }
    }
}

}  // namespace zarn::testing
