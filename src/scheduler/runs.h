// The history of runs: a row of the table `job_runs` for each, the newest of every job kept.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zarn::scheduler {

constexpr int JOB_LOG_MAX = 65536;  // characters kept of a run's output

// Statuses: "ok", "exit-code", "timeout", "oom-kill", "error" (of ours, or a broken limit), and
// "skipped" for a run that never began because the owner's quota is used up.
struct JobRun {
    int64_t id = 0;  // a newer run has a higher one
    std::string job_id;
    double started = 0, finished = 0, duration = 0;
    std::string status;
    int exit_code = 0;  // 124 when it took too long, -1 when the script never began
    std::string out, err;
};
std::vector<JobRun> job_runs(const std::string& job_id, int limit = 25);  // newest first
std::optional<JobRun> job_run_get(int64_t id);

// Before anything else of a run is done: whatever ends the panel or the host, the run leaves a trace.
// It is no part of the history yet.
void job_run_begin(const std::string& job_id, double started);
std::vector<JobRun> runs_under_way();  // after a start, those that were cut off
// The end of a run. Also trims the job's history and notes the outcome with the job.
void job_run_record(const JobRun& run);
void trim_job_runs(int keep);  // of every job

// By the exit status of the sandbox and the service manager's verdict.
std::string job_status(int exit_code, const std::string& result);

}  // namespace zarn::scheduler
