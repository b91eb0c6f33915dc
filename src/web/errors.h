// What people and programs get when a request fails: a page in the shell, or JSON.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response render_error(int code);
// The same in words that help more than the usual ones of this code.
Response show_error(int code, const std::string& title, const std::string& message);
Response error_page(const HttpError& error);  // with the headers that the error carries
Response crash_page();  // inside a catch block: logs what was caught, answers 500

// Whether the client of this request reads JSON rather than pages: interfaces, the pages' own
// scripts, and whoever says so in "Accept".
bool wants_json();

}  // namespace zarn::web
