// IPv6 for the whole host, on or off, now and after every start. Nothing is touched before an
// administrator has used the switch for the first time.
#pragma once

#include <string>

namespace zarn::host {

constexpr const char* IPV6_SYSCTL = "/etc/sysctl.d/99-zarnstorage-ipv6.conf";
constexpr const char* IPV6_MODPROBE = "/etc/modprobe.d/99-zarnstorage-ipv6.conf";

bool ipv6_enabled();   // the switch; what is, until somebody has used it
bool ipv6_stack_up();  // what is: the host has a global address, whatever the switch says

// Stores the switch and applies it, or throws a ValueError with the reason, in the user's language.
// Refuses to cut off whoever asks, from `admin_ip`, and a box that has no IPv4 address.
void set_ipv6_enabled(bool enable, const std::string& admin_ip = "");

void apply_ipv6_state();
void apply_ipv6_state_at_boot();

}  // namespace zarn::host
