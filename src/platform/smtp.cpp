// The message is written here and not by libcurl, whose MIME writer can make neither a single-part
// message nor encoded header words.
#include "platform/smtp.h"

#include <algorithm>
#include <cstring>

#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/curl.h"
#include "platform/text.h"

namespace zarn {
namespace {

// --- Headers ---

bool is_plain(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
}

// A header's text, in encoded words when it isn't plain ASCII. Each word holds whole characters and
// keeps its line within 76 columns.
std::string header_text(std::string_view text) {
    constexpr size_t MOST = 39;
    if (text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos)
        throw ValueError("a mail header can't hold a line break");
    if (is_plain(text) && text.size() < 900 && text.find("=?") == text.npos)
        return std::string(text);
    std::string valid = valid_utf8(text), words, word;
    for (size_t at = 0; at < valid.size();) {
        size_t start = at;
        decode_utf8(valid, at);
        if (word.size() + (at - start) > MOST) {
            words += "=?utf-8?b?" + base64(word) + "?=\r\n ";
            word.clear();
        }
        word += valid.substr(start, at - start);
    }
    return words + "=?utf-8?b?" + base64(word) + "?=";
}

struct Mailbox {
    std::string name;
    std::string address;
    std::string header() const {
        if (name.empty()) return address;
        bool quote = is_plain(name) && name.find_first_of("()<>[]:;@\\,.\"") != name.npos;
        auto shown = replace_all(replace_all(name, "\\", "\\\\"), "\"", "\\\"");
        return (quote ? "\"" + shown + "\"" : header_text(name)) + " <" + address + ">";
    }
};

// "a@b", "Name <a@b>" or "\"Name, Inc.\" <a@b>".
Mailbox parse_mailbox(const std::string& text) {
    Mailbox box{"", trim(text)};
    if (size_t open = box.address.rfind('<'); open != text.npos && box.address.ends_with('>')) {
        box.name = trim(box.address.substr(0, open));
        box.address = trim(box.address.substr(open + 1, box.address.size() - open - 2));
    }
    if (box.name.size() > 1 && box.name.starts_with('"') && box.name.ends_with('"')) {
        std::string bare;
        for (size_t i = 1; i + 1 < box.name.size(); i++) {
            if (box.name[i] == '\\' && i + 2 < box.name.size()) i++;
            bare += box.name[i];
        }
        box.name = bare;
    }
    bool wrong = std::ranges::any_of(box.address, [](char c) {
        return (c >= 0 && c <= ' ') || c == 0x7f || c == '<' || c == '>' || c == ',';
    });
    if (box.address.empty() || wrong) throw ValueError(format("not a mail address: %r", text));
    header_text(box.name);  // refuses line breaks
    return box;
}

// --- Bodies ---

std::string quoted_printable(std::string_view text) {
    std::string out;
    size_t column = 0;
    for (size_t i = 0; i < text.size(); i++) {
        char c = text[i], next = i + 1 < text.size() ? text[i + 1] : '\n';
        if (c == '\r' && next == '\n') continue;
        if (c == '\n') {
            out += "\r\n";
            column = 0;
            continue;
        }
        bool blank = c == ' ' || c == '\t', line_ends = next == '\n' || next == '\r';
        bool plain = (c > ' ' && c <= '~' && c != '=') || (blank && !line_ends);
        size_t width = plain ? 1 : 3;
        if (column + width > 75) {
            out += "=\r\n";
            column = 0;
        }
        out += plain ? std::string(1, c) : format("=%02X", int(uint8_t(c)));
        column += width;
    }
    return out;
}

std::string text_part(const std::string& type, std::string_view text) {
    return "Content-Type: " + type +
           "; charset=utf-8\r\n"
           "Content-Transfer-Encoding: quoted-printable\r\n\r\n" +
           quoted_printable(valid_utf8(text));
}

std::string image_part(const InlineImage& image) {
    std::string encoded = base64(image.data), lines;
    for (size_t at = 0; at < encoded.size(); at += 76) lines += encoded.substr(at, 76) + "\r\n";
    return "Content-Type: " + image.type +
           "\r\nContent-Transfer-Encoding: base64\r\nContent-ID: <" + image.id +
           ">\r\nContent-Disposition: inline\r\n\r\n" + lines;
}

std::string multipart(const std::string& kind, const std::vector<std::string>& parts) {
    std::string boundary = "=_" + random_token(18);  // "=_" never stands in an encoded body
    std::string all = "Content-Type: multipart/" + kind + ";\r\n boundary=\"" + boundary + "\"\r\n";
    for (auto& part : parts) all += "\r\n--" + boundary + "\r\n" + part;
    return all + "\r\n--" + boundary + "--\r\n";
}

std::string body_of(const MailMessage& message) {
    auto text = text_part("text/plain", message.text);
    if (message.html.empty()) return text;
    std::vector<std::string> page{text_part("text/html", message.html)};
    for (auto& image : message.images) page.push_back(image_part(image));
    return multipart(
        "alternative",
        {text, page.size() == 1 ? page[0] : multipart("related; type=\"text/html\"", page)});
}

// --- The conversation ---

class Delivery {
  public:
    Delivery(const SmtpServer& server, const std::string& from, const std::string& to,
             const std::string& message, const std::vector<std::string>& logins)
        : login_wanted_(!server.user.empty()), unsent_(message), transfer_(server.timeout) {
        bool literal = server.host.find(':') != server.host.npos;
        std::string host = literal ? "[" + server.host + "]" : percent_encode(server.host);
        transfer_.set(CURLOPT_URL, (server.security == SmtpServer::tls ? "smtps://" : "smtp://") +
                                       host + ":" + std::to_string(server.port));
        transfer_.set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
        transfer_.set(CURLOPT_PROXY, "");
        if (server.security == SmtpServer::starttls)
            transfer_.set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
        if (login_wanted_) {
            transfer_.set(CURLOPT_USERNAME, server.user);
            transfer_.set(CURLOPT_PASSWORD, server.password);
            transfer_.set(CURLOPT_LOGIN_OPTIONS, "AUTH=" + join(logins, ";AUTH="));
        }
        recipients_.add(to);
        transfer_.set(CURLOPT_MAIL_FROM, from);
        transfer_.set(CURLOPT_MAIL_RCPT, recipients_.get());
        transfer_.set(CURLOPT_UPLOAD, 1L);
        transfer_.set(CURLOPT_INFILESIZE_LARGE, curl_off_t(message.size()));
        transfer_.set(CURLOPT_READFUNCTION, &Delivery::on_read);
        transfer_.set(CURLOPT_READDATA, this);
        transfer_.set(CURLOPT_HEADERFUNCTION, &Delivery::on_reply);
        transfer_.set(CURLOPT_HEADERDATA, this);
    }

