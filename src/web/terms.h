// The terms of use that everybody accepts before anything else.
#pragma once

#include <string>
#include <string_view>

namespace zarn::web {

std::string_view terms_text(std::string_view lang);  // markup; English unless `lang` is "ro"
// Follows from both texts: whoever accepted another one is asked again.
const std::string& terms_version();

}  // namespace zarn::web
