// Signing in and out.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response login();   // GET, POST /login
Response logout();  // GET /logout

// The form's user name, trimmed. Whoever isn't signed in may type anything there, and the log and
// the table of failures keep it: no more than any user's name needs.
std::string typed_username();

}  // namespace zarn::web
