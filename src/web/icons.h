#pragma once

#include <string>
#include <string_view>

namespace zarn::web {

std::string icon(std::string_view name);  // its markup; "" for an unknown name

}  // namespace zarn::web
