// Ways out of the storage for one file. A timed link opens it to whoever holds the link, until it
// expires. Nothing about a link is stored: it carries the path, whose tenant's it was and the time it
// was made, sealed with a key that follows from the settings. How long links live is judged when they
// are used.
#pragma once

#include <cstdint>
#include <string>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::files {

int64_t dl_link_ttl();    // seconds, at least an hour
json dl_hours_display();  // as configured, for the settings page: 24 or 1.5

Response download(const std::string& subpath);  // GET /download/<path:subpath>
Response make_link();                           // POST /link
Response dl(const std::string& token);          // GET /dl/<token>

}  // namespace zarn::files
