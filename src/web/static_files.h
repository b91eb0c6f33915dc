// The logo, icons, fonts and player libraries that lie beside the program.
#pragma once

#include "platform/http.h"

namespace zarn::web {

Response static_file(const std::string& filename);  // GET /static/<path:filename>

}  // namespace zarn::web
