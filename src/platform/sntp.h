// The time of other machines: one SNTP request, and the servers that openntpd is told to ask.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zarn {

struct NtpOptions {
    std::chrono::milliseconds timeout = std::chrono::seconds(5);  // for each address of the host
    int port = 123;
    // Any server that echoes the request will do. Its time may be none: only that it came counts.
    bool only_reachable = false;
};

// The server's time in whole seconds since the epoch, from the first of its addresses that gives a
// sound answer; nothing when none does or the name leads nowhere.
std::optional<int64_t> ntp_time(const std::string& host, const NtpOptions& options = {});

// The hosts in an openntpd configuration, in its order and with its duplicates; a public pool when
// it names none or can't be read.
std::vector<std::string> configured_servers(const std::string& file);

}  // namespace zarn
