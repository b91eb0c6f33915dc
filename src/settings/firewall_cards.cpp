#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/constants.h"
#include "core/settings.h"
#include "core/texts.h"
#include "host/address_forms.h"
#include "host/apache.h"
#include "host/certificates.h"
#include "host/firewall.h"
#include "host/ipv6.h"
#include "platform/crypto.h"
#include "platform/text.h"
#include "settings/settings_page.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::settings {
namespace {

constexpr const char* FAILED = "Firewall apply failed: ";

void switch_ipv6() {
    const bool wanted = ticked("ipv6_enable");
    if (wanted == host::ipv6_enabled()) return;
    if (wanted) prefix_refusal(FAILED, host::fw_cover_ipv6);
    host::set_ipv6_enabled(wanted, web::client_ip());
    flash(t(wanted ? "ipv6_on_ok" : "ipv6_off_ok"));
    if (host::apache_lacks_ipv6()) flash(t("ipv6_on_soon"));
}

void disable_firewall() {
    prefix_refusal(FAILED, host::fw_disable);
    flash(t("fw_disabled"));
}

void apply_list() {
    std::vector<std::string> list, bad;
    for (const std::string& entry :
         split_words(replace_all(request().form().get("allow"), ",", " "))) {
        const auto network = host::fw_normalize(entry);
        (network ? list : bad).push_back(network.value_or(entry));
    }
    if (list.empty() && bad.empty()) bad = {"(empty)"};
    if (!bad.empty()) throw ValueError(fill(t("fw_badaddr"), {{"bad", join(bad, ", ")}}));
    const std::string token =
        prefix_refusal(FAILED, [&] { return host::fw_apply_with_deadman(list, web::client_ip()); });
    throw Answered{web::page("FW_CONFIRM", {{"token", token}, {"secs", host::FW_REVERT_SECS}})};
}

json_object certificate_values() {
    const std::string stored = CONFIG.text("le_email");
    return {
        {"domain", CONFIG.text("le_domain")},
        {"email",
         stored.empty() ? text_of(accounts::user_value(session().text("user"), "email")) : stored}};
}

json_object certificate_in_use() {
    return {{"cert", host::cert_info()}};
}

void request_certificate() {
    const std::string domain = lower(sent("domain")), email = sent("email");
    if (!host::valid_hostname(domain))
        throw ValueError("Enter a valid domain, e.g. storage.company.example.");
    if (!accounts::valid_email(email)) throw ValueError("Enter a valid email for renewal notices.");
    save_config({{"le_domain", json(domain)},
                 {"le_email", json(email)},
                 {"public_url", json(format("https://%s:%d", domain, WEB_HTTPS_PORT))}});
    flash(host::request_le_cert(domain, email));
}

// Tells what the card showed from what it would show now: the form changes all of it.
std::string version_of_firewall() {
    return hex(sha256(dump_json(
        json_array{CONFIG.on("fw_enabled"), CONFIG.get("fw_allow"), host::ipv6_enabled()})));
}

json_object firewall_values() {
    std::string list;
    bool has_v6 = false;
    for (const std::string& network : host::fw_list()) {
        list += (list.empty() ? "" : "\n") + network;
        has_v6 |= host::addr_family(network) == 6;
    }
    return {{"allow", list},
            {"has_v6", has_v6},
            {"my_ip", web::client_ip()},
            {"version", version_of_firewall()}};
}

json_object firewall_state() {
    return {{"state", host::fw_status()}};
}

void save_firewall() {
    if (host::le_renewal_active()) throw ValueError(t("fw_busy_le"));
    if (!web::still_shows(version_of_firewall())) return show_as_it_is();
    switch_ipv6();
    ticked("fw_enable") ? apply_list() : disable_firewall();
}

}  // namespace

const Card cards::certificate{
    .icon = "lock",
    .title = "tls_cert",
    .values = certificate_values,
    .host_values = certificate_in_use,
    .forms = {{"letsencrypt", request_certificate}},
};
const Card cards::firewall{
    .icon = "shield",
    .title = "fw_title",
    .also = {"fw_v6"},
    .values = firewall_values,
    .host_values = firewall_state,
    .forms = {{"firewall", save_firewall}},
};

}  // namespace zarn::settings
