// The fences around a run: a transient unit of the service manager. The script sees the host's
// programs, its own folders and nothing of anybody's data.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/folder.h"
#include "scheduler/jobs.h"
#include "scheduler/switches.h"
#include "storage/host_users.h"

namespace zarn::scheduler {

// --- What the host must have ---

bool system_bus_up();
bool sandbox_available();  // without it no job runs
void ensure_job_users();   // creates the accounts of jobs, one for each slot
// A boot step: starts the system message bus, or has it installed.
void ensure_system_bus();

// --- Python libraries that come with the appliance ---

std::vector<std::pair<std::string, std::string>> job_libs_list();  // names and versions

// --- One run ---

// Nobody else has it meanwhile: a script can stop whatever runs as its account.
storage::HostUser job_run_account(int slot);

struct RunFolders {
    std::string run;     // all but `kept` lie in it
    std::string script;  // with the script and the account files
    std::string out, tmp;
    std::string state;  // what the script keeps; `kept` is what earlier runs kept
    std::string kept;
};
std::string script_name(const Job& job);  // in the script folder
void write_min_passwd(const Folder& scripts, const storage::HostUser& account);
std::vector<std::string> sandbox_argv(const std::string& unit, const Job& job,
                                      const storage::HostUser& account, const RunFolders& folders,
                                      const Limits& limits);

}  // namespace zarn::scheduler
