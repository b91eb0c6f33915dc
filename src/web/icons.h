#pragma once

#include <string>
#include <string_view>

namespace zarn::web {

std::string icon(std::string_view name);  // its markup; "" for an unknown name
bool has_icon(std::string_view name);

}  // namespace zarn::web
