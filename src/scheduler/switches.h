// What an administrator decides for all jobs. Everything is read afresh at every call.
#pragma once

#include <optional>
#include <string_view>

#include "platform/http.h"
#include "scheduler/jobs.h"

namespace zarn::scheduler {

bool scheduler_enabled();
std::optional<Response> scheduler_gate();  // 404 while the feature is off

bool scheduler_suspended();  // no run starts, and nothing else changes
bool jobs_net_blocked();     // for every job, whatever its own setting says
bool job_may_use_net(const Job& job);

struct Limits {  // of every run
    int timeout_s = 0, mem_mb = 0, cpu_pct = 0;
    int runs_keep = 0;  // recorded runs of each job
};
Limits job_limits();

int int_in(std::string_view text, int fallback, int lo, int hi);  // of a form

}  // namespace zarn::scheduler
