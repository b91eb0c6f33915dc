// Starts jobs when their time comes.
#pragma once

namespace zarn::scheduler {

void start_scheduler();  // a boot step

// Starts what is due, as far as there are free slots; the rest stays due.
void sched_tick();

// Seconds for which no job starts by itself, because the host has just booted. 0 afterwards.
int sched_boot_hold();

}  // namespace zarn::scheduler
