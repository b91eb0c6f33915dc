#include "scheduler/job_form.h"

#include <algorithm>
#include <climits>
#include <tuple>

#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "scheduler/job_pages.h"
#include "scheduler/sandbox.h"
#include "scheduler/schedule.h"
#include "scheduler/switches.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::scheduler {
namespace {

using web::sent;
using web::ticked;

constexpr TextSet SCHED_TYPES{"daily", "weekly", "monthly", "once", "cron"};

// --- The form ---

// The day on which that time comes next.
std::string next_date(const std::string& time) {
    const auto next = next_run_after({.sched_type = "daily", .sched_time = time});
    return next ? local_time(*next, "%Y-%m-%d").value_or("") : "";
}

// Another one as soon as anything is saved with this form. A form of yesterday would take back what
// was written since, scripts included.
std::string edition_of(const Job& job) {
    const json_array all{job.name,      job.enabled,      job.kind,       job.script,
                         job.interp,    job.sched_type,   job.sched_time, job.sched_dow,
                         job.sched_dom, job.sched_date,   job.cron,       job.output,
                         job.allow_net, job.replace_same, job.notify_fail};
    return hex(sha256(dump_json(all)));
}

json_object form_values(const Job& job) {
    const bool file = job.kind == "file", has_date = job.sched_type == "once";
    const std::string time = job.sched_time.empty() ? "02:00" : job.sched_time;
    return {{"id", job.id},
            {"name", job.name},
            {"kind", job.kind},
            {"script_text", file ? "" : job.script},
            {"script_path", file ? job.script : ""},
            {"interp", job.interp},
            {"output_tok", storage::path_token(job.output)},
            {"sched_type", job.sched_type},
            {"sched_time", time},
            {"sched_dow", job.sched_dow},
            {"sched_dom", job.sched_dom ? job.sched_dom : 1},
            {"sched_date", has_date ? job.sched_date : next_date(time)},
            {"cron", job.cron},
            {"allow_net", job.allow_net},
            {"replace_same", job.replace_same},
            {"notify_fail", job.notify_fail},
            {"enabled", job.enabled}};
}

std::string trouble_with_output(const Job& job) {
    try {
        if (is_folder(storage::safe_subpath(job.output, storage::owner_jail(job.owner)))) return "";
    } catch (const OsError&) {  // people look for another folder where theirs has really gone
        return t("disk_away_head");
    } catch (const ValueError&) {
    }
    return t("sch_output_missing");
}

// Those that the owner can choose. The job's own comes first where it isn't among them: it has
// gone, or there are too many to list.
json_array folders_for(const Job& job) {
    json_array folders = storage::dest_folders(storage::owner_jail(job.owner));
    const std::string own = storage::path_token(job.output);
    const bool listed = std::ranges::any_of(
        folders, [&](const json& folder) { return text_of(member(folder, "tok")) == own; });
    if (own.empty() || listed) return folders;
    const std::string trouble = trouble_with_output(job);
    const std::string name =
        trouble.empty() ? disp(job.output) : "⚠ " + disp(job.output) + " — " + trouble;
    folders.insert(folders.begin(), json{{"tok", own}, {"depth", 0}, {"name", name}});
    return folders;
}

Response form_page(const Job& job, const std::string& edition) {
    const Limits limits = job_limits();
    json_array libs;
    for (const auto& [name, version] : job_libs_list()) libs.push_back({name, version});
    return web::page("JOB_EDIT", {{"j", form_values(job)},
                                  {"folders", folders_for(job)},
                                  {"editing", !job.id.empty()},
                                  {"edition", edition},
                                  {"net_blocked", jobs_net_blocked()},
                                  {"libs", libs},
                                  {"lim",
                                   {{"timeout_s", limits.timeout_s},
                                    {"mem_mb", limits.mem_mb},
                                    {"cpu_pct", limits.cpu_pct}}}});
}

// --- What is sent. Each part refuses with the message for the user ---

struct Refused {
    std::string message;
};

std::string with_plain_ends(const std::string& text) {
    return replace_all(text, "\r\n", "\n");
}

void read_inline_script(Job& job) {
    const std::string text = request().form().get("script_text");
    if (trim(text).empty()) throw Refused{t("sch_script_empty")};
    if (int64_t(text.size()) > JOB_SCRIPT_MAX) throw Refused{t("sch_script_big")};
    // Browsers send other line ends than a script may have: saving it unchanged changes nothing.
    const bool same = job.kind == "inline" && with_plain_ends(text) == with_plain_ends(job.script);
    if (!same) job.script = text;
    job.kind = "inline";
}

// Slashes without end lead to a place all the same, and would be stored with the job.
std::string real_place(const std::string& path, const std::string& jail) {
    if (path.size() >= PATH_MAX) throw ValueError("path is too long");
    try {
        return storage::safe_subpath(path, jail);
    } catch (const OsError&) {
        throw Refused{t("disk_away_head")};
    }
}

void read_script_file(Job& job, const std::string& jail) {
    std::string path = sent("script_path");
    path.erase(0, path.find_first_not_of('/'));
    std::string real;
    try {
        real = real_place(path, jail);
    } catch (const ValueError&) {
        throw Refused{t("sch_script_missing")};
    }
    const auto status = stat_of(real);
    if (path.empty() || !status || !S_ISREG(status->st_mode))
        throw Refused{t("sch_script_missing")};
    if (status->st_size > JOB_SCRIPT_MAX) throw Refused{t("sch_script_big")};
    job.kind = "file";
    job.script = path;
}

void read_output(Job& job, const std::string& jail) {
    try {
        const std::string output = storage::detok(sent("output"));
        if (!is_folder(real_place(output, jail))) throw ValueError("no folder");
        job.output = output;
    } catch (const ValueError&) {
        throw Refused{t("sch_output_bad")};
    }
}

void read_schedule(Job& job) {
    const auto refuse = [](const std::string& error) {
        throw Refused{fill(t("sch_cron_bad"), {{"err", error}})};
    };
    job.cron = sent("cron");
    if (job.cron.size() > CRON_MAX) refuse("too long");
    job.sched_time = hhmm(request().form().get("sched_time")).text();
    job.sched_dow = int_in(sent("sched_dow"), 0, 0, 6);
    job.sched_dom = int_in(sent("sched_dom"), 1, 1, 31);
    const std::string date = sent("sched_date");
    job.sched_date = parse_date(date) ? date : "";
    job.sched_type = request().form().get("sched_type");
    if (ticked("use_cron")) {
        job.sched_type = "cron";
        try {
            parse_cron(job.cron);
        } catch (const ValueError& error) {
            refuse(error.what());
        }
    } else if (job.sched_type == "cron" || !SCHED_TYPES.contains(job.sched_type)) {
        job.sched_type = "daily";
    }
    if (job.sched_type == "once" && job.sched_date.empty()) refuse("date");
}

auto schedule_of(const Job& job) {
    return std::tuple(job.enabled, job.sched_type, job.sched_time, job.sched_dow, job.sched_dom,
                      job.sched_date, job.cron);
}

void read_form(Job& job) {
    const auto schedule = schedule_of(job);
    const bool was_over = !job.id.empty() && is_over(job);
    const std::string jail = storage::owner_jail(job.owner);
    job.name = sent("name");
    if (!accounts::valid_job_name(job.name)) throw Refused{t("sch_name_bad")};
    job.interp = request().form().get("interp");
    if (job.interp != "sh") job.interp = "python3";
    if (request().form().get("kind") == "file")
        read_script_file(job, jail);
    else
        read_inline_script(job);
    read_output(job, jail);
    read_schedule(job);
    job.enabled = ticked("enabled");
    job.allow_net = ticked("allow_net");
    job.replace_same = ticked("replace_same");
    job.notify_fail = ticked("notify_fail");
    const Limits limits = job_limits();
    job.timeout_s = limits.timeout_s;
    job.max_mem_mb = limits.mem_mb;
    // A run that is due may wait for its turn right now.
    if (!job.next_run || schedule_of(job) != schedule) job.next_run = next_run_after(job);
    // The panel switched it off after its run, not its owner: with another time it is wanted again.
    if (was_over && job.next_run) job.enabled = true;
}

}  // namespace

