#include "scheduler/job_pages.h"

#include "accounts/users.h"
#include "core/settings.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "scheduler/loop.h"
#include "scheduler/run.h"
#include "scheduler/running.h"
#include "scheduler/sandbox.h"
#include "scheduler/schedule.h"
#include "scheduler/switches.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::scheduler {
namespace {

struct StatusLook {
    std::string_view status, look, text;
};
constexpr StatusLook STATUS_LOOKS[] = {
    {"ok", "ok", "sch_st_ok"},
    {"exit-code", "bad", "sch_st_exit"},
    {"timeout", "warn", "sch_st_timeout"},
    {"oom-kill", "warn", "sch_st_oom"},
    {"error", "bad", "sch_st_error"},
    {"skipped", "offp", "sch_st_skipped"},
};

Job sent_job() {
    return job_or_404(web::sent("id"));
}

// What the button of the page says. A page of yesterday must not undo what was done since.
bool sent_switch(bool now) {
    const std::string wanted = web::sent("on");
    return wanted.empty() ? !now : wanted == "1";
}

Response to_list() {
    return redirect(url_for("scheduler"));
}

json_object row_of(const Job& job) {
    const Pill pill = pill_for(job.last_status);
    return {{"id", job.id},
            {"name", job.name},
            {"owner", job.owner},
            {"enabled", job.enabled},
            {"output", disp(job.output)},
            {"last_status", job.last_status},
            {"sched_text", schedule_describe(job)},
            {"next_text", job.next_run ? fmt_ts(*job.next_run) : ""},
            {"last_text", job.last_run ? fmt_ts(*job.last_run) : t("sch_never")},
            {"pill", pill.look},
            {"status_label", pill.text}};
}

}  // namespace

Job job_or_404(const std::string& id) {
    auto job = job_get(id);
    if (!job || (!accounts::is_admin() && job->owner != session().text("user"))) fail(404);
    return std::move(*job);
}

Pill pill_for(std::string_view status) {
    for (const StatusLook& look : STATUS_LOOKS)
        if (look.status == status) return {std::string(look.look), t(look.text)};
    return {"offp", t("sch_st_skipped")};
}

Response scheduler() {
    const bool admin = accounts::is_admin();
    json_array jobs;
    for (const Job& job : admin ? jobs_for() : jobs_for(session().text("user")))
        jobs.push_back(row_of(job));
    return web::page("SCHEDULER", {{"jobs", jobs},
                                   {"show_owner", admin},
                                   {"suspended", scheduler_suspended()},
                                   {"hold", sched_boot_hold()},
                                   {"sandbox_ok", sandbox_available()}});
}

Response scheduler_toggle() {
    Job job = sent_job();
    const bool on = sent_switch(job.enabled);
    if (on == job.enabled) return to_list();
    job.next_run = next_run_after(job);
    if (on && is_over(job)) return web::back(url_for("scheduler"), t("sch_over"));
    db([&](Db& d) {
        d.run("UPDATE jobs SET enabled = ?, next_run = ? WHERE id = ?", on, job.next_run, job.id);
    });
    log_info("job %s id=%s by=%s", on ? "ENABLED" : "DISABLED", job.id, session().text("user"));
    return to_list();
}

Response scheduler_delete() {
    const Job job = sent_job();
    job_delete(job.id);
    log_info("job DELETED id=%s name=%r by=%s", job.id, job.name, session().text("user"));
    flash(t("sch_deleted"));
    return to_list();
}

Response scheduler_run_now() {
    const Job job = sent_job();
    if (scheduler_suspended()) {
        flash(t("sch_susp_banner"), "err");
        return to_list();
    }
    const Response to_runs = redirect(url_for("scheduler_runs", {{"jid", job.id}}));
    sched_tick();  // who waits for a slot isn't passed by those who ask again and again
    const Slot slot = take_slot(job);
    if (slot == Slot::none_free)
        flash(fill(t("sch_busy_now"), {{"n", std::to_string(running_count())}}), "err");
    if (slot != Slot::taken) return to_runs;
    try {
        start_thread("job-" + job.id.substr(0, 8), [job] { run_job(job, Trigger::manual); });
    } catch (...) {
        free_slot(job.id);
        throw;
    }
    log_info("job RUN-NOW id=%s by=%s", job.id, session().text("user"));
    return to_runs;
}

Response scheduler_suspend() {
    if (!accounts::is_admin()) fail(403);
    const auto change = [](json_object& all) {
        const bool on = sent_switch(truthy(member(all, "scheduler_suspended")));
        all["scheduler_suspended"] = on;
        return on;
    };
    // The jobs may be what fills the disk.
    const bool suspended = save_config(change, Unsaved::counts);
    log_warning("scheduler execution %s by %s", suspended ? "SUSPENDED" : "RESUMED",
                session().text("user"));
    flash(t(suspended ? "sch_susp_on" : "sch_susp_off"));
    return to_list();
}

}  // namespace zarn::scheduler
