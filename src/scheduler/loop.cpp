#include "scheduler/loop.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "scheduler/run.h"
#include "scheduler/running.h"
#include "scheduler/sandbox.h"
#include "scheduler/schedule.h"
#include "scheduler/switches.h"

namespace zarn::scheduler {
namespace {

constexpr int SCHED_TICK = 30;
constexpr int SCHED_BOOT_GRACE = 300;

bool is_due(const Job& job, double now) {
    return job.enabled && job.next_run && *job.next_run <= now;
}

void run_scheduled(const Job& job) {
    run_job(job, Trigger::schedule);
    try {
        sched_tick();  // another job may have waited for this slot
    } catch (...) {
        log_exception("scheduler drain after job completion failed");
    }
}

// The slot is the run's from here on, or free again.
void launch(const std::string& id, double now) {
    try {
        const auto job =
            job_get(id);  // it may have been changed, deleted or run since it was listed
        if (job && is_due(*job, now)) {
            start_thread("job-" + id.substr(0, 8), [job = *job] { run_scheduled(job); });
            return;
        }
    } catch (const std::system_error&) {
        log_exception("scheduler: could not launch job id=%s — slot released, will retry", id);
    } catch (...) {
        free_slot(id);
        throw;
    }
    free_slot(id);
}

void put_in_order() {
    clean_up();
    try {
        purge_orphan_jobs();
        for (const Job& job : jobs_for())
            if (job.enabled) job_reschedule(job.id);  // what was missed isn't made up for
        if (scheduler_enabled() && !sandbox_available())
            log_warning("scheduler: systemd-run missing — jobs will refuse to run");
    } catch (...) {
        log_exception("scheduler boot reschedule failed");
    }
}

void run_loop() {
    for (;;) {
        std::this_thread::sleep_for(std::chrono::seconds(SCHED_TICK));
        try {
            purge_orphan_jobs();
        } catch (...) {
            log_exception("orphan job purge failed");
        }
        try {
            sched_tick();
        } catch (...) {
            log_exception("scheduler tick failed");
        }
    }
}

}  // namespace

int sched_boot_hold() {
    constexpr const char* UPTIME = "/proc/uptime";
    if (!exists(UPTIME)) return 0;
    const auto words = split_words(read_file(UPTIME));
    const double uptime =
        words.empty() ? SCHED_BOOT_GRACE : parse_real(words[0]).value_or(SCHED_BOOT_GRACE);
    return std::max(0, int(SCHED_BOOT_GRACE - uptime));
}

void sched_tick() {
    if (!scheduler_enabled() || scheduler_suspended()) return;
    if (const int hold = sched_boot_hold(); hold > 0) {
        static std::atomic<bool> logged = false;
        if (!logged.exchange(true)) log_info("scheduler: holding jobs for %ds after boot", hold);
        return;
    }
    const double time = now();
    const json_object users = accounts::web_users();
    for (const Job& job : jobs_for()) {
        if (!job.enabled || (!users.empty() && !users.contains(job.owner))) continue;
        if (!is_due(job, time)) {
            // Not when it was said to be: the clock was set, or the host's time zone changed. And a
            // one-time job whose time has passed is switched off.
            const auto next = next_run_after(job, time);
            if (next != job.next_run || (!next && job.sched_type == "once")) job_reschedule(job.id);
            continue;
        }
        const Slot slot = take_slot(job);
        if (slot == Slot::none_free) return;
        if (slot == Slot::taken) launch(job.id, time);
    }
}

void start_scheduler() {
    list_leftovers();  // before anybody can start a job anew
    start_thread("job-clean-up", put_in_order);
    start_thread("scheduler", run_loop);
}

}  // namespace zarn::scheduler
