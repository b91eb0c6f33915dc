// Casting to a TV. A page asks for the film's addresses (/cast/mint) and hands them to the TV,
// which fetches them with cast tokens and reports how far it is (/cast/beat); the page reports what
// happens to the cast that it drives.
#pragma once

#include <string>

#include "platform/http.h"
#include "platform/json.h"

namespace zarn::media {

// The casting service's own plain receiver; an appliance with a receiver page of its own names that
// one in the setting `cast_app_id`.
constexpr const char* DEFAULT_CAST_APP_ID = "CC1AD845";
constexpr const char* CAST_NS = "urn:x-cast:example.zarnstorage.control";

void load_casts();  // what ran before a restart; once, before the first request
void delete_all_of(const std::string& user);  // his TVs get nothing more

std::string cast_app_id();  // of the receiver application that TVs load
// The signed-in user's last cast, for pages: vid pos dur live sid name. Null when there is none.
json cast_last();

Response cast_receiver();     // GET /cast/receiver: the page on the TV
Response cast_app_id_json();  // GET /cast/app-id
Response cast_mint();         // POST /cast/mint: subpath
Response cast_beat();         // POST /cast/beat: JSON, from the TV
Response cast_state();        // POST /cast/state: vid sid pos dur
Response cast_stop();         // POST /cast/stop: vid pos; the place stays
Response cast_reset();        // POST /cast/reset: vid why; the place is forgotten
Response cast_log();          // GET /cast/log: any fields, for the log

}  // namespace zarn::media
