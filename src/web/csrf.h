// Every request that changes something carries the random token of its own session.
#pragma once

#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn::web {

std::string csrf_token();  // the session's token, made on first use
void require_get_csrf();   // for the GET links that change something: the query carries the token
// Request hook, before all others: what another site's page sends ends here. Any answer with a session
// would sign its reader out, and a wrong password would count against him.
std::optional<Response> refuse_other_sites();
std::optional<Response> csrf_protect();  // request hook: 400 without the token

}  // namespace zarn::web
