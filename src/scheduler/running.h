// The jobs that are running now. Each holds one of SCHED_MAX_CONCURRENT slots, from before its
// start until everything of it is cleaned up.
#pragma once

#include <set>
#include <string>

#include "scheduler/jobs.h"

namespace zarn::scheduler {

constexpr int SCHED_MAX_CONCURRENT = 2;

enum class Slot { taken, is_running, none_free, owner_goes };
Slot take_slot(const Job& job);
void free_slot(const std::string& id);
int slot_of(const std::string& id);  // counted from 0
bool is_running(const std::string& id);
int running_count();
std::set<std::string> owners_of_runs();

// A run announces its unit before it starts it, so that it can be stopped, and "" before it publishes
// anything. Gives the reason why the run has to end, "" when it may go on.
std::string announce_unit(const std::string& id, const std::string& unit);
void stop_run(const std::string& id, const std::string& why);

// While one exists, no job of that owner runs: he is being deleted. Those that run are ended first.
class NoRuns {
  public:
    explicit NoRuns(std::string name);
    ~NoRuns();
    NoRuns(const NoRuns&) = delete;

    const std::string owner;
};

}  // namespace zarn::scheduler
