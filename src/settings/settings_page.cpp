#include "settings/settings_page.h"
#include "accounts/users.h"

#include <vector>

#include "platform/router.h"
#include "platform/text.h"
#include "web/globals.h"
#include "web/guards.h"
#include "web/pages.h"

namespace zarn::settings {
namespace {

struct Form {
    std::string_view name;
    void (*save)();
};
struct Card {
    const char* page;  // its template
    json_object (*values)();
    std::vector<Form> forms;
    bool for_everybody = false;
};

const std::vector<Card>& cards() {  // in the order of the page
    static const auto& table = *new std::vector<Card>{
        {"settings_account",
         account_values,
         {{"email", save_own_email}, {"password", save_own_password}},
         true},
        {"settings_sign_out", sign_out_values, {{"session_timeout", save_sign_out}}},
        {"settings_certificate", certificate_values, {{"letsencrypt", request_certificate}}},
        {"settings_ftp", ftp_encryption_values, {{"ftptls", save_ftp_encryption}}},
        {"settings_mail", mail_values, {{"smtp", save_mail_server}, {"smtptest", send_test_mail}}},
        {"settings_cast", cast_values, {{"cast", save_cast}}},
        {"settings_downloads", download_link_values, {{"dllink", save_download_links}}},
        {"settings_streaming", streaming_values, {{"streaming_feat", save_streaming}}},
        {"settings_public_port",
         public_port_values,
         {{"public_dl", save_public_port}, {"upload_links", save_upload_links}}},
        {"settings_scheduler",
         scheduler_values,
         {{"scheduler_feat", save_scheduler},
          {"jobs_net", save_jobs_net},
          {"job_limits", save_job_limits}}},
        {"settings_logging", logging_values, {{"logging", save_logging}}},
        {"settings_address", public_address_values, {{"publicurl", save_public_address}}},
        {"settings_grace", quota_grace_values, {{"quotagrace", save_quota_grace}}},
        {"settings_update", update_values, {{"check_update", check_for_update}}},
        {"settings_time",
         time_values,
         {{"timezone", save_time_zone}, {"ntp", save_time_servers}, {"ntpsync", sync_clock}}},
        {"settings_network", network_values, {{"network", save_network}}},
        {"settings_firewall", firewall_values, {{"firewall", save_firewall}}},
    };
    return table;
}

}  // namespace

std::string sent(std::string_view field) {
    return trim(request().form().get(field));
}
bool ticked(std::string_view field) {
    return request().form().get(field) == "on";
}

Response settings() {
    const bool admin = accounts::is_admin();
    if (request().method == "POST") {
        const std::string name = request().form().get("form", "password");
        for (const Card& card : cards())
            for (const Form& form : card.forms)
                if (form.name == name && (card.for_everybody || admin)) form.save();
        return redirect(url_for("settings"));
    }
    json_array shown;
    for (const Card& card : cards())
        if (card.for_everybody || admin)
            shown.push_back(json(web::render(card.page, card.values())));
    return web::page("SETTINGS", {{"cards", shown}});
}

}  // namespace zarn::settings
