#include "core/settings.h"
#include "core/texts.h"
#include "platform/http.h"
#include "platform/log.h"
#include "platform/text.h"
#include "scheduler/loop.h"
#include "scheduler/runs.h"
#include "scheduler/sandbox.h"
#include "scheduler/schedule.h"
#include "scheduler/switches.h"
#include "settings/settings_page.h"

namespace zarn::settings {
namespace {

struct Limit {
    Setting setting;  // its field of the form has the same name
    const char* label;
    const char* note;
    const char *least, *most;  // the names of its bounds in the text that refuses others
};
constexpr Limit LIMITS[] = {
    {"job_timeout_s", "sch_lim_timeout", "", "ta", "tb"},
    {"job_mem_mb", "sch_lim_mem", "", "ma", "mb"},
    {"job_cpu_pct", "sch_lim_cpu", "sch_lim_cpu_note", "ca", "cb"},
    {"job_runs_keep", "sch_lim_runs", "sch_lim_runs_note", "ra", "rb"},
};

std::string out_of_bounds() {
    std::vector<std::pair<std::string_view, std::string>> bounds;
    for (const Limit& limit : LIMITS) {
        bounds.emplace_back(limit.least, format("%g", limit.setting->least));
        bounds.emplace_back(limit.most, format("%g", limit.setting->most));
    }
    return fill(t("sch_lim_bad"), bounds);
}

json_object scheduler_values() {
    json_array limits;
    for (const Limit& limit : LIMITS)
        limits.push_back({{"field", limit.setting->key},
                          {"label", limit.label},
                          {"note", limit.note},
                          {"least", int(limit.setting->least)},
                          {"most", int(limit.setting->most)},
                          {"value", int(CONFIG.bounded(limit.setting))}});
    return {{"on", scheduler::scheduler_enabled()},
            {"hold", scheduler::sched_boot_hold()},
            {"net_blocked", scheduler::jobs_net_blocked()},
            {"limits", limits}};
}

void save_scheduler() {
    const bool on = ticked("scheduler_enable");
    if (on) {
        scheduler::ensure_job_users();
        // Before the switch: what was due while it was off must not start now.
        scheduler::skip_missed_runs();
    }
    save_config({{"scheduler_enabled", on}});
    log_warning("scheduler %s by %s", on ? "ENABLED" : "DISABLED", session().text("user"));
    flash(t(on ? "sch_feat_on" : "sch_feat_off"));
}

void save_jobs_net() {
    const bool blocked = ticked("jobs_net_block");
    save_config({{"jobs_net_blocked", blocked}});
    log_warning("scheduler: internet for all scripts %s by %s",
                blocked ? "BLOCKED" : "left to each user", session().text("user"));
    flash(t(blocked ? "sch_net_blocked_msg" : "sch_net_allowed_msg"));
}

void save_job_limits() {
    std::vector<SettingValue> limits;
    for (const Limit& limit : LIMITS) {
        const auto value = parse_int(sent(limit.setting->key));
        if (!value || double(*value) != limit.setting->within(double(*value)))
            return flash(out_of_bounds(), "err");
        limits.push_back({limit.setting, *value});
    }
    save_config(limits);
    const scheduler::Limits now = scheduler::job_limits();
    scheduler::trim_job_runs(now.runs_keep);
    log_warning("scheduler limits set by %s: %ds/%dMB/%d%%, keep %d runs", session().text("user"),
                now.timeout_s, now.mem_mb, now.cpu_pct, now.runs_keep);
    flash(t("sch_lim_saved"));
}

}  // namespace

const Card cards::scheduler{
    .icon = "clock",
    .title = "sch_feat_title",
    .also = {"sch_net_title", "sch_lim_title"},
    .values = scheduler_values,
    .forms = {{"scheduler_feat", save_scheduler},
              {"jobs_net", save_jobs_net},
              {"job_limits", save_job_limits}},
};

}  // namespace zarn::settings