Response scheduler_new() {
    return form_page({.owner = session().text("user")}, "");
}

Response scheduler_edit(const std::string& jid) {
    const Job job = job_or_404(jid);
    return form_page(job, edition_of(job));
}

Response scheduler_save() {
    const std::string id = sent("id"), user = session().text("user");
    const std::string too_many =
        fill(t("sch_limit_reached"), {{"n", std::to_string(JOBS_PER_OWNER)}});
    const std::optional<int> most =
        accounts::is_admin() ? std::nullopt : std::optional(JOBS_PER_OWNER);
    if (id.empty() && most && int(jobs_for(user).size()) >= *most)
        return web::back(url_for("scheduler"), too_many);

    Job job = id.empty() ? Job{.owner = user, .created = now()} : job_or_404(id);
    const std::string edition = edition_of(job);
    try {
        read_form(job);
    } catch (const Refused& problem) {
        return web::back(
            id.empty() ? url_for("scheduler_new") : url_for("scheduler_edit", {{"jid", id}}),
            problem.message);
    }
    const bool changed = !id.empty() && !web::still_shows(edition);
    if (changed || (job.enabled && is_over(job))) {
        flash(t(changed ? "sch_changed" : "sch_over"), "err");
        return form_page(job, edition);
    }
    if (id.empty()) {
        job.id = base64url(random_bytes(9));
        // Counts again: other requests may have added some.
        if (!job_add(job, most)) return web::back(url_for("scheduler"), too_many);
    } else {
        job_update(job);
    }
    log_info("job SAVED id=%s name=%r owner=%s by=%s type=%s out=%r net=%s", job.id, job.name,
             job.owner, user, job.sched_type, job.output, job.allow_net ? "True" : "False");
    flash(t("sch_saved"));
    return redirect(url_for("scheduler"));
}

}  // namespace zarn::scheduler
