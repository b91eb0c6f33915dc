// A media token signs the list [path, owner]. The path is in Base64, since JSON has no room for
// names that aren't UTF-8.
#include "media/tokens.h"

#include "core/settings.h"
#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::media {
namespace {

constexpr int MEDIA_TTL = 21600;

constexpr const char* PURPOSE = "zarn-media";

}  // namespace

std::string make_media_token(const std::string& real_path, const std::string& owner) {
    return sign_value(CONFIG.text("secret_key"), PURPOSE, json_array{base64url(real_path), owner});
}

std::optional<MediaToken> read_media_token(const std::string& token) {
    const auto value = open_signed(CONFIG.text("secret_key"), PURPOSE, token, MEDIA_TTL);
    if (!value) return {};
    const auto* items = value->if_array();
    if (!items || items->size() != 2) return MediaToken{};
    const auto path = unbase64url(text_of(items->at(0)));
    return path ? MediaToken{*path, text_of(items->at(1))} : MediaToken{};
}

std::string media_id(const std::string& real_path) {
    return hex(sha256("vid:" + CONFIG.text("secret_key") + "|" + real_path)).substr(0, 16);
}

}  // namespace zarn::media
