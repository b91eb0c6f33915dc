// Who a request comes from, and who may go on to a page.
#pragma once

#include <optional>
#include <string>

#include "platform/http.h"

namespace zarn::web {

// A user who still owes a new password or the terms of use does that first, then meets the update.
bool update_gate_deferred();

bool is_own_path(const std::string& path);  // and not another site, however a browser reads it
std::string page_before();  // where a link or form was; the home page if it wasn't one of ours
Response to_sign_in();      // and from there back to the page that was asked for
bool asks_for_sign_in();    // whether strangers are led there first
// For a form or script of a page whose session has ended: why, and the way back to that page.
Response sign_in_again(int status);
Response refuse_old_page();  // for one whose user has signed in again since

// Gates of single pages.
std::optional<Response> login_required();
std::optional<Response> admin_required();
std::optional<Response> block_if_stale();  // 409 for administrators while a mandatory update waits

}  // namespace zarn::web
