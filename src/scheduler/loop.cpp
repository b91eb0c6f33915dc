#include "scheduler/loop.h"

#include <algorithm>
#include <atomic>
#include <set>
#include <thread>

#include "accounts/users.h"
#include "core/constants.h"
#include "host/privileged.h"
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
// What jobs_due() said at the last tick: when the panel alone has restarted, those jobs still wait.
constexpr const char* DUE_JOBS = "/run/zarnstorage-jobs";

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

// The clock was ahead and has been put right since: its time would come much too late.
bool waits_too_long(const Job& job, double now) {
    const auto next = next_run_after(job, now);
    const auto second = next ? next_run_after(job, *next) : std::nullopt;
    return second && *job.next_run > *second;
}

// The host gives outgoing connections any free port of its own. Those of a job that opens very many
// would leave none for FTP, whose clients fetch their files there.
void keep_ftp_ports() {
    try {
        host::sysctl_set(
            {{"net.ipv4.ip_local_reserved_ports", format("%d-%d", FTP_PASV_MIN, FTP_PASV_MAX)}});
    } catch (const ValueError& error) {
        log_warning("scheduler: could not keep FTP's ports free: %s", error);
    }
}

void put_in_order() {
    const double begun = steady_now();
    try {
        clean_up();
        keep_ftp_ports();
        // Until then a time server puts right the clock with which the host came up. By a wrong one,
        // one-time jobs would seem to be over.
        std::this_thread::sleep_for(std::chrono::seconds(sched_boot_hold()));
        purge_orphan_jobs();
        skip_missed_runs(now() - (steady_now() - begun),
                         exists(DUE_JOBS) ? read_file(DUE_JOBS) : "");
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
            replace_file(DUE_JOBS, jobs_due(now() + SCHED_TICK));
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
    std::vector<Job> due;
    for (Job& job : jobs_for()) {
        if (!job.enabled || (!users.empty() && !users.contains(job.owner))) continue;
        if (is_due(job, time))
            due.push_back(std::move(job));
        else if (!job.next_run || waits_too_long(job, time))
            job_reschedule(job.id);
    }
    // Jobs that are due again each minute would keep those behind them from ever running, and those of one
    // owner everybody else's for hours: who has one running comes last.
    const std::set<std::string> served = owners_of_runs();
    const auto turn = [&](const Job& job) {
        return std::pair(served.contains(job.owner), job.next_run);
    };
    std::ranges::stable_sort(due, {}, turn);
    for (const Job& job : due)
        if (start_due(job, time) == Slot::none_free) return;
}

Slot start_due(const Job& listed, double now) {
    const Slot slot = take_slot(listed);
    if (slot != Slot::taken) return slot;
    try {
        const auto job = job_get(listed.id);
        if (job && is_due(*job, now)) {
            start_thread("job-" + job->id.substr(0, 8), [job = *job] { run_scheduled(job); });
            return slot;  // which is the run's from here on
        }
    } catch (const std::system_error&) {
        log_exception("scheduler: could not launch job id=%s — slot released, will retry",
                      listed.id);
    } catch (...) {
        free_slot(listed.id);
        throw;
    }
    free_slot(listed.id);
    return slot;
}

void start_scheduler() {
    list_leftovers();  // before anybody can start a job anew
    start_thread("scheduler", [] {
        put_in_order();
        run_loop();
    });
}

}  // namespace zarn::scheduler
