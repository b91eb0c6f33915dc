// The form in which people write a job, and what it saves.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::scheduler {

constexpr int JOBS_PER_OWNER = 25;

Response scheduler_new();                         // GET /scheduler/new
Response scheduler_edit(const std::string& jid);  // GET /scheduler/edit/<jid>
Response scheduler_save();                        // POST /scheduler/save

}  // namespace zarn::scheduler
