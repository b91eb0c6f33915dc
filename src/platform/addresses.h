// The host's own addresses, as its links to itself need them.
#pragma once

#include <sys/socket.h>

#include <set>
#include <string>

namespace zarn {

std::string address_text(const sockaddr* address);  // without its port

// How this host reaches others over IPv4; both "" without a default route.
struct DefaultRoute {
    std::string interface;
    std::string gateway;
};
DefaultRoute default_route();
std::string first_card();  // the first that has its cable, else the first; "" for none
// Its first one, "192.168.1.50/24"; or "". Without a name, that of any but the loopback.
std::string interface_ipv4(const std::string& interface);

std::string primary_ipv4();          // of the interface with the default route; "" without one
std::set<std::string> ipv4_addrs();  // of every interface but the loopback
std::set<std::string> global_ipv6_addrs();  // compressed, lower case

}  // namespace zarn
