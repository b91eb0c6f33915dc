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
    double timeout = 25;  // seconds without a byte, connecting included
    // A longer body is a ValueError "too large". Without a value 16 MiB, or no limit with
    // `on_body`.
    std::optional<uint64_t> max_bytes;
    int redirects = 10;  // 0 makes a redirect a result like any other
    // Refuses hosts with a private, loopback, link-local, reserved or other inner address: for URLs
    // that somebody typed. Judged at the very address that is connected to, on every redirect. Uses
    // no proxy.
    bool public_only = false;
    // Takes the body as it arrives instead of `FetchResult::body`; false ends the transfer, which
    // is no error. What these two throw reaches the caller of fetch().
    std::function<bool(std::string_view piece)> on_body;
    // Sees status and headers of the last answer before its body; false ends the transfer.
    std::function<bool(int status, const Headers& headers)> on_headers;
};

struct FetchResult {
    int status = 0;
    std::string reason;  // "Not Found", as the server words it
    Headers headers;
    std::string body;
    std::string url;  // after redirects
};

struct BlockedAddress : ValueError {
    using ValueError::ValueError;
};

// Only http and https. A whole answer of any status is a result. No answer, or one that breaks off,
// is a ValueError with the reason; a time-out a TimeoutError; an address that `public_only` refuses
// a BlockedAddress.
FetchResult fetch(const std::string& url, const FetchOptions& options = {});

struct UrlParts {
    std::string scheme;  // lower case, as the host
    std::string host;    // without brackets
    std::string path;    // percent-encoded
};
std::optional<UrlParts> parse_url(const std::string& url);  // nothing for what is no absolute URL

// Loopback, private, link-local, shared, reserved, multicast, unspecified, or no address at all. An
// IPv4-mapped IPv6 address counts as its IPv4 form.
bool is_inner_address(const std::string& address);

// True when the name resolves, and to no inner address: what `public_only` will accept, asked ahead
// to refuse early.
bool is_public_host(const std::string& host);

}  // namespace zarn
