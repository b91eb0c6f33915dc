// Casting to a TV, as far as pages need to know about it.
#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::media {

std::string cast_app_id();  // of the receiver application that TVs load
json cast_last();           // the signed-in user's last cast; null when there is none

}  // namespace zarn::media
