// The host's own addresses, as its links to itself need them.
#pragma once

#include <set>
#include <string>

namespace zarn {

std::string primary_ipv4();  // of the interface with the default route; "" without one
std::set<std::string> global_ipv6_addrs();  // compressed, lower case

}  // namespace zarn
