#include "scheduler/run_pages.h"

#include "core/show.h"
#include "platform/files.h"
#include "platform/text.h"
#include "scheduler/job_pages.h"
#include "scheduler/running.h"
#include "scheduler/runs.h"
#include "scheduler/schedule.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/large_answers.h"
#include "web/pages.h"

namespace zarn::scheduler {
namespace {

json_object row_of(const JobRun& run) {
    const Pill pill = pill_for(run.status);
    return {{"id", run.id},
            {"pill", pill.look},
            {"label", pill.text},
            {"started_h", fmt_ts(run.started)},
            {"finished_h", fmt_ts(run.finished)},
            {"dur_h", format("%.1fs", run.duration)},
            {"exit_code", run.exit_code},
            {"stdout", run.out},
            {"stderr", run.err}};
}

// The job's folder in the file browser; "" where the user can't see it.
std::string output_href(const Job& job) {
    try {
        const std::string folder =
            storage::safe_subpath(job.output, storage::owner_jail(job.owner));
        const std::string root = storage::jail_root();
        if (!is_within(folder, root)) return "";
        return storage::browse_href(folder == root ? "" : folder.substr(root.size() + 1));
    } catch (const std::exception&) {
        return "";
    }
}

int64_t newest_of(const std::vector<JobRun>& runs) {
    return runs.empty() ? 0 : runs[0].id;
}

}  // namespace

Response scheduler_runs(const std::string& jid) {
    const Job job = job_or_404(jid);
    const Turn turn = web::turn_for_much_memory();  // the runs bring all that they printed
    const bool running = is_running(jid);  // first: a run that ends now is in the list then
    const auto runs = job_runs(jid);
    json_array rows;
    for (const JobRun& run : runs) rows.push_back(row_of(run));
    return web::page("JOB_RUNS",
                     {{"j", {{"id", job.id}, {"name", job.name}, {"output", disp(job.output)}}},
                      {"runs", rows},
                      {"sched_text", schedule_describe(job)},
                      {"running", running},
                      {"last_id", newest_of(runs)},
                      {"out_href", output_href(job)}});
}

Response scheduler_state(const std::string& jid) {
    job_or_404(jid);
    const bool running = is_running(jid);
    return json_response({{"running", running}, {"last_id", newest_of(job_runs(jid, 1))}});
}

Response scheduler_log(int64_t rid) {
    const auto run = job_run_get(rid);
    if (!run) fail(404);
    const Job job = job_or_404(run->job_id);
    return web::page("JOB_LOG", {{"j", {{"id", job.id}, {"name", job.name}}}, {"r", row_of(*run)}});
}

}  // namespace zarn::scheduler
