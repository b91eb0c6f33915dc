// What people see when a request fails.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::web {

Response render_error(int code);
Response error_page(const HttpError& error);  // with the headers that the error carries
Response crash_page();  // inside a catch block: logs what was caught, answers 500

}  // namespace zarn::web
