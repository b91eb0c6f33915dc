// The update page, on which an administrator installs a release and follows it through the restart,
// or puts it off.
#pragma once

#include "platform/http.h"

namespace zarn::update {

Response update_page();    // GET /update
Response update_skip();    // POST /update/skip
Response update_apply();   // POST /update/apply
Response update_status();  // GET /update/status

}  // namespace zarn::update
