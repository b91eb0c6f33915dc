// The file browser: one folder of the storage, or what a search below it finds.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::files {

Response browse(const std::string& subpath);  // GET /browse/<path:subpath>

}  // namespace zarn::files
