#include "platform/clients.h"

#include <arpa/inet.h>

#include <algorithm>

namespace zarn {

std::string client_at(const std::string& address) {
    constexpr int NETWORK = 48 / 8;  // bytes
    in6_addr bytes;
    if (inet_pton(AF_INET6, address.substr(0, address.find('%')).c_str(), &bytes) != 1)
        return address;
    char text[INET6_ADDRSTRLEN];
    if (IN6_IS_ADDR_V4MAPPED(&bytes))
        return inet_ntop(AF_INET, bytes.s6_addr + 12, text, sizeof text);
    std::fill(bytes.s6_addr + NETWORK, std::end(bytes.s6_addr), 0);
    return inet_ntop(AF_INET6, &bytes, text, sizeof text);
}

}  // namespace zarn
