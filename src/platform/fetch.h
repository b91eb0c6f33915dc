// Outgoing HTTP. Certificates are always verified; a server that falls silent is given up on.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn {

struct FetchOptions {
    std::string method = "GET";
    Headers headers;
    std::string body;
    double timeout = 25;                // seconds without a byte, connecting included
    uint64_t max_bytes = 16 << 20;      // more is a ValueError "too large"
    int redirects = 10;
    // Refuses private, loopback, link-local, reserved and other inner addresses: for URLs that
    // somebody typed. Judged at the very address that is connected to, on every redirect.
    bool public_only = false;
    // Takes the body as it arrives instead of `FetchResult::body`; false ends the transfer.
    std::function<bool(std::string_view piece)> on_body;
    // Sees status and headers before the body; false ends the transfer.
    std::function<bool(int status, const Headers& headers)> on_headers;
};

struct FetchResult {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url;  // after redirects
};

struct BlockedAddress : ValueError {
    using ValueError::ValueError;
};

// An answer of any status is a result. No answer is a ValueError with the reason; a time-out a
// TimeoutError; an address that `public_only` refuses a BlockedAddress.
FetchResult fetch(const std::string& url, const FetchOptions& options = {});

// Loopback, private, link-local, shared, reserved, multicast, unspecified; an IPv4-mapped IPv6
// address counts as its IPv4 form.
bool is_inner_address(const std::string& address);

}  // namespace zarn
