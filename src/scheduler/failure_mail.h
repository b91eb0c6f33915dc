// Tells the owner of a job that a run has failed.
#pragma once

#include "scheduler/jobs.h"
#include "scheduler/runs.h"

namespace zarn::scheduler {

constexpr size_t MOST_FAILURE_MAILS = 5;
// Nothing for owners who didn't ask. Within an hour each job has one mail and each owner that many:
// he chooses their text and his address, and the box's mail account isn't his. Doesn't wait for the
// mail server.
void notify_job_failure(const Job& job, const JobRun& run);

}  // namespace zarn::scheduler
