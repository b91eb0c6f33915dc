// The owner's side of upload links.
#pragma once

#include "platform/http.h"

namespace zarn::files {

Response uploads_page();    // GET /uploads
Response uplink_create();   // POST /uplink
Response uplink_setpass();  // POST /uplink/setpass
Response uplink_revoke();   // POST /uplink/revoke
Response uplink_delete();   // POST /uplink/delete

}  // namespace zarn::files
