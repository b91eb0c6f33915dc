// The page templates and the names that every one of them can use.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "platform/json.h"
#include "platform/templates.h"

namespace zarn::web {

// Compiles all of them; after install(), before the first request. Pages also call these functions of the features.
void load_templates(const std::map<std::string, TemplateFunction>& of_features);

// Renders one template: "LOGIN" is templates/LOGIN.html; scripts keep their ending, as in "sw.js".
std::string render(std::string_view name, json_object values = {});

}  // namespace zarn::web
