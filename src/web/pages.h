// A page: its own template inside the common shell.
#pragma once

#include <string>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::web {

// Renders web/templates/NAME.html with these values and puts it into the shell. While an
// administrator must install an update, the update page comes instead.
Response page(const std::string& name, json_object values = {}, int status = 200);

// The same without the update's precedence: for error pages.
Response plain_page(const std::string& name, json_object values, int status);

// The page on which an administrator installs an update.
Response update_page(int status = 200);

// In the shell for guests, which asks for nothing but the page itself.
Response guest_page(const std::string& name, json_object values, int status = 200);

}  // namespace zarn::web
