// A page for one film, with the subtitles of its folder.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::media {

Response play(const std::string& subpath);  // GET /play/<path:subpath>

}  // namespace zarn::media
