#include "accounts/links.h"
#include "core/constants.h"
#include "core/settings.h"
#include "core/texts.h"
#include "host/address_forms.h"
#include "host/clock.h"
#include "host/network.h"
#include "platform/crypto.h"
#include "platform/text.h"
#include "scheduler/schedule.h"
#include "settings/settings_page.h"
#include "web/pages.h"

namespace zarn::settings {
namespace {

// Says all that is wrong with it at once.
void check_fixed_address(const host::NetConfig& wanted) {
    std::vector<std::string> wrong;
    const auto address = host::parse_address(wanted.cidr);
    const auto gateway = host::parse_address(wanted.gateway);
    if (!address || !address->has_prefix || address->family != 4)
        wrong.push_back(t("net_bad_addr"));
    const bool is_itself = address && gateway && gateway->address == address->address;
    if (!wanted.gateway.empty() && (is_itself || !host::is_ip(wanted.gateway)))
        wrong.push_back(t("net_bad_gw"));
    for (const std::string& server : split_words(wanted.dns)) {
        if (host::is_ip(server)) continue;
        wrong.push_back(t("net_bad_dns"));
        break;
    }
    if (wrong.empty() && gateway) {
        const auto there = host::parse_address(format("%s/%d", gateway->address, address->prefix));
        if (!there || there->network != address->network) wrong.push_back(t("net_gw_subnet"));
    }
    if (!wrong.empty()) throw ValueError(join(wrong, " "));
}

json_object time_values() {
    json_array areas;
    json_object zones;
    for (const auto& [area, locations] : host::tz_list()) {
        areas.push_back(json(area));
        zones[area] = json_array(locations.begin(), locations.end());
    }
    const std::string current = host::current_timezone();
    const size_t slash = current.find('/');
    auto servers = host::current_ntp_servers();
    servers.resize(3);
    const auto ntp = host::ntp_status();
    return {{"areas", areas},
            {"zones", zones},
            {"current", current},
            {"current_area", slash == current.npos ? "" : current.substr(0, slash)},
            {"servers", json_array(servers.begin(), servers.end())},
            {"ntp",
             {{"active", ntp.active},
              {"synced", ntp.synced},
              {"detail", ntp.detail},
              {"time", ntp.time}}}};
}

void save_time_zone() {
    const std::string zone = sent("timezone");
    host::set_system_timezone(zone);
    scheduler::follow_time_zone();
    flash(fill(t("tz_saved"), {{"tz", zone}}));
}

void refuse_servers(const char* why, const std::vector<std::string>& bad) {
    if (!bad.empty()) throw ValueError(fill(t(why), {{"bad", join(bad, ", ")}}));
}

void save_time_servers() {
    std::vector<std::string> hosts, bad;
    for (const char* field : {"ntp1", "ntp2", "ntp3"})
        if (const std::string host = sent(field); !host.empty()) hosts.push_back(host);
    if (hosts.empty()) throw ValueError(t("ntp_none"));
    for (const std::string& host : hosts)
        if (!host::valid_host_or_ip(host)) bad.push_back(host);
    refuse_servers("ntp_badfmt", bad);
    refuse_servers("ntp_unreachable", host::silent_ntp_servers(hosts));
    host::set_ntp_servers(hosts);
    flash(t("ntp_saved"));
}

void sync_clock() {
    host::ntp_force_sync();
    flash(t("ntp_sync_ok"));
}

json_object network_shown(const host::NetStatus& now) {
    return {{"iface", now.iface},
            {"ip", now.ip},
            {"gateway", now.gateway},
            {"mode", now.mode},
            {"dns", now.dns}};
}

// The form changes all that the card showed.
std::string version_of_network(const host::NetStatus& now) {
    return hex(sha256(dump_json(network_shown(now))));
}

json_object network_values() {
    const auto now = host::net_status();
    json_object values = network_shown(now);
    values["version"] = version_of_network(now);
    return values;
}

void save_network() {
    const auto now = host::net_status();
    if (!web::still_shows(version_of_network(now))) return show_as_it_is();
    host::NetConfig wanted{.iface = now.iface, .mode = "dhcp"};
    if (sent("mode") == "static") {
        wanted.mode = "static";
        wanted.cidr = sent("address");
        wanted.gateway = sent("gateway");
        wanted.dns = join(split_words(replace_all(sent("dns"), ",", " ")), " ");
        check_fixed_address(wanted);
    }
    const bool same = now.lasting && wanted.mode == now.mode &&
                      (wanted.mode == "dhcp" || (wanted.cidr == now.ip && wanted.dns == now.dns &&
                                                 wanted.gateway == now.gateway));
    // What still waits for its confirmation is about to revert, and needs a new chance.
    if (same && !now.pending) return flash(t("net_nochange"));

    const std::string token = prefix_refusal("Network apply failed: ",
                                             [&] { return host::net_apply_with_deadman(wanted); });
    const auto address_of = [](const std::string& cidr) { return cidr.substr(0, cidr.find('/')); };
    const std::string here = request().host_name(), address = address_of(now.ip),
                      new_address = address_of(wanted.cidr);  // "" where DHCP gives one
    throw Answered{web::page(
        "NET_CONFIRM", {{"token", token},
                        {"secs", host::NET_REVERT_SECS},
                        {"mode", wanted.mode},
                        {"port", WEB_HTTPS_PORT},
                        {"new_base", new_address.empty() ? "" : accounts::base_for(new_address)},
                        {"access_host", here},
                        {"access_base", accounts::base_for(here)},
                        {"behind_nat", !address.empty() && address != here}})};
}

}  // namespace

const Card cards::time{
    .icon = "clock",
    .title = "time_title",
    .also = {"ntp_title"},
    .host_values = time_values,
    .forms = {{"timezone", save_time_zone}, {"ntp", save_time_servers}, {"ntpsync", sync_clock}},
};
const Card cards::network{
    .icon = "server",
    .title = "net_title",
    .host_values = network_values,
    .forms = {{"network", save_network}},
};

}  // namespace zarn::settings
