// A forgotten password: a link by mail, good for an hour and one use. What the answers say, and how
// long they take, doesn't tell which names exist.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response forgot();                             // GET, POST /forgot
Response reset_web(const std::string& token);  // GET, POST /reset/<token>

}  // namespace zarn::web
