// URL streaming: a short list of outside streams that administrators play and cast, off by default.
// A link is known by its place in the list, from 0.
#pragma once

#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn::media {

bool streaming_enabled();
std::optional<Response> streaming_gate();  // 404 while the feature is off

struct StreamLink {
    std::string name;
    std::string url;
};
// 404 where the list has no such place. The addresses on our pages also say which link they mean, and
// find it in another place when the list has changed.
StreamLink stream_link(int idx);
std::string stream_address(const std::string& endpoint, int idx, const StreamLink& link);

Response streaming();                   // GET /streaming: the list
Response streaming_add();               // POST /streaming/add: name url
Response streaming_edit();              // POST /streaming/edit: idx name url
Response streaming_del();               // POST /streaming/del: idx
Response streaming_play(int idx);       // GET /streaming/play/<idx>
Response streaming_cast_mint(int idx);  // POST /streaming/cast/mint/<idx>

}  // namespace zarn::media
