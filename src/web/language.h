// The switch between languages.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response set_lang(const std::string& code);  // GET /lang/<code>

}  // namespace zarn::web
