// Scheduled jobs, as far as others ask about them.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace zarn::scheduler {

// The storage that a job's owner may touch: everything for an administrator, the home for a tenant.
std::string owner_jail(const std::string& owner);

// The places in the storage that a job names, relative to its owner's.
struct JobPaths {
    std::string id, owner;
    std::optional<std::string> output;
    std::optional<std::string> script_file;  // only for jobs that run a file from the storage
};
std::vector<JobPaths> job_paths();  // of every job, by name
void set_job_paths(const JobPaths& job);

// Removes all jobs of a user who goes, with their runs and work folders; returns how many.
int delete_jobs_of(const std::string& owner);

}  // namespace zarn::scheduler
