#include "platform/fetch.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/addresses.h"
#include "platform/clock.h"
#include "platform/curl.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr size_t PIECE = 64 << 10;  // of a body that is read in steps

// --- Inner addresses ---

// Networks that are nobody's public servers, and the parts of them that are. The last three leave
// only 2000::/3 of IPv6.
constexpr std::string_view INNER[] = {
    "0.0.0.0/8",       "10.0.0.0/8",     "100.64.0.0/10", "127.0.0.0/8",    "169.254.0.0/16",
    "172.16.0.0/12",   "192.0.0.0/24",   "192.0.2.0/24",  "192.168.0.0/16", "198.18.0.0/15",
    "198.51.100.0/24", "203.0.113.0/24", "224.0.0.0/4",   "240.0.0.0/4",    "2001::/23",
    "2001:db8::/32",   "2002::/16",      "3fff::/20",     "::/3",           "4000::/2",
    "8000::/1"};
constexpr std::string_view PUBLIC_PARTS[] = {"192.0.0.9/32",  "192.0.0.10/32", "2001:1::1/128",
                                             "2001:1::2/128", "2001:3::/32",   "2001:4:112::/48",
                                             "2001:20::/28",  "2001:30::/28"};

// The bytes of an address, 4 or 16 of them; none for a text that is no address.
std::string address_bytes(const std::string& address) {
    char bytes[16];
    if (inet_pton(AF_INET, address.c_str(), bytes) == 1) return std::string(bytes, 4);
    std::string without_zone = address.substr(0, address.find('%'));
    if (inet_pton(AF_INET6, without_zone.c_str(), bytes) != 1) return "";
    std::string all(bytes, 16);
    static const std::string MAPPED("\0\0\0\0\0\0\0\0\0\0\xff\xff", 12);
    return all.starts_with(MAPPED) ? all.substr(12) : all;
}

bool lies_in(const std::string& address, std::string_view network) {
    size_t slash = network.find('/');
    auto start = address_bytes(std::string(network.substr(0, slash)));
    if (start.size() != address.size()) return false;
    int bits = int(parse_int(network.substr(slash + 1)).value());
    for (size_t i = 0; bits > 0; i++, bits -= 8)
        if (uint8_t(start[i] ^ address[i]) >> std::max(0, 8 - bits)) return false;
    return true;
}

// A proxy would ask itself.
bool is_this_host(const std::string& host) {
    const std::string address = address_bytes(host);
    return host == "localhost" || (address.size() == 4 && address[0] == 127) || host == "::1";
}

std::vector<std::string> addresses_of(const std::string& host) {
    addrinfo* found = nullptr;
    addrinfo wanted{.ai_socktype = SOCK_STREAM};  // of every family, whatever this host has
    if (int error = getaddrinfo(host.c_str(), nullptr, &wanted, &found); error != 0)
        throw ValueError(gai_strerror(error));
    std::vector<std::string> addresses;
    for (auto* item = found; item; item = item->ai_next)
        addresses.push_back(address_text(item->ai_addr));
    freeaddrinfo(found);
    return addresses;
}

// --- URLs ---

class Url {
  public:
    explicit Url(const std::string& text) { follow(text); }
    // Takes an absolute URL or one relative to this.
    void follow(const std::string& text) {
        auto code = curl_url_set(url_.get(), CURLUPART_URL, text.c_str(),
                                 CURLU_URLENCODE | CURLU_NON_SUPPORT_SCHEME);
        if (code != CURLUE_OK) throw ValueError(curl_url_strerror(code));
    }
    std::string part(CURLUPart part, unsigned flags = 0) const {
        char* text = nullptr;
        if (curl_url_get(url_.get(), part, &text, flags) != CURLUE_OK) return "";
        std::string result = text;
        curl_free(text);
        return result;
    }
    std::string text() const { return part(CURLUPART_URL); }
    std::string host() const {
        const Utf8Names names;
        auto host = part(CURLUPART_HOST, CURLU_PUNYCODE);
        return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
    }
    bool is_web() const {
        auto scheme = part(CURLUPART_SCHEME);
        return scheme == "http" || scheme == "https";
    }

  private:
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url_{curl_url(), curl_url_cleanup};
};

// --- One request, its redirects and its answer ---

