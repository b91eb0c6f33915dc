#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::files {

// The absolute address of a page for people without an account, "dl" or "up_page": on the public
// download host while that is on, else where the panel itself is reached.
std::string guest_url(const std::string& endpoint, const Values& values);

}  // namespace zarn::files
