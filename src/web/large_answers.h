// Clients may read slowly, or not at all: a few that ask for large pages would fill the memory.
#pragma once

#include "platform/http.h"

namespace zarn::web {

// Has a large text wait in a file until it is read. 429 when too many of this client wait already.
void put_aside(Response& response);

}  // namespace zarn::web
