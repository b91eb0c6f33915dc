#include "platform/smtp.h"

#include <algorithm>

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

// --- The parts of a message ---

curl_mimepart* add_part(curl_mime* to, const char* type, std::string_view data,
                        const char* encoder) {
    curl_mimepart* part = curl_mime_addpart(to);
    curl_mime_data(part, data.data(), data.size());
    curl_mime_type(part, type);
    curl_mime_encoder(part, encoder);
    return part;
}

void add_text(curl_mime* to, const char* type, const std::string& text) {
    // With its ends of lines as mails have them: others would be encoded.
    const std::string plain = replace_all(valid_utf8(text), "\r\n", "\n");
    add_part(to, type, replace_all(plain, "\n", "\r\n"), "quoted-printable");
}

void add_image(curl_mime* to, const InlineImage& image) {
    CurlList headers;
    headers.add("Content-ID: <" + image.id + ">");
    headers.add("Content-Disposition: inline");
    curl_mime_headers(add_part(to, image.type.c_str(), image.data, "base64"), headers.release(), 1);
}

// --- The conversation ---

class Delivery {
  public:
    Delivery(const SmtpServer& server, const std::string& from, const std::string& to,
             const CurlList& headers, const MailMessage& message,
             const std::vector<std::string>& logins)
        : login_wanted_(!server.user.empty()), transfer_(server.timeout) {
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
        transfer_.set(CURLOPT_HTTPHEADER, headers.get());
        add_text(parts_.get(), "text/plain; charset=utf-8", message.text);
        if (!message.html.empty()) add_page(message);
        transfer_.set(CURLOPT_MIMEPOST, parts_.get());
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

    void add_page(const MailMessage& message) {
        curl_mime* page = transfer_.new_parts();
        curl_mimepart* part = curl_mime_addpart(parts_.get());
        curl_mime_subparts(part, page);
        curl_mime_type(part, "multipart/related; type=\"text/html\"");
        add_text(page, "text/html; charset=utf-8", message.html);
        for (auto& image : message.images) add_image(page, image);
    }

    bool reply(std::string_view line) {
        std::string text = trim(line);
        auto words = split_words(text.substr(std::min<size_t>(4, text.size())));
        // The reason often stands in the first of several lines, and an address in the last.
        if (text.starts_with('4') || text.starts_with('5'))
            refusal_ = cut(goes_on_ ? refusal_ + " " + join(words, " ") : text, 600);
        goes_on_ = text.size() > 3 && text[3] == '-';
        if (text.starts_with("235")) logged_in_ = true;
        if (text.starts_with("250") && !words.empty() && words[0] == "AUTH") offered_ = words;
        // libcurl goes on without a login where the server offers none. Now the message would follow.
        if (text.starts_with("354") && login_wanted_ && !logged_in_)
            throw ValueError("the server offers no login");
        return true;
    }

    const bool login_wanted_;
    bool logged_in_ = false;
    std::vector<std::string> offered_;
    std::string refusal_;
    bool goes_on_ = false;  // the server's answer, in the next line
    CurlList recipients_;
    Transfer transfer_;
    std::unique_ptr<curl_mime, decltype(&curl_mime_free)> parts_{transfer_.new_parts(),
                                                                 curl_mime_free};
};

}  // namespace

void send_smtp(const SmtpServer& server, const MailMessage& message) {
    auto from = parse_mailbox(message.from), to = parse_mailbox(message.to);
    // Large providers refuse a mail without a date or an identity, or take it for spam.
    const std::string domain = from.address.substr(from.address.rfind('@') + 1);
    CurlList headers;
    headers.add("Date: " + replace_all(http_date(now()), "GMT", "+0000"));
    headers.add("Message-ID: <" + random_token(18) + "@" + domain + ">");
    headers.add("From: " + from.header());
    headers.add("To: " + to.header());
    headers.add("Subject: " + header_text(message.subject));
    headers.add("Content-Type: multipart/alternative");
    // Best first. A server may offer one that can't work with how it stores passwords, so the next
    // is tried when one is refused.
    std::vector<std::string> logins = {"CRAM-MD5", "PLAIN", "LOGIN"};
    while (true) {
        Delivery delivery(server, from.address, to.address, headers, message, logins);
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
