// Starts jobs when their time comes.
#pragma once

#include "scheduler/jobs.h"
#include "scheduler/running.h"

namespace zarn::scheduler {

void start_scheduler();  // a boot step

// Starts what is due, as far as there are free slots; the rest stays due.
void sched_tick();
// Starts one job that was found to be due, unless it was changed, deleted or run since: then its
// slot is free again.
Slot start_due(const Job& listed, double now);

// Seconds for which no job starts by itself, because the host has just booted. 0 afterwards.
int sched_boot_hold();

}  // namespace zarn::scheduler
