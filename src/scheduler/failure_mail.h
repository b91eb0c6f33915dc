// Tells the owner of a job that a run has failed.
#pragma once

#include <string>

#include "scheduler/jobs.h"
#include "scheduler/runs.h"

namespace zarn::scheduler {

// None for owners who didn't ask; within an hour one for each job, and MOST_FAILURE_MAILS for all jobs
// of an owner: their text and his address are his own, and the box's mail account isn't. Doesn't wait
// for the mail server.
constexpr size_t MOST_FAILURE_MAILS = 5;
void notify_job_failure(const Job& job, const JobRun& run);

}  // namespace zarn::scheduler
