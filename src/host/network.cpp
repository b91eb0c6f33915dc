#include "host/network.h"

#include <algorithm>
#include <map>

#include "platform/addresses.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

std::string text_or_none(const std::string& path) {
    return is_file(path) ? read_file(path) : "";
}

// How the host's file brings up each card: "static", "dhcp", "manual".
std::map<std::string, std::string> methods() {
    std::map<std::string, std::string> found;
    for (const auto& line : split(text_or_none(NET_CONF), "\n")) {
        const auto words = split_words(line);
        if (words.size() < 4 || words[0] != "iface" || words[1] == "lo" || words[2] != "inet")
            continue;
        if (std::string& method = found[words[1]]; method != "static") method = words[3];
    }
    return found;
}

// The words of each line.
std::vector<std::vector<std::string>> ip_says(const std::string& question) {
    std::vector<std::vector<std::string>> lines;
    try {
        const auto answer =
            run(split_words("ip " + question), {.timeout = std::chrono::seconds(5)});
        for (const auto& line : split(answer.out, "\n")) lines.push_back(split_words(line));
    } catch (const std::runtime_error& error) {  // missing, or it hangs
        log_warning("network: %s", error);
    }
    return lines;
}

// Whether somebody has given the card its address for a while.
bool is_leased(const std::string& iface) {
    return std::ranges::any_of(ip_says("-4 -o addr show dev " + iface), [](const auto& words) {
        return std::ranges::count(words, "dynamic") > 0;
    });
}

std::string resolvers() {
    std::vector<std::string> found;
    for (const auto& line : split(text_or_none(RESOLV_CONF), "\n")) {
        const auto words = split_words(line);
        if (words.size() >= 2 && words[0] == "nameserver" && found.size() < 3)
            found.push_back(words[1]);
    }
    return join(found, " ");
}

}  // namespace

std::string net_primary_iface() {
    std::string iface = default_route().interface;
    if (iface.empty()) iface = first_card();
    return iface.empty() ? "eth0" : iface;
}

NetStatus net_status() {
    const std::string iface = net_primary_iface(), ip = interface_ipv4(iface);
    const auto cards = methods();
    const auto card = cards.find(iface);
    const bool named = card != cards.end();
    const bool fixed = named ? card->second == "static" : !ip.empty() && !is_leased(iface);
    return {.iface = iface,
            .ip = ip,
            .gateway = default_route().gateway,
            .mode = fixed ? "static" : "dhcp",
            .dns = resolvers(),
            .pending = net_change_pending(),
            .lasting = named || (cards.empty() && !fixed)};
}

std::vector<FixedIpv6> fixed_ipv6() {
    std::vector<FixedIpv6> all;
    for (const auto& words : ip_says("-6 -o addr show scope global permanent"))
        if (words.size() > 3) all.push_back({.iface = words[1], .address = words[3]});
    // default via fd77::1 dev host0 proto static metric 1024
    for (const auto& words : ip_says("-6 route show default"))
        if (words.size() > 4 && words[1] == "via" && !std::ranges::count(words, "ra"))
            all.push_back({.iface = words[4], .gateway = words[2]});
    return all;
}

std::string net_render(const NetConfig& config) {
    std::string text =
        "# Managed by ZarnStorage (Settings -> Network). To edit by hand, change this\n"
        "# file then run: systemctl restart networking\n"
        "source /etc/network/interfaces.d/*\n"
        "\n"
        "auto lo\n"
        "iface lo inet loopback\n"
        "\n"
        "allow-hotplug " +
        config.iface + "\n";
    if (config.mode == "dhcp") return text + "iface " + config.iface + " inet dhcp\n";
    text += "iface " + config.iface + " inet static\n    address " + config.cidr + "\n";
    if (!config.gateway.empty()) text += "    gateway " + config.gateway + "\n";
    if (!config.dns.empty()) text += "    dns-nameservers " + config.dns + "\n";
    return text;
}

}  // namespace zarn::host
