// The address of the box: how it is reached now, and changing it without the fear of locking
// oneself out. A change takes effect at once and reverts by itself unless its token comes back
// within NET_REVERT_SECS, which only happens when the box can still be reached.
#pragma once

#include <string>
#include <vector>

#include "platform/http.h"

namespace zarn::host {

constexpr const char* NET_CONF = "/etc/network/interfaces";
constexpr const char* NET_BAK = "/etc/network/interfaces.zarnbak";
constexpr const char* RESOLV_CONF = "/etc/resolv.conf";
constexpr const char* RESOLV_BAK = "/etc/resolv.conf.zarnbak";
constexpr int NET_REVERT_SECS = 90;

struct NetStatus {
    std::string iface;     // of the default route, else the first one
    std::string ip;        // "192.168.1.50/24"; "" without an IPv4 address
    std::string gateway;   // "" without one
    std::string mode;      // "static" or "dhcp"
    std::string dns;       // at most three resolvers, a blank between them
    bool pending = false;  // a change waits for its confirmation
    bool lasting = true;   // false: a restart may end it, no file names this card
};
NetStatus net_status();
bool net_change_pending();
std::string net_primary_iface();

// The host's own IPv6 addresses and gateways, each with one of the two. Nobody announces them, so they are
// gone for good where something takes them away.
struct FixedIpv6 {
    std::string iface;
    std::string address;  // "fd77::2/64"
    std::string gateway;
};
std::vector<FixedIpv6> fixed_ipv6();

// What is written into the host's files: check it first.
struct NetConfig {
    std::string iface;
    std::string mode;  // "static" or "dhcp", which needs nothing of the rest
    std::string cidr;  // "192.168.1.50/24"
    std::string gateway;
    std::string dns;  // a blank between them
};
std::string net_render(const NetConfig& config);  // the text of NET_CONF

// Returns the token for net_confirm, before the network restarts; throws a ValueError when nothing
// has changed. A change that still waits for its confirmation is replaced: reverting always leads
// back to what was confirmed last.
std::string net_apply_with_deadman(const NetConfig& config);
// What the timer does. False for a change that is over; an OsError when the files can't be written.
bool net_revert(const std::string& token);
// False for a change that is over, and as long as the old address still answers.
bool net_confirm(const std::string& token);

Response net_confirm_route();  // GET /net/confirm, without signing in

void net_restore_on_boot();  // reverts a change that the panel's end has left unconfirmed

}  // namespace zarn::host
