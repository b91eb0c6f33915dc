// Outgoing HTTP. Certificates are always verified; a server that falls silent is given up on.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn {

struct FetchOptions {
    Headers headers;
    double timeout = 25;  // seconds without a byte, connecting included
    // Seconds for the whole answer, or for its head where a FetchStream reads the rest: a server
    // that sends a byte now and then is never silent. Nothing: as long as it takes.
    std::optional<double> patience;
    // Bytes a second, on average once a minute has passed. Nothing: as slow as it likes.
    std::optional<double> least_speed;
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

// The last answer points to something else than http and https.
struct RefusedRedirect : ValueError {
    explicit RefusedRedirect(int status)
        : ValueError("disallowed redirect scheme"), status(status) {}
    int status;
};

// Only http and https. A whole answer of any status is a result. No answer, or one that breaks off,
// is a ValueError with the reason; a time-out a TimeoutError; an address that `public_only` refuses
// a BlockedAddress.
FetchResult fetch(const std::string& url, const FetchOptions& options = {});

// The same for a body that may be endless: it comes at the pace of its reader, and what isn't asked
// for waits at the server. Holds one piece of it in memory.
class FetchStream {
  public:
    // Returns when status and headers are there. `on_body` isn't used.
    explicit FetchStream(const std::string& url, FetchOptions options = {});
    ~FetchStream();  // closes the connection
    const FetchResult& head() const;
    // The next 64 KiB, or less when they take longer than a moment; valid until the next call.
    // Nothing at the end, nor when `wanted`, asked a few times a second, says no.
    std::string_view read(const std::function<bool()>& wanted);

  private:
    struct State;
    std::unique_ptr<State> state_;
};

// An address that somebody typed, cut in one place: what is judged must be what is asked for.
struct UrlParts {
    std::string scheme;  // lower case, as the host
    std::string host;    // without brackets
    std::string place;   // "user@Name:8443", as it was written
    std::string path;    // percent-encoded
};
// Nothing for what is no absolute URL with a host.
std::optional<UrlParts> parse_url(const std::string& url);
// What a link in the document at `base` leads to; nothing for links such as "data:...".
std::optional<std::string> resolve_url(const std::string& base, const std::string& link);

// Loopback, private, link-local, shared, reserved, multicast, unspecified, or no address at all. An
// IPv4-mapped IPv6 address counts as its IPv4 form.
bool is_inner_address(const std::string& address);

// True when the name resolves, and to no inner address: what `public_only` will accept, asked ahead
// to refuse early.
bool is_public_host(const std::string& host);

}  // namespace zarn
