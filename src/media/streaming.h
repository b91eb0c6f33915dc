// URL streaming: a short list of outside streams that an administrator shares, off by default.
#pragma once

#include <optional>

#include "platform/http.h"

namespace zarn::media {

bool streaming_enabled();
std::optional<Response> streaming_gate();  // 404 while the feature is off

}  // namespace zarn::media
