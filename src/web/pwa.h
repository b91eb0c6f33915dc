// What machines and browsers fetch on their own: the health check, the installable web app, and the logo,
// icons, fonts and player libraries that lie beside the program.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response healthz();                                 // GET /healthz
Response manifest();                                // GET /manifest.webmanifest
Response service_worker();                          // GET /sw.js
Response static_file(const std::string& filename);  // GET /static/<path:filename>

}  // namespace zarn::web
