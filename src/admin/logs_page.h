// The end of the panel's own log, for administrators.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::admin {

// The last lines of a text file, without reading more than its end; "" for one that can't be read.
std::string tail_log(const std::string& path, size_t max_bytes = 262144, size_t max_lines = 500);

Response logs_page();   // GET /logs
Response logs_purge();  // POST /logs/purge

}  // namespace zarn::admin