    CURLcode run() { return transfer_.run(); }

    // Why it failed, with the server's own words where it gave some.
    std::string reason(CURLcode code) const {
        return transfer_.reason(code) + (refusal_.empty() ? "" : ": " + refusal_);
    }

    bool offers(const std::string& login) const {
        return std::ranges::find(offered_, login) != offered_.end();
    }

  private:
    static size_t on_reply(char* data, size_t, size_t size, void* self) {
        auto& delivery = *static_cast<Delivery*>(self);
        return delivery.transfer_.guard([&] { return delivery.reply({data, size}); }) ? size : 0;
    }
    static size_t on_read(char* buffer, size_t, size_t size, void* self) {
        auto& delivery = *static_cast<Delivery*>(self);
        size = std::min(size, delivery.unsent_.size());
        bool go_on = delivery.transfer_.guard([&] { return delivery.may_send(); });
        if (!go_on) return CURL_READFUNC_ABORT;
        std::memcpy(buffer, delivery.unsent_.data(), size);
        delivery.unsent_.remove_prefix(size);
        return size;
    }

    bool reply(std::string_view line) {
        std::string text = trim(line);
        auto words = split_words(text.substr(std::min<size_t>(4, text.size())));
        if (text.starts_with('4') || text.starts_with('5')) refusal_ = text;
        if (text.starts_with("235")) logged_in_ = true;
        if (text.starts_with("250") && !words.empty() && words[0] == "AUTH") offered_ = words;
        return true;
    }

    // libcurl goes on without a login where the server offers none.
    bool may_send() const {
        if (login_wanted_ && !logged_in_) throw ValueError("the server offers no login");
        return true;
    }

    const bool login_wanted_;
    bool logged_in_ = false;
    std::vector<std::string> offered_;
    std::string refusal_;
    std::string_view unsent_;
    CurlList recipients_;
    Transfer transfer_;
};

}  // namespace

void send_smtp(const SmtpServer& server, const MailMessage& message) {
    auto from = parse_mailbox(message.from), to = parse_mailbox(message.to);
    // Large providers refuse a mail without a date or an identity, or take it for spam.
    const std::string domain = from.address.substr(from.address.rfind('@') + 1);
    std::string text = "Date: " + replace_all(http_date(now()), "GMT", "+0000") +
                       "\r\nMessage-ID: <" + random_token(18) + "@" + domain +
                       ">\r\nFrom: " + from.header() + "\r\nTo: " + to.header() +
                       "\r\nSubject: " + header_text(message.subject) +
                       "\r\nMIME-Version: 1.0\r\n" + body_of(message);
    // Best first. A server may offer one that can't work with how it stores passwords, so the next
    // is tried when one is refused.
    std::vector<std::string> logins = {"CRAM-MD5", "PLAIN", "LOGIN"};
    while (true) {
        Delivery delivery(server, from.address, to.address, text, logins);
        CURLcode code = delivery.run();
        if (code == CURLE_OK) return;
        // What was tried is the first of ours that the server offers.
        std::erase_if(logins, [&](auto& login) { return !delivery.offers(login); });
        if (code != CURLE_LOGIN_DENIED || logins.size() < 2)
            throw ValueError(delivery.reason(code));
        logins.erase(logins.begin());
    }
}

}  // namespace zarn
