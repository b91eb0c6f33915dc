// What every request passes before its page: is the session still good, and does its user owe
// something first? In the order in which they run, the first before the CSRF check and the others
// behind it. They leave static files and the other public assets alone.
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
    ANY_LENGTH = 16,  // the handler judges the length of the body
};

std::optional<Response> limit_strangers();        // to bodies that cost nothing
std::optional<Response> track_ip_change();        // never refuses
std::optional<Response> enforce_session_epoch();  // ends sessions from before a new password
std::optional<Response> enforce_idle_timeout();
std::optional<Response> require_password_change();
std::optional<Response> require_terms();
std::optional<Response> require_update();  // administrators only

int session_timeout_min();  // minutes, 1 to 1440

}  // namespace zarn::web
