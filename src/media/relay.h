// Outside streams, fetched by the panel and served as its own: so they play in browsers whatever
// the source allows, and a TV never learns where they come from.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/http.h"

namespace zarn::media {

Response streaming_hlsr(int idx);                    // GET /streaming/hlsr/<idx>: HLS in a browser
Response streaming_relay(int idx);                   // GET /streaming/relay/<idx>: all else
Response streaming_castr(const std::string& token);  // GET /streaming/castr/<token>: for a TV
Response streaming_check(int idx);                   // GET /streaming/check/<idx>: does it answer?

// An HLS playlist from `base` with every address in it replaced by `rewrite` of the absolute one.
std::string rewritten_playlist(std::string_view text, const std::string& base,
                               const std::function<std::string(const std::string&)>& rewrite);

}  // namespace zarn::media
