// What every request passes before its page: is the session still good, and does its user owe
// something first? In the order in which they run, the first before the CSRF check and the others
// behind it.
#pragma once

#include <optional>

#include "platform/http.h"

namespace zarn::web {

// What a rule in the table of routes may do without; see Route::waives.
enum Waiver : unsigned {
    NO_TOKEN = 1,       // requests that change something come from strangers and programs, too
    OWES_PASSWORD = 2,  // open to those who still owe a password of their own,
    OWES_TERMS = 4,     // the terms of use,
    OWES_UPDATE = 8,    // or an update
    OWES_ANYTHING = 14,
    TAKES_FILES = 16,   // the handler reads the body, once all else was judged,
    ANY_LENGTH = 32,    // and judges the length itself, whoever sends it
    UNWATCHED = 64,     // machines ask for it: no sign that the user is there
    FOR_ANYBODY = 128,  // a file of the pages: nobody's session matters
    FOR_GUESTS = 256,   // errors stand alone: the public host passes on nothing else of the panel
};

std::optional<Response> read_form();
std::optional<Response> track_ip_change();        // never refuses
std::optional<Response> enforce_session_epoch();  // ends sessions from before a new password
std::optional<Response> enforce_idle_timeout();
std::optional<Response> require_password_change();
std::optional<Response> require_terms();
std::optional<Response> require_update();  // administrators only

}  // namespace zarn::web
