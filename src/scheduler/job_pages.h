// The list of jobs and its buttons. Tenants see their own jobs, administrators everybody's.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"
#include "scheduler/jobs.h"

namespace zarn::scheduler {

Response scheduler();          // GET /scheduler
Response scheduler_toggle();   // POST /scheduler/toggle
Response scheduler_delete();   // POST /scheduler/delete
Response scheduler_run_now();  // POST /scheduler/run
Response scheduler_suspend();  // POST /scheduler/suspend

// --- For all pages of this room ---

Job job_or_404(const std::string& id);  // 404 also for a job that the user may not see
struct Pill {
    std::string look;  // a class of the pages' pills
    std::string text;
};
Pill pill_for(std::string_view status);  // of a run

}  // namespace zarn::scheduler
