#include "accounts/mail.h"

#include "core/constants.h"
#include "core/embedded.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/files.h"
#include "platform/smtp.h"
#include "platform/strict.h"
#include "platform/templates.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

constexpr const char* DEFAULT_SENDER = "zarnstorage@localhost";
constexpr const char* LOGO_ID = "zarnlogo";

// A template of its own set: mails are also written on threads that answer no request.
std::string render_mail(const json_object& values) {
    static const Templates& templates = *[] {
        auto* made = new Templates(STRICT);  // lasts as long as the threads that use it
        made->add_template("mail", embedded("accounts/mail.html"));
        made->compile();
        return made;
    }();
    return templates.render("mail", values);
}

SmtpServer server_of(const json& record) {
    SmtpServer server{.host = text_of(member(record, "host")),
                      .user = text_of(member(record, "user")),
                      .password = text_of(member(record, "pass"))};
    if (auto& port = member(record, "port"); truthy(port)) {
        auto number = parse_int(format("%s", port));
        if (!number || *number < 1 || *number > 65535)
            throw ValueError(format("invalid mail server port %r", port));
        server.port = int(*number);
    }
    auto security = text_of(member(record, "security"), "starttls");
    server.security = security == "starttls" ? SmtpServer::starttls
                      : security == "ssl"    ? SmtpServer::tls
                                             : SmtpServer::plain;
    return server;
}

std::string sender_of(const json& record) {
    for (auto key : {"from", "user"})
        if (auto address = text_of(member(record, key)); !address.empty()) return address;
    return DEFAULT_SENDER;
}

// The logo, where the page shows it and the file can be read.
std::vector<InlineImage> images_of(const std::string& html) {
    if (html.find(std::string("cid:") + LOGO_ID) == html.npos) return {};
    try {
        return {{LOGO_ID, "image/png", read_file(INSTALL_DIR + "/static/logo_icon.png")}};
    } catch (const OsError&) {
        return {};
    }
}

}  // namespace

json smtp_cfg() {
    const json stored = CONFIG.get("smtp");
    return stored.is_object() ? stored : json_object();
}

bool mail_configured() {
    return truthy(member(smtp_cfg(), "host"));
}

MailBody branded_email(const std::string& heading, const std::vector<std::string>& paragraphs,
                       const std::optional<MailButton>& button) {
    std::string tagline = t_in("tagline", "en");
    std::string text = heading + "\n\n" + join(paragraphs, "\n\n");
    json_object values{{"heading", heading},
                       {"paragraphs", json_array(paragraphs.begin(), paragraphs.end())},
                       {"tagline", tagline},
                       {"button", nullptr}};
    if (button) {
        text += "\n\n" + button->label + ": " + button->url;
        values["button"] = {{"label", button->label}, {"url", button->url}};
    }
    return {text + "\n\n— ZarnStorage · " + tagline, render_mail(values)};
}

MailResult send_mail(const std::string& to_addr, const std::string& subject, const MailBody& body) {
    const json record = smtp_cfg();
    if (!truthy(member(record, "host"))) return {false, "Mail (SMTP) is not configured."};
    if (to_addr.empty()) return {false, "No destination email address."};
    try {
        send_smtp(server_of(record), {.from = sender_of(record),
                                      .to = to_addr,
                                      .subject = subject,
                                      .text = body.text,
                                      .html = body.html,
                                      .images = images_of(body.html)});
    } catch (const std::exception& error) {
        return {false, error.what()};
    }
    return {true, "sent"};
}

}  // namespace zarn::accounts
