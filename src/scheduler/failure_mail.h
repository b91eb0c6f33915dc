// Tells the owner of a job that a run has failed.
#pragma once

#include <string>

#include "scheduler/jobs.h"
#include "scheduler/runs.h"

namespace zarn::scheduler {

// At most one mail an hour for each job, and none for owners who didn't ask. Doesn't wait for the
// mail server.
void notify_job_failure(const Job& job, const JobRun& run);

}  // namespace zarn::scheduler
