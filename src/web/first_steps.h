// What a new or returning user may owe before anything else: the terms of use, a password of their
// own.
#pragma once

#include "platform/http.h"

namespace zarn::web {

Response terms();            // GET, POST /terms
Response change_password();  // GET, POST /change-password

}  // namespace zarn::web
