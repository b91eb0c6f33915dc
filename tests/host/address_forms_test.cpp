#include "host/address_forms.h"

#include <gtest/gtest.h>

namespace zarn::host {
namespace {

TEST(AddressForms, TellNamesAddressesAndNetworksApart) {
    const std::string label(63, 'a');
    struct Case {
        std::string text;
        bool host, ip, cidr;
        int family;  // 0: neither an address nor a network
    };
    for (const Case& c : std::vector<Case>{
             {"a.bc", true, false, false, 0},
             {" Time.Example.ORG ", true, false, false, 0},
             {label + "." + label, true, false, false, 0},
             {label + "a.org", false, false, false, 0},
             {"localhost", false, false, false, 0},
             {"a.org.", false, false, false, 0},
             {"-a.org", false, false, false, 0},
             {"a_b.org", false, false, false, 0},
             {"a..org", false, false, false, 0},
             {"a.b2", false, false, false, 0},
             {"", false, false, false, 0},
             {"?", false, false, false, 0},
             {"192.168.1.1", true, true, false, 4},
             {"192.168.01.1", false, false, false, 0},
             {"192.168.1.50/24", false, false, true, 4},
             {"192.168.1.50/255.255.255.0", false, false, true, 4},
             {"192.168.1.50/0.0.0.255", false, false, true, 4},
             {"192.168.1.50/255.0.255.0", false, false, false, 0},
             {"192.168.1.50/33", false, false, false, 0},
             {"192.168.1.50/", false, false, false, 0},
             {"fe80::1", true, true, false, 6},
             {"::ffff:10.0.0.1", true, true, false, 6},
             {"2001:db8::1/64", false, false, true, 6},
             {"2001:db8::1/129", false, false, false, 0},
             // What stands behind the "%" is written into files of the host.
             {"fe80::1%eth0.5", true, true, false, 6},
             {"fe80::1%a\n    up id", false, false, false, 0},
             {"fe80::1%", false, false, false, 0},
             {"fe80::1%sixteen-letters-", false, false, false, 0},
             {"10.0.0.1%eth0", false, false, false, 0},
             {std::string("10.0.0.1\0x", 10), false, false, false, 0},
         }) {
        EXPECT_EQ(valid_host_or_ip(c.text), c.host) << c.text;
        EXPECT_EQ(is_ip(c.text), c.ip) << c.text;
        const auto typed = parse_address(c.text);
        EXPECT_EQ(typed && typed->has_prefix, c.cidr) << c.text;
        EXPECT_EQ(addr_family(c.text).value_or(0), c.family) << c.text;
    }
}

TEST(AddressForms, FirewallEntriesHaveOneForm) {
    for (const auto& [typed, stored] : std::vector<std::pair<std::string, std::string>>{
             {" 10.1.2.3/8 ", "10.0.0.0/8"},
             {"203.0.113.10", "203.0.113.10/32"},
             {"192.0.2.7/255.255.255.0", "192.0.2.0/24"},
             {"2001:DB8:0:0:0:0:0:1", "2001:db8::1/128"},
             {"2001:db8:1:2:3::/49", "2001:db8:1::/49"},
             {"0.0.0.0/0", ""},
             {"8.8.8.8/0", ""},
             {"0.1.2.3/8", ""},
             {"::", ""},
             {"::1/64", ""},
             {"box.example", ""},
             {"", ""},
             {std::string(44, '1'), ""},
         })
        EXPECT_EQ(fw_normalize(typed).value_or(""), stored) << typed;
}

}  // namespace
}  // namespace zarn::host
