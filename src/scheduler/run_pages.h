// What a job's runs did: their history, live, and the log of each.
#pragma once

#include <cstdint>
#include <string>

#include "platform/http.h"

namespace zarn::scheduler {

Response scheduler_runs(const std::string& jid);   // GET /scheduler/runs/<jid>
Response scheduler_state(const std::string& jid);  // GET /scheduler/state/<jid>
Response scheduler_log(int64_t rid);               // GET /scheduler/log/<int:rid>

}  // namespace zarn::scheduler
