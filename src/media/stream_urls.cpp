#include "media/stream_urls.h"

#include "core/settings.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/fetch.h"
#include "platform/http.h"
#include "platform/text.h"

namespace zarn::media {
namespace {

constexpr int STREAM_REF_TTL = 21600;

std::string stream_key() {
    return sha256("zarn-stream:" + CONFIG.text("secret_key"));
}

}  // namespace

StreamKind stream_kind(const std::string& url) {
    const std::string path = lower(url.substr(0, url.find_first_of("?#")));
    if (path.ends_with(".ts")) return {"ts", "video/mp2t"};
    if (path.ends_with(".m3u8")) return {"hls", "application/vnd.apple.mpegurl"};
    const std::string type = guess_type(base_name(path));
    return {"direct", type.empty() ? "video/mp4" : type};
}

std::string stream_ref(const std::string& url) {
    return fernet_seal(stream_key(), url);
}

std::optional<std::string> stream_deref(const std::string& token) {
    const auto opened = fernet_open(stream_key(), token);
    if (!opened) return {};
    // Whoever sets the clock back goes on watching.
    if (std::abs(int64_t(now()) - opened->made) > STREAM_REF_TTL) return {};
    return opened->text;
}

bool host_ok(const std::string& base, const std::string& target) {
    const auto ours = parse_url(base), other = parse_url(target);
    return ours && other && (other->scheme == "http" || other->scheme == "https") &&
           other->scheme == ours->scheme && other->place == ours->place;
}

std::optional<std::string> relay_target(const std::string& base) {
    const std::string reference = request().query.get("r");
    if (reference.empty()) return base;
    const auto target = stream_deref(reference);
    return target && host_ok(base, *target) ? target : std::nullopt;
}

}  // namespace zarn::media
