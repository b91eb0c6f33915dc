// The page templates and the names that every one of them can use.
#pragma once

#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn::web {

void load_templates();  // compiles all of them; before the first request

// Renders one template: "LOGIN" is templates/LOGIN.html; scripts keep their ending, as in "sw.js".
std::string render(std::string_view name, json_object values = {});

}  // namespace zarn::web
