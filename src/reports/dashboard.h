// The home page.
#pragma once

#include "platform/http.h"

namespace zarn::reports {

Response index();  // GET /

}  // namespace zarn::reports
