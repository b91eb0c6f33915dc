#include "files/job_paths.h"

#include "platform/files.h"
#include "platform/log.h"
#include "scheduler/jobs.h"
#include "storage/paths.h"

namespace zarn::files {
namespace {

// Where a path is now that a folder above it, or it itself, has moved; "" when none has.
std::string new_place(const std::string& path, const std::vector<MovedFolder>& moved) {
    std::string place;
    for (const MovedFolder& folder : moved) {
        const std::string& current = place.empty() ? path : place;
        if (is_within(current, folder.from)) place = folder.to + current.substr(folder.from.size());
    }
    return place;
}

// One saved path of a job. True when it changed.
bool repoint(std::string& saved, const scheduler::JobPaths& job,
             const std::vector<MovedFolder>& moved) {
    const std::string jail = storage::owner_jail(job.owner);
    const std::string place = new_place(real_path(join_path(jail, saved)), moved);
    if (place.empty()) return false;
    if (!is_within(place, jail)) {
        log_warning("job %s output/script folder moved out of owner %s's jail; left stale", job.id,
                    job.owner);
        return false;
    }
    saved = place == jail ? "" : place.substr(jail.size() + 1);
    return true;
}

}  // namespace

int repoint_saved_paths(const std::vector<MovedFolder>& moved) {
    if (moved.empty()) return 0;
    int changed = 0;
    for (scheduler::JobPaths job : scheduler::job_paths()) {
        if (job.owner.empty()) continue;  // it has no area, so its paths lead nowhere
        bool touched = job.output && repoint(*job.output, job, moved);
        if (job.script_file) touched = repoint(*job.script_file, job, moved) || touched;
        if (!touched) continue;
        scheduler::set_job_paths(job);
        changed++;
    }
    return changed;
}

}  // namespace zarn::files
