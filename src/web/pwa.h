// What machines and browsers fetch on their own: the health check and the installable web app.
#pragma once

#include "platform/http.h"

namespace zarn::web {

Response healthz();         // GET /healthz
Response manifest();        // GET /manifest.webmanifest
Response service_worker();  // GET /sw.js

}  // namespace zarn::web
