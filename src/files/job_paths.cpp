#include "files/job_paths.h"

#include <mutex>
#include <thread>

#include "core/db.h"
#include "core/show.h"
#include "files/upload_links.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "scheduler/jobs.h"
#include "storage/paths.h"

namespace zarn::files {
namespace {

// One saved path of a job. True when it changed.
bool repoint(std::string& saved, const scheduler::Job& job, const MovedFolder& moved) {
    const std::string jail = storage::owner_jail(job.owner);
    const std::string former = real_path(join_path(jail, saved));
    if (!is_within(former, moved.from)) return false;
    const std::string place = moved.to + former.substr(moved.from.size());
    if (!is_within(place, jail)) {
        log_warning("job %s output/script folder moved out of owner %s's jail; left stale", job.id,
                    job.owner);
        return false;
    }
    saved = place == jail ? "" : place.substr(jail.size() + 1);
    return true;
}

int follow(const MovedFolder& moved) {
    move_links(moved.from, moved.to);
    int changed = 0;
    for (scheduler::Job job : scheduler::jobs_for()) {
        if (job.owner.empty()) continue;  // it has no area, so its paths lead nowhere
        bool touched = repoint(job.output, job, moved);
        if (job.kind == "file") touched = repoint(job.script, job, moved) || touched;
        if (!touched) continue;
        if (!changed) Folder(parent_path(moved.to)).flush();  // a power cut must not take it back
        scheduler::set_job_paths(job);
        changed++;
    }
    return changed;
}

}  // namespace

int repoint_saved_paths(const MovedFolder& moved) try {
    return follow(moved);
} catch (const DbError& error) {
    log_error("what uses %s follows when it can be saved: %s", disp(moved.from), error);
    save_later([moved] { follow(moved); });
    return 0;
}

void save_later(const std::function<void()>& work) {
    start_thread("saved-paths", [work] {
        static std::mutex turns;  // the folder may move on meanwhile
        const std::lock_guard turn(turns);
        for (bool done = false; !done;) try {
                std::this_thread::sleep_for(std::chrono::seconds(5));
                work();
                done = true;
            } catch (const DbError&) {  // the disk is still full
            }
    });
}

}  // namespace zarn::files
