// What the scripts of the pages are told, as JSON: 200, or 400 where something was refused.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

// {"ok": ..., "msg": ...} and more.
Response told(bool ok, const std::string& msg, int status = 0, const json_object& more = {});
Response refused(const std::string& error, int status = 400);  // {"ok": false, "error": ...}

}  // namespace zarn::web
