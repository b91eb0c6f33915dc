// Who a request comes from, and who may go on to a page.
#pragma once

#include <optional>

#include "platform/http.h"

namespace zarn::web {

bool session_timeout_enabled();  // whether idle users are signed out
// A user who still owes a new password or the terms of use does that first, then meets the update.
bool update_gate_deferred();

Response to_sign_in();  // and from there back to the page that was asked for

// Gates of single pages.
std::optional<Response> login_required();
std::optional<Response> admin_required();
std::optional<Response> block_if_stale();  // 409 for administrators while a mandatory update waits

}  // namespace zarn::web
