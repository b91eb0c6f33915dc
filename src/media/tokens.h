// How pages name one file to their players and viewers: a media token opens it for six hours, for
// the user it was made for; a video id labels it in records of what was played.
#pragma once

#include <optional>
#include <string>

namespace zarn::media {

std::string make_media_token(const std::string& real_path, const std::string& owner);

struct MediaToken {
    std::string path;
    std::string owner;  // "" never fits a signed-in user
};
// Nothing for a forged or old one.
std::optional<MediaToken> read_media_token(const std::string& token);

// 16 hex digits that follow from the path alone, and don't tell it.
std::string media_id(const std::string& real_path);

}  // namespace zarn::media
