// What the scripts of the pages are told, as JSON: 200, or 400 where something was refused. And what
// people are told whose work takes longer than browsers wait.
#pragma once

#include <chrono>
#include <string>

#include "platform/http.h"

namespace zarn::web {

// {"ok": ..., "msg": ...} and more.
Response told(bool ok, const std::string& msg, int status = 0, const json_object& more = {});
Response refused(const std::string& error, int status = 400);  // {"ok": false, "error": ...}

// A handler that may move or delete whole disks. Browsers give up after five minutes, and people would
// take that for a failure: before, they are sent back to their page and told that it goes on.
Response in_time(Response (*handler)(), std::chrono::seconds patience = std::chrono::minutes(4));
template <Response (*handler)()>
Response patient() {
    return in_time(handler);
}

}  // namespace zarn::web
