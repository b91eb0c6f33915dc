// Signing in and out.
#pragma once

#include "platform/http.h"

namespace zarn::web {

Response login();   // GET, POST /login
Response logout();  // GET /logout

}  // namespace zarn::web