class Exchange {
  public:
    Exchange(const Url& url, const FetchOptions& options)
        : options_(options), transfer_(options.timeout) {
        transfer_.set(CURLOPT_URL, url.text());
        transfer_.set(CURLOPT_PROTOCOLS_STR, "http,https");
        transfer_.set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
        transfer_.set(CURLOPT_FOLLOWLOCATION, long(options.redirects > 0));
        transfer_.set(CURLOPT_MAXREDIRS, long(options.redirects));
        transfer_.set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
        transfer_.set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        for (auto& [name, value] : options.headers.fields())
            headers_.add(value.empty() ? name + ";" : name + ": " + value);
        transfer_.set(CURLOPT_HTTPHEADER, headers_.get());
        transfer_.set(CURLOPT_HEADERFUNCTION, &Exchange::on_header);
        transfer_.set(CURLOPT_HEADERDATA, this);
        transfer_.set(CURLOPT_WRITEFUNCTION, &Exchange::on_piece);
        transfer_.set(CURLOPT_WRITEDATA, this);
        if (options.public_only || is_this_host(url.host())) transfer_.set(CURLOPT_PROXY, "");
        if (!options.public_only) return;
        transfer_.set(CURLOPT_OPENSOCKETFUNCTION, &Exchange::open_public_socket);
        transfer_.set(CURLOPT_OPENSOCKETDATA, this);
    }

    const FetchResult& head() {
        if (!has_head_) go_on([this] { return has_head_ || is_late(); });
        if (!has_head_) throw TimeoutError("timed out");
        return result_;
    }
    FetchResult all() {
        go_on([this] { return is_late(); });
        if (!over_) throw TimeoutError("timed out");
        return std::move(result_);
    }
    // Receives until `enough` or to the end.
    void go_on(const std::function<bool()>& enough) {
        if (over_) return;
        const auto code = transfer_.run_until(enough);
        over_ = code.has_value();
        if (!over_ || *code == CURLE_OK || ended_) return;
        if (blocked_) throw BlockedAddress("host resolves to a disallowed address");
        if (*code == CURLE_UNSUPPORTED_PROTOCOL) throw RefusedRedirect(result_.status);
        throw ValueError(*code == CURLE_TOO_MANY_REDIRECTS ? "too many redirects"
                                                           : transfer_.reason(*code));
    }

  private:
    bool is_late() const {
        constexpr double START = 60;  // for its look-ups and a slow first piece
        const double seconds = steady_now() - begun_;
        if (options_.patience && seconds > *options_.patience) return true;
        return options_.least_speed && seconds > START + double(received_) / *options_.least_speed;
    }

    static size_t on_header(char* data, size_t, size_t size, void* self) {
        auto& exchange = *static_cast<Exchange*>(self);
        return exchange.transfer_.guard([&] { return exchange.header({data, size}); }) ? size : 0;
    }
    static size_t on_piece(char* data, size_t, size_t size, void* self) {
        auto& exchange = *static_cast<Exchange*>(self);
        if (!exchange.transfer_.guard([&] { return exchange.piece({data, size}); })) return 0;
        exchange.transfer_.rest_if_enough();
        return size;
    }
    static curl_socket_t open_public_socket(void* self, curlsocktype use, curl_sockaddr* address) {
        if (is_inner_address(address_text(&address->addr))) {
            static_cast<Exchange*>(self)->blocked_ = true;
            return CURL_SOCKET_BAD;
        }
        return open_socket(nullptr, use, address);
    }

    // Also sees interim answers (1xx), which a final one follows, and trailers behind the body.
    bool header(std::string_view line) {
        while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with("HTTP/")) {
            size_t blank = line.find(' ');
            result_.status =
                int(parse_int(line.substr(std::min(blank, line.size()), 4)).value_or(0));
            result_.reason = trim(line.substr(std::min(blank + 4, line.size())));
            result_.headers = {};
            in_head_ = true;
        } else if (in_head_ && line.empty()) {
            in_head_ = false;
            return result_.status < 200 || head_done();
        } else if (size_t colon = line.find(':'); in_head_ && colon != line.npos && colon > 0) {
            result_.headers.add(std::string(line.substr(0, colon)), trim(line.substr(colon + 1)));
        }
        return true;
    }

    bool head_done() {
        const bool goes_on = result_.status / 100 == 3 && !result_.headers.get("Location").empty();
        if (options_.redirects > 0 && goes_on) return true;
        has_head_ = true;
        result_.url = transfer_.url();
        if (auto length = parse_int(result_.headers.get("Content-Length")))
            check_size(uint64_t(std::max(*length, int64_t(0))));
        return !options_.on_headers || options_.on_headers(result_.status, result_.headers) ||
               end();
    }

    bool piece(std::string_view bytes) {
        received_ += bytes.size();
        check_size(received_);
        if (options_.on_body) return options_.on_body(bytes) || end();
        result_.body += bytes;
        return true;
    }

    void check_size(uint64_t size) const {
        uint64_t most = options_.max_bytes.value_or(options_.on_body ? UINT64_MAX : 16 << 20);
        if (size > most) throw ValueError("too large");
    }

    bool end() {
        ended_ = true;
        return false;
    }

    const FetchOptions options_;
    const double begun_ = steady_now();
    Transfer transfer_;
    CurlList headers_;
    FetchResult result_;
    uint64_t received_ = 0;
    bool in_head_ = false;
    bool has_head_ = false;
    bool over_ = false;
    bool ended_ = false;  // by us, on purpose
    bool blocked_ = false;
};

