// One run of a job, from its start to the files in its owner's storage.
#pragma once

#include "scheduler/jobs.h"

namespace zarn::scheduler {

enum class Trigger { schedule, manual };

// Waits for the script. The job holds a slot (running.h), which is free again at the end. Whatever
// happens is in the run's record.
void run_job(const Job& job, Trigger trigger);

// Before the panel serves: notes what an earlier panel left behind. Runs wait until clean_up() has
// ended and removed it.
void list_leftovers();
void clean_up();

}  // namespace zarn::scheduler
