#include "platform/addresses.h"

#include <ifaddrs.h>
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/ioctl.h>

#include <bit>
#include <memory>

#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

using Addresses = std::unique_ptr<ifaddrs, void (*)(ifaddrs*)>;

Addresses all_addresses() {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) first = nullptr;
    return {first, freeifaddrs};
}

// Behind one are containers, or other cards.
bool is_bridge(const std::string& interface) {
    const Fd any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ethtool_drvinfo driver{};
    driver.cmd = ETHTOOL_GDRVINFO;
    ifreq question{};
    interface.copy(question.ifr_name, IFNAMSIZ - 1);
    question.ifr_data = reinterpret_cast<char*>(&driver);
    return ioctl(any.get(), SIOCETHTOOL, &question) == 0 &&
           driver.driver == std::string_view("bridge");
}

}  // namespace

std::string address_text(const sockaddr* address) {
    char text[NI_MAXHOST] = "";
    socklen_t size = address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    getnameinfo(address, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

// Of the kernel's table: interface, destination, gateway, flags, three numbers, mask; addresses are
// eight hexadecimal digits each.
DefaultRoute default_route() {
    constexpr unsigned long REFUSES = 0x200;
    if (!exists("/proc/net/route")) return {};
    for (const auto& line : split(read_file("/proc/net/route"), "\n")) {
        const auto fields = split_words(line);
        if (fields.size() < 8 || fields[1] != "00000000" || fields[7] != "00000000") continue;
        if (std::stoul(fields[3], nullptr, 16) & REFUSES) continue;
        const sockaddr_in gateway{.sin_family = AF_INET,
                                  .sin_addr = {in_addr_t(std::stoul(fields[2], nullptr, 16))}};
        return {fields[0], gateway.sin_addr.s_addr
                               ? address_text(reinterpret_cast<const sockaddr*>(&gateway))
                               : ""};
    }
    return {};
}

std::string first_card() {
    const Addresses addresses = all_addresses();
    std::string first;
    for (auto at = addresses.get(); at; at = at->ifa_next) {
        if (at->ifa_flags & IFF_LOOPBACK) continue;
        if (at->ifa_flags & IFF_RUNNING && !is_bridge(at->ifa_name)) return at->ifa_name;
        if (first.empty()) first = at->ifa_name;
    }
    return first;
}

std::string interface_ipv4(const std::string& interface) {
    const Addresses addresses = all_addresses();
    for (auto at = addresses.get(); at; at = at->ifa_next) {
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET) continue;
        if (interface.empty() ? at->ifa_flags & IFF_LOOPBACK : interface != at->ifa_name) continue;
        const uint32_t mask = reinterpret_cast<sockaddr_in*>(at->ifa_netmask)->sin_addr.s_addr;
        return format("%s/%d", address_text(at->ifa_addr), std::popcount(mask));
    }
    return "";
}

std::string primary_ipv4() {
    return split(interface_ipv4(default_route().interface), "/")[0];
}

std::set<std::string> ipv4_addrs() {
    std::set<std::string> found;
    const Addresses addresses = all_addresses();
    for (auto at = addresses.get(); at; at = at->ifa_next)
        if (at->ifa_addr && at->ifa_addr->sa_family == AF_INET && !(at->ifa_flags & IFF_LOOPBACK))
            found.insert(address_text(at->ifa_addr));
    return found;
}

std::set<std::string> global_ipv6_addrs() {
    std::set<std::string> found;
    const Addresses addresses = all_addresses();
    for (auto at = addresses.get(); at; at = at->ifa_next) {
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET6) continue;
        const in6_addr& address = reinterpret_cast<sockaddr_in6*>(at->ifa_addr)->sin6_addr;
        if (IN6_IS_ADDR_LOOPBACK(&address) || IN6_IS_ADDR_LINKLOCAL(&address)) continue;
        found.insert(address_text(at->ifa_addr));
    }
    return found;
}

}  // namespace zarn
