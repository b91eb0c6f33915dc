#include "platform/addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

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

// The interface of the first default route in the kernel's table; "" for none.
std::string default_interface() {
    if (!exists("/proc/net/route")) return "";
    for (const auto& line : split(read_file("/proc/net/route"), "\n")) {
        const auto fields = split_words(line);
        if (fields.size() > 7 && fields[1] == "00000000" && fields[7] == "00000000")
            return fields[0];
    }
    return "";
}

}  // namespace

std::string primary_ipv4() {
    const std::string wanted = default_interface();
    const Addresses addresses = all_addresses();
    for (auto at = addresses.get(); at; at = at->ifa_next) {
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET || (at->ifa_flags & IFF_LOOPBACK))
            continue;
        if (!wanted.empty() && wanted != at->ifa_name) continue;
        char text[INET_ADDRSTRLEN];
        return inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in*>(at->ifa_addr)->sin_addr, text,
                         sizeof text);
    }
    return "";
}

std::set<std::string> global_ipv6_addrs() {
    std::set<std::string> found;
    const Addresses addresses = all_addresses();
    for (auto at = addresses.get(); at; at = at->ifa_next) {
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET6) continue;
        const in6_addr& address = reinterpret_cast<sockaddr_in6*>(at->ifa_addr)->sin6_addr;
        if (IN6_IS_ADDR_LOOPBACK(&address) || IN6_IS_ADDR_LINKLOCAL(&address)) continue;
        char text[INET6_ADDRSTRLEN];
        found.insert(inet_ntop(AF_INET6, &address, text, sizeof text));
    }
    return found;
}

}  // namespace zarn
