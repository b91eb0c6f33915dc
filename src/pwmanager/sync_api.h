// What the browser extension calls, from an origin of its own. It enrols with an access account and
// shows its token ("Authorization: Bearer ...") from then on. The vault is sealed before it comes
// here: for the panel it is bytes with a revision, and who replaces it says which one he has seen.
//
// All answer JSON: {"ok": true, ...} or {"ok": false, "error": "conflict", ...}.
#pragma once

#include "platform/http.h"

namespace zarn::pwmanager {

Response pw_enroll();     // POST /api/pw/enroll
Response pw_meta();       // GET /api/pw/meta: whether anything changed
Response pw_vault();      // GET, PUT /api/pw/vault
Response pw_devices();    // GET /api/pw/devices
Response pw_revoke();     // POST /api/pw/revoke
Response pw_verify2fa();  // POST /api/pw/verify2fa

}  // namespace zarn::pwmanager
