// Every URL of the panel, and what stands around all of them.
#pragma once

#include "core/constants.h"
#include "platform/router.h"

namespace zarn {

// The whole application: rules, hooks, error pages. `session_secret` signs the session cookies.
App panel(const std::string& session_secret);

// Endpoints that one request hook each lets through.
inline constexpr TextSet CSRF_EXEMPT{"login",      "forgot",      "reset_web", "up_check",
                                     "up_receive", "cast_beat",   "pw_enroll", "pw_vault",
                                     "pw_revoke",  "pw_verify2fa"};
inline constexpr TextSet PWCHANGE_EXEMPT{"static", "logout", "change_password", "set_lang"};
inline constexpr TextSet TERMS_EXEMPT{"static", "logout", "terms", "change_password", "set_lang"};
inline constexpr TextSet UPDATE_EXEMPT{"static",           "logout",           "set_lang",
                                       "update_page",      "update_skip",      "update_apply",
                                       "update_status",    "manifest",         "service_worker",
                                       "fw_confirm_route", "net_confirm_route"};

}  // namespace zarn
