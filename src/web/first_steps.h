// What a new or returning user may owe before anything else: the terms of use, a password of their
// own.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"

namespace zarn::web {

Response terms();            // GET, POST /terms
Response change_password();  // GET, POST /change-password

std::string_view terms_text(std::string_view lang);  // markup; English unless `lang` is "ro"
// Follows from the terms in both languages: whoever accepted other ones is asked again.
const std::string& terms_version();

}  // namespace zarn::web