// The answer's head is there, its body still to come.
std::unique_ptr<Exchange> begin(const std::string& address, const FetchOptions& options) {
    const Url url(address);
    if (!url.is_web()) throw ValueError("only http and https URLs can be fetched");
    // One inner address refuses the whole host, even if another one would answer first.
    if (options.public_only && std::ranges::any_of(addresses_of(url.host()), is_inner_address))
        throw BlockedAddress("host resolves to a disallowed address");
    auto exchange = std::make_unique<Exchange>(url, options);
    exchange->head();
    return exchange;
}

}  // namespace

std::optional<UrlParts> parse_url(const std::string& text) try {
    // libcurl would take "path" for the host of "http:///path" and "http:/path".
    const size_t scheme = text.find("://");
    if (scheme == text.npos || text.substr(scheme).starts_with(":///")) return {};
    const Url url(text);
    const std::string host = lower(url.host()), user = url.part(CURLUPART_USER);
    if (host.empty()) return {};
    const std::string password = url.part(CURLUPART_PASSWORD), port = url.part(CURLUPART_PORT);
    std::string place = user + (password.empty() ? "" : ":" + password);
    if (!place.empty()) place += '@';
    place += url.part(CURLUPART_HOST) + (port.empty() ? "" : ":" + port);
    return UrlParts{url.part(CURLUPART_SCHEME), host, place, url.part(CURLUPART_PATH)};
} catch (const ValueError&) {
    return {};
}

bool is_inner_address(const std::string& address) {
    auto bytes = address_bytes(address);
    if (bytes.empty()) return true;
    auto holds_it = [&](std::string_view network) { return lies_in(bytes, network); };
    return std::ranges::none_of(PUBLIC_PARTS, holds_it) && std::ranges::any_of(INNER, holds_it);
}

bool is_public_host(const std::string& host) {
    try {
        return std::ranges::none_of(addresses_of(host), is_inner_address);
    } catch (const ValueError&) {
        return false;
    }
}

std::optional<std::string> resolve_url(const std::string& base, const std::string& link) try {
    Url url(base);
    url.follow(link);
    return url.text();
} catch (const ValueError&) {
    return {};
}

FetchResult fetch(const std::string& url, const FetchOptions& options) {
    return begin(url, options)->all();
}

struct FetchStream::State {
    std::string piece;
    bool was_read = false;
    std::unique_ptr<Exchange> exchange;
};

FetchStream::FetchStream(const std::string& url, FetchOptions options)
    : state_(std::make_unique<State>()) {
    state_->piece.reserve(PIECE);
    options.on_body = [&piece = state_->piece](std::string_view bytes) {
        piece += bytes;
        return true;
    };
    state_->exchange = begin(url, options);
}
FetchStream::~FetchStream() = default;

const FetchResult& FetchStream::head() const {
    return state_->exchange->head();
}

std::string_view FetchStream::read(const std::function<bool()>& wanted) {
    std::string& piece = state_->piece;
    if (std::exchange(state_->was_read, true)) piece.clear();
    const double moment = steady_now() + 0.25;
    bool go_on = true;
    state_->exchange->go_on([&] {
        // One more read has to fit in.
        const bool full = piece.size() > PIECE - CURL_MAX_WRITE_SIZE;
        return full || (!piece.empty() && steady_now() > moment) || !(go_on = wanted());
    });
    return go_on ? std::string_view(piece) : std::string_view();
}

}  // namespace zarn
