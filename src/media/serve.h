// The page that plays one film, and the files behind media tokens, for the players and viewers of all pages.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"

namespace zarn::media {

Response play(const std::string& subpath);    // GET /play/<path:subpath>
Response media(const std::string& token);     // GET /media/<token>: videos play, all else downloads
Response subtitle(const std::string& token);  // GET /subtitle/<token>: always WebVTT
Response preview(const std::string& token);   // GET /preview/<token>: images, sound and PDF

std::string srt_to_vtt(std::string_view text);

}  // namespace zarn::media
