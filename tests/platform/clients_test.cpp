#include "platform/clients.h"

#include <gtest/gtest.h>

namespace zarn {
namespace {

TEST(Clients, AreAnAddressOrTheWholeNetworkThatACustomerGets) {
    for (const auto& [address, client] : std::vector<std::pair<const char*, const char*>>{
             {"192.0.2.7", "192.0.2.7"},
             {"::ffff:192.0.2.7", "192.0.2.7"},
             {"2001:db8:1:2::99", "2001:db8:1::"},
             {"2001:DB8:1:ffff:1:2:3:4", "2001:db8:1::"},
             {"2001:db8:2::99", "2001:db8:2::"},
             {"fe80::1%eth0", "fe80::"},
             {"?", "?"}})
        EXPECT_EQ(client_at(address), client) << address;
}

}  // namespace
}  // namespace zarn
