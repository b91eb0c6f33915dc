#include "host/network.h"

#include <map>

#include "platform/addresses.h"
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
    const std::string iface = net_primary_iface();
    const auto cards = methods();
    const auto card = cards.find(iface);
    return {.iface = iface,
            .ip = interface_ipv4(iface),
            .gateway = default_route().gateway,
            .mode = card != cards.end() && card->second == "static" ? "static" : "dhcp",
            .dns = resolvers(),
            .pending = net_change_pending(),
            .lasting = cards.empty() || card != cards.end()};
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
