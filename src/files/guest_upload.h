// The guest's side of an upload link: a page without sign-in, and one request for each file.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"

namespace zarn::files {

bool is_program(std::string_view name);  // these come in neither from guests nor from the web

Response up_page(const std::string& secret);     // GET /up/<secret>
Response up_check(const std::string& secret);    // POST /up/<secret>/check
Response up_receive(const std::string& secret);  // POST /up/<secret>

}  // namespace zarn::files
