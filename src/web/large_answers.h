// Clients may read slowly, or not at all: a few that ask for large pages would fill the memory.
#pragma once

#include "platform/http.h"
#include "platform/turns.h"

namespace zarn::web {

// For answers that take much memory while they are made: each user, or each network of guests, gets
// two at a time, and the others wait.
Turn turn_for_much_memory();

// Has a large text wait in a file until it is read. 429 when too many of this client wait already.
void put_aside(Response& response);

}  // namespace zarn::web
