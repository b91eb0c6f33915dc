// Jobs: scripts of the web users, with their schedules. One row of the table `jobs` each.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/db.h"

namespace zarn::scheduler {

constexpr int64_t JOB_SCRIPT_MAX = 524288;

struct Job {  // its members are the columns; times are seconds since the epoch
    std::string id, owner, name;
    bool enabled = true;
    std::string kind = "inline";  // or "file": `script` is then a path in the owner's storage
    std::string script, interp = "python3";  // or "sh"
    std::string sched_type = "daily", sched_time = "02:00";
    int sched_dow = 0, sched_dom = 1;  // Monday is 0
    std::string sched_date, cron;
    std::string output;                 // folder in the owner's storage
    int timeout_s = 0, max_mem_mb = 0;  // for older programs: runs have the limits of today
    bool allow_net = false, replace_same = false, notify_fail = false;
    double created = 0;
    std::optional<double> last_run, next_run;
    std::string last_status;  // "" before the first run
};
Job job_row(const Row& row);
std::optional<Job> job_get(const std::string& id);
// By name, and without scripts but for files' paths: many people's together are more than a list may hold.
std::vector<Job> jobs_for(const std::optional<std::string>& owner = {});

// Stores a new job; false, with nothing stored, when its owner has `most` already.
bool job_add(const Job& job, std::optional<int> most = {});
// Owner, creation and last run stay as they are stored.
void job_update(const Job& job);
// With its runs and its state folder. A run that is under way goes on.
void job_delete(const std::string& id);
int purge_orphan_jobs();  // those of people who are gone

// Removes all jobs of a user who goes, with their runs and work folders; returns how many.
class NoRuns;  // scheduler/running.h
int delete_all_of(const NoRuns& user);

// Where runs of an owner's jobs work, and what a job keeps from run to run.
std::string owner_job_dir(const std::string& owner);
std::string job_state_dir(const std::string& owner, const std::string& id);

// The places in the storage that a job names, relative to its owner's: `output`, and `script` of a file.
void set_job_paths(const Job& job);

}  // namespace zarn::scheduler
