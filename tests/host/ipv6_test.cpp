/*
 * Switches IPv6 off and on in the running kernel and its configuration files, and checks that the
 * boot variant leaves the kernel alone while the host has no IPv4 address, whereas the direct call
 * goes ahead.
 */
#include "host/ipv6.h"

#include <gtest/gtest.h>

#include "core/settings.h"
#include "platform/files.h"
#include "platform/process.h"

namespace zarn::host {
namespace {

std::string all_off() {
    return read_file("/proc/sys/net/ipv6/conf/all/disable_ipv6");
}

TEST(Ipv6, IsSwitchedNowAndForTheNextStartButNeverTheOnlyWayIn) {
    if (!exists("/proc/sys/net/ipv6")) GTEST_SKIP() << "this kernel has no IPv6";
    // A host without IPv4: the address that its containers see leads nobody to it.
    run({"ip", "link", "del", "eth7"});
    run({"sh", "-ec",
         "ip link add eth7 type veth peer name eth8; ip link add bridge7 type bridge\n"
         "ip addr add 172.17.0.1/16 dev bridge7; ip link set bridge7 up"});
    make_folders(parent_path(IPV6_MODPROBE));
    const std::string before = all_off();
    apply_ipv6_state_at_boot();
    EXPECT_FALSE(exists(IPV6_SYSCTL)) << "nobody has used the switch";

    // With this address on lo the host does have IPv6, so the false expected below can come from
    // the setting alone.
    run({"ip", "addr", "add", "2001:db8::5/128", "dev", "lo"});
    CONFIG.set("ipv6_enabled", false);
    EXPECT_FALSE(ipv6_enabled()) << "what somebody has chosen counts, not what the host has";
    apply_ipv6_state_at_boot();
    EXPECT_EQ(all_off(), before) << "there is no IPv4 address";

    apply_ipv6_state();
    EXPECT_EQ(all_off(), "1\n");
    EXPECT_NE(read_file(IPV6_SYSCTL).find("\nnet.ipv6.conf.lo.disable_ipv6 = 1\n"),
              std::string::npos);
    EXPECT_TRUE(read_file(IPV6_MODPROBE).ends_with("\noptions ipv6 disable=1\n"));

    CONFIG.set("ipv6_enabled", true);
    apply_ipv6_state();
    EXPECT_EQ(all_off(), "0\n");
    EXPECT_FALSE(exists(IPV6_MODPROBE));
    // CONFIG outlives this test, so a choice left in it would count for whatever runs next in the
    // process.
    CONFIG.remove("ipv6_enabled");
    run({"ip", "link", "del", "bridge7"});
}

}  // namespace
}  // namespace zarn::host
