// The page on which people set up the browser extension: its access account, the second factor, the
// enrolled browsers, and a new start when all keys to the vault are lost. All actions lead back to
// it.
#pragma once

#include "platform/http.h"

namespace zarn::pwmanager {

Response pw_manager();         // GET /passwords
Response pw_access();          // POST /passwords/access
Response pw_2fa();             // POST /passwords/2fa
Response pw_manager_revoke();  // POST /passwords/revoke
Response pw_reset_vault();     // POST /passwords/reset-vault

}  // namespace zarn::pwmanager
