// What people may type where the host wants a name, an address or a network.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zarn::host {

// An address, alone or with the length or mask of its network: "10.1.2.3/8", "fe80::1%eth0".
struct TypedAddress {
    int family = 0;       // 4 or 6
    std::string address;  // in its standard text, without a zone
    std::string network;  // the same without its host bits
    int prefix = 0;       // all bits when none was typed
    bool has_prefix = false;
};
std::optional<TypedAddress> parse_address(std::string_view text);

bool is_ip(std::string_view text);                      // one plain address
std::optional<int> addr_family(std::string_view text);  // 4 or 6, of an address or a network
bool valid_hostname(std::string_view name);  // with a dot; white space around it doesn't count
bool valid_host_or_ip(std::string_view text);

// An entry of the firewall's list as it is stored, "10.0.0.0/8"; nothing for what is no network, or
// stands for everybody.
std::optional<std::string> fw_normalize(std::string_view entry);

}  // namespace zarn::host
