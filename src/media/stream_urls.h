// The addresses of outside streams: what kind each is, and how the addresses inside a playlist
// travel through the panel. A client never names an address itself: it gives back a reference that
// the panel has made, and only for the link's own server.
#pragma once

#include <optional>
#include <string>

namespace zarn::media {

struct StreamKind {
    std::string kind;  // "ts", "hls" or "direct"
    std::string mime;
};
StreamKind stream_kind(const std::string& url);

std::string stream_ref(const std::string& url);  // valid for six hours
std::optional<std::string> stream_deref(const std::string& token);

bool host_ok(const std::string& base, const std::string& target);  // the same scheme, host and port

// What a request for the link `base` wants: the link itself, or the reference in its query field
// "r". Nothing for a reference that isn't ours, too old, or for another server.
std::optional<std::string> relay_target(const std::string& base);

}  // namespace zarn::media
