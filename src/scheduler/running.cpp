#include "scheduler/running.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/silent_disks.h"
#include "scheduler/units.h"
#include "storage/paths.h"

namespace zarn::scheduler {
namespace {

struct Run {
    int slot = 0;
    std::string owner;
    std::string output;   // where it delivers, as a path
    std::string unit;     // "" before it starts
    std::string stopped;  // why
};
struct Running {
    std::mutex lock;
    std::condition_variable freed;
    std::map<std::string, Run> jobs;          // by id
    std::multiset<std::string> without_runs;  // owners
};

Running& running() {
    static Running& table = *new Running;
    return table;
}

// A run without a script that waits for a disk which doesn't answer, perhaps for ever, holds nobody else
// up.
bool is_stuck(const Run& run) {
    return run.unit.empty() && is_on_silent_disk(run.output);
}

int first_free(const std::map<std::string, Run>& jobs) {
    for (int slot = 0;; slot++)
        if (std::ranges::none_of(jobs, [&](const auto& job) {
                return job.second.slot == slot && !is_stuck(job.second);
            }))
            return slot;
}

void end_runs_of(const std::string& owner) {
    using std::chrono::steady_clock;
    const auto deadline = steady_clock::now() + std::chrono::seconds(60);
    Running& table = running();
    for (;;) {
        std::vector<std::string> ids;
        {
            std::lock_guard lock(table.lock);
            for (const auto& [id, run] : table.jobs)
                if (run.owner == owner) ids.push_back(id);
        }
        if (ids.empty()) return;
        if (steady_clock::now() > deadline) {
            log_error("jobs of %r are still running", owner);
            return;
        }
        // Again and again: a unit that was about to start doesn't exist yet.
        for (const std::string& id : ids) stop_run(id, "its owner is being deleted");
        std::unique_lock lock(table.lock);
        table.freed.wait_for(lock, std::chrono::seconds(1));
    }
}

}  // namespace

Slot take_slot(const Job& job) {
    const std::string output = join_path(storage::owner_jail(job.owner), job.output);
    Running& table = running();
    std::lock_guard lock(table.lock);
    if (table.jobs.contains(job.id)) return Slot::is_running;
    if (table.without_runs.contains(job.owner)) return Slot::owner_goes;
    const int slot = first_free(table.jobs);
    if (slot == SCHED_MAX_CONCURRENT) return Slot::none_free;
    // A stuck run can have had this slot. When its disk answers again, announce_unit() tells it to end
    // instead of starting its script beside this one.
    for (auto& [id, run] : table.jobs)
        if (run.slot == slot) run.stopped = "its disk didn't answer";
    table.jobs[job.id] = {.slot = slot, .owner = job.owner, .output = output};
    return Slot::taken;
}

void free_slot(const std::string& id) {
    Running& table = running();
    std::lock_guard lock(table.lock);
    table.jobs.erase(id);
    table.freed.notify_all();
}

int slot_of(const std::string& id) {
    std::lock_guard lock(running().lock);
    return running().jobs.at(id).slot;
}

bool is_running(const std::string& id) {
    std::lock_guard lock(running().lock);
    return running().jobs.contains(id);
}

int running_count() {
    std::lock_guard lock(running().lock);
    return int(running().jobs.size());
}

std::set<std::string> owners_of_runs() {
    std::lock_guard lock(running().lock);
    std::set<std::string> owners;
    for (const auto& [id, run] : running().jobs) owners.insert(run.owner);
    return owners;
}

std::string announce_unit(const std::string& id, const std::string& unit) {
    std::lock_guard lock(running().lock);
    Run& run = running().jobs[id];
    run.unit = unit;
    return run.stopped;
}

void stop_run(const std::string& id, const std::string& why) {
    std::string unit;
    {
        std::lock_guard lock(running().lock);
        const auto run = running().jobs.find(id);
        if (run == running().jobs.end()) return;
        if (run->second.stopped.empty()) {
            log_warning("job id=%s stopped: %s", id, why);
            run->second.stopped = why;
        }
        unit = run->second.unit;
    }
    if (!unit.empty()) unit_stop(unit);
}

NoRuns::NoRuns(std::string name) : owner(std::move(name)) {
    {
        std::lock_guard lock(running().lock);
        running().without_runs.insert(owner);
    }
    end_runs_of(owner);
}

NoRuns::~NoRuns() {
    std::lock_guard lock(running().lock);
    auto& owners = running().without_runs;
    owners.erase(owners.find(owner));
}

}  // namespace zarn::scheduler
