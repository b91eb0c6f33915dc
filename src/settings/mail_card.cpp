#include <algorithm>
#include <mutex>

#include "accounts/mail.h"
#include "accounts/users.h"
#include "core/settings.h"
#include "host/address_forms.h"
#include "platform/text.h"
#include "settings/settings_page.h"

namespace zarn::settings {
namespace {

std::string own_address() {
    return text_of(accounts::user_value(session().text("user"), "email"));
}

json_object mail_values() {
    json smtp = accounts::smtp_cfg();
    const bool has_pass = truthy(member(smtp, "pass"));
    remove_member(smtp.as_object(), "pass");  // never leaves the box
    for (const char* field : {"host", "port", "security", "user", "from"})
        smtp.as_object().emplace(field, "");
    return {{"smtp", smtp}, {"has_pass", has_pass}, {"own_address", own_address()}};
}

// Of the own network, too: "mail", "mail_relay", and names in other scripts.
bool can_be_host(std::string_view name) {
    return host::is_ip(name) ||
           (name.size() <= 253 && std::ranges::all_of(name, [](unsigned char c) {
                return isalnum(c) || c == '.' || c == '-' || c == '_' || c > 127;
            }));
}

void save_mail_server() {
    const Values& form = request().form();
    if (!can_be_host(sent("host")))
        throw ValueError("Enter a valid mail server, e.g. mail.company.example.");
    const auto port = parse_int(sent("port"));
    if (!sent("port").empty() && (!port || *port < 1 || *port > 65535))
        throw ValueError("Enter a port from 1 to 65535.");
    static std::mutex& one_at_a_time = *new std::mutex;  // each finds the other's password
    std::lock_guard guard(one_at_a_time);
    std::string pass = form.get("pass");
    if (pass.empty())
        pass = text_of(member(CONFIG.get("smtp"), "pass"));  // the page doesn't know it
    save_config({{"smtp", json_object{{"host", sent("host")},
                                      {"port", sent("port")},
                                      {"security", form.get("security", "starttls")},
                                      {"user", sent("user")},
                                      {"from", sent("from")},
                                      {"pass", pass}}}});
    flash("Mail settings saved.");
}

void send_test_mail() {
    const std::string typed = sent("to"), to = typed.empty() ? own_address() : typed;
    const auto body =
        accounts::branded_email("Test email", {"This is a test email from ZarnStorage.",
                                               "If you can see the logo and brand colors above, "
                                               "your mail settings are working correctly."});
    const auto result = accounts::send_mail(to, "ZarnStorage test email", body);
    if (!result.ok) throw ValueError("Test failed: " + result.detail);
    flash("Test email sent to " + to + ".");
}

}  // namespace

const Card cards::mail{
    .icon = "mail",
    .title = "mail_account_smtp",
    .values = mail_values,
    .forms = {{"smtp", save_mail_server}, {"smtptest", send_test_mail}},
};

}  // namespace zarn::settings
