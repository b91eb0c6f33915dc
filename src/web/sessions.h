// Whether a sign-in still holds. The session itself lies in the browser's cookie; the server knows
// only which ones were ended before their time.
#pragma once

#include "platform/http.h"

namespace zarn::web {

bool session_timeout_enabled();  // whether idle users are signed out
int session_timeout_min();       // after so many minutes, 1 to 1440

// These are about the session of the current request.
bool is_current();   // its user is there, has no newer password, and hasn't signed out
bool is_idle();      // its user has been away for longer than he may
void mark_active();  // its user is here; a new cookie tells the browser only once in a while
void end_session();  // nobody goes on with it, whatever cookie comes back

// Whether a session was ended so: an answer that was on its way must not bring it back.
bool was_ended(const Session& session);

}  // namespace zarn::web
