// Every request that changes something carries the random token of its own session.
#pragma once

#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn::web {

std::string csrf_token();  // the session's token, made on first use
void require_get_csrf();   // for the GET links that change something: the query carries the token
std::optional<Response> csrf_protect();  // request hook: 400 without the token

}  // namespace zarn::web
