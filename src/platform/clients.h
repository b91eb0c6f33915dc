// Who counts as one client wherever attempts, connections or turns are limited: an IPv4 address, or the
// /48 around an IPv6 one, since a single customer may hold all of it.
#pragma once

#include <string>

namespace zarn {

// "192.0.2.7" or "2001:db8:7::"; also fit for the name of a file. What is no address stands for itself.
std::string client_at(const std::string& address);

}  // namespace zarn
