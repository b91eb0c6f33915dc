#include "scheduler/runs.h"

#include <algorithm>

#include "core/db.h"
#include "platform/fixed_texts.h"
#include "platform/text.h"
#include "scheduler/switches.h"

namespace zarn::scheduler {
namespace {

constexpr const char* BEGUN = "begun";  // the column `note` of a run until its end is recorded

constexpr TextSet OF_THE_SCRIPT{"exit-code", "signal", "core-dump", ""};

JobRun run_in(const Row& row) {
    return {.id = row["id"].integer(),
            .job_id = row["job_id"].text(),
            .started = row["started"].real(),
            .finished = row["finished"].real(),
            .duration = row["duration"].real(),
            .status = row["status"].text(),
            .exit_code = int(row["exit_code"].integer()),
            .out = row["stdout"].text(),
            .err = row["stderr"].text()};
}

void trim_runs(Db& d, const std::string& job_id, int keep) {
    d.run(
        "DELETE FROM job_runs WHERE job_id = ?1 AND note IS NOT ?2 AND id NOT IN (SELECT id FROM "
        "job_runs WHERE job_id = ?1 AND note IS NOT ?2 ORDER BY id DESC LIMIT ?3)",
        job_id, BEGUN, keep);
}

}  // namespace

std::vector<JobRun> job_runs(const std::string& job_id, int limit) {
    std::vector<JobRun> runs;
    for (const Row& row : db([&](Db& d) {
             return d.all(
                 "SELECT * FROM job_runs WHERE job_id = ? AND note IS NOT ? ORDER BY id DESC "
                 "LIMIT ?",
                 job_id, BEGUN, limit);
         }))
        runs.push_back(run_in(row));
    return runs;
}

std::optional<JobRun> job_run_get(int64_t id) {
    const auto row = db([&](Db& d) {
        return d.one("SELECT * FROM job_runs WHERE id = ? AND note IS NOT ?", id, BEGUN);
    });
    if (!row) return {};
    return run_in(*row);
}

void job_run_begin(const std::string& job_id, double started) {
    db([&](Db& d) {
        d.run("INSERT INTO job_runs (job_id, started, note) VALUES (?, ?, ?)", job_id, started,
              BEGUN);
    });
}

std::vector<JobRun> runs_under_way() {
    std::vector<JobRun> runs;
    for (const Row& row :
         db([](Db& d) { return d.all("SELECT * FROM job_runs WHERE note = ?", BEGUN); }))
        runs.push_back(run_in(row));
    return runs;
}

void job_run_record(const JobRun& run) {
    const int keep = job_limits().runs_keep;
    db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");
        d.run("DELETE FROM job_runs WHERE job_id = ? AND note = ?", run.job_id, BEGUN);
        if (!d.one("SELECT 1 FROM jobs WHERE id = ?", run.job_id)) return;  // deleted meanwhile
        d.run(
            "INSERT INTO job_runs (job_id, started, finished, duration, status, exit_code, "
            "stdout, stderr, note) VALUES (?, ?, ?, ?, ?, ?, ?, ?, '')",
            run.job_id, run.started, run.finished, std::max(0.0, run.finished - run.started),
            run.status, run.exit_code, cut(run.out, JOB_LOG_MAX), cut(run.err, JOB_LOG_MAX));
        trim_runs(d, run.job_id, keep);
        d.run("UPDATE jobs SET last_run = ?, last_status = ? WHERE id = ?", run.finished,
              run.status, run.job_id);
    });
}

void trim_job_runs(int keep) {
    db([&](Db& d) {
        for (const Row& row : d.all("SELECT DISTINCT job_id FROM job_runs"))
            trim_runs(d, row[0].text(), keep);
    });
}

std::string job_status(int exit_code, const std::string& result) {
    if (result == "timeout" || exit_code == 124) return "timeout";
    if (result == "oom-kill") return "oom-kill";
    // The sandbox also ends with 0 when it loses sight of the script.
    if (exit_code == 0 && (result == "success" || result.empty())) return "ok";
    return OF_THE_SCRIPT.contains(result) ? "exit-code" : "error";
}

}  // namespace zarn::scheduler
