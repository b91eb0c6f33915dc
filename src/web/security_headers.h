// What browsers are told with every answer: no framing, no sniffing, no stored pages, and who may
// read across origins.
#pragma once

#include "platform/http.h"

namespace zarn::web {

void security_headers(Response& response);

}  // namespace zarn::web
