#include "scheduler/jobs.h"

#include <cctype>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "scheduler/running.h"

namespace zarn::scheduler {
namespace {

json_object columns_of(const Job& job) {
    const auto time = [](const std::optional<double>& ts) { return ts ? json(*ts) : json(); };
    return {{"id", job.id},
            {"owner", job.owner},
            {"name", job.name},
            {"enabled", job.enabled},
            {"kind", job.kind},
            {"script", job.script},
            {"interp", job.interp},
            {"sched_type", job.sched_type},
            {"sched_time", job.sched_time},
            {"sched_dow", job.sched_dow},
            {"sched_dom", job.sched_dom},
            {"sched_date", job.sched_date},
            {"cron", job.cron},
            {"output", job.output},
            {"timeout_s", job.timeout_s},
            {"max_mem_mb", job.max_mem_mb},
            {"allow_net", job.allow_net},
            {"replace_same", job.replace_same},
            {"notify_fail", job.notify_fail},
            {"created", job.created},
            {"last_run", time(job.last_run)},
            {"next_run", time(job.next_run)},
            {"last_status", job.last_status.empty() ? json() : json(job.last_status)}};
}

std::optional<double> time_in(const SqlValue& value) {
    if (value.is_null()) return {};
    return value.real();
}

}  // namespace

Job job_row(const Row& row) {
    return {.id = row["id"].text(),
            .owner = row["owner"].text(),
            .name = row["name"].text(),
            .enabled = row["enabled"].integer() != 0,
            .kind = row["kind"].text(),
            .script = row["script"].text(),
            .interp = row["interp"].text(),
            .sched_type = row["sched_type"].text(),
            .sched_time = row["sched_time"].text(),
            .sched_dow = int(row["sched_dow"].integer()),
            .sched_dom = int(row["sched_dom"].integer()),
            .sched_date = row["sched_date"].text(),
            .cron = row["cron"].text(),
            .output = row["output"].text(),
            .timeout_s = int(row["timeout_s"].integer()),
            .max_mem_mb = int(row["max_mem_mb"].integer()),
            .allow_net = row["allow_net"].integer() != 0,
            .replace_same = row["replace_same"].integer() != 0,
            .notify_fail = row["notify_fail"].integer() != 0,
            .created = row["created"].real(),
            .last_run = time_in(row["last_run"]),
            .next_run = time_in(row["next_run"]),
            .last_status = row["last_status"].text()};
}

std::optional<Job> job_get(const std::string& id) {
    const auto row = db([&](Db& d) { return d.one("SELECT * FROM jobs WHERE id = ?", id); });
    if (!row) return {};
    return job_row(*row);
}

std::vector<Job> jobs_for(const std::optional<std::string>& owner) {
    const auto rows = db([&](Db& d) {
        // Earlier versions stored schedules of any length.
        return d.all(
            "SELECT id, owner, name, enabled, kind, '' AS script, interp, sched_type, sched_time, "
            "sched_dow, sched_dom, substr(sched_date, 1, 11) AS sched_date, "
            "substr(cron, 1, 501) AS cron, output, timeout_s, max_mem_mb, allow_net, "
            "replace_same, notify_fail, created, last_run, next_run, last_status FROM jobs "
            "WHERE owner = coalesce(?, owner) ORDER BY name",
            owner);
    });
    std::vector<Job> jobs;
    for (const Row& row : rows) jobs.push_back(job_row(row));
    return jobs;
}

bool job_add(const Job& job, std::optional<int> most) {
    return db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");  // of two requests at once, one counts the other's job
        const auto row = d.one("SELECT count(*) FROM jobs WHERE owner = ?", job.owner);
        if (most && (*row)[0].integer() >= *most) return false;
        d.run_named(
            "INSERT INTO jobs (id, owner, name, enabled, kind, script, interp, sched_type, "
            "sched_time, sched_dow, sched_dom, sched_date, cron, output, timeout_s, "
            "max_mem_mb, allow_net, replace_same, notify_fail, created, last_run, next_run, "
            "last_status) VALUES (:id, :owner, :name, :enabled, :kind, :script, :interp, "
            ":sched_type, :sched_time, :sched_dow, :sched_dom, :sched_date, :cron, :output, "
            ":timeout_s, :max_mem_mb, :allow_net, :replace_same, :notify_fail, :created, "
            ":last_run, :next_run, :last_status)",
            columns_of(job));
        return true;
    });
}

void job_update(const Job& job) {
    db([&](Db& d) {
        d.run_named(
            "UPDATE jobs SET name = :name, enabled = :enabled, kind = :kind, "
            "script = :script, interp = :interp, sched_type = :sched_type, "
            "sched_time = :sched_time, sched_dow = :sched_dow, sched_dom = :sched_dom, "
            "sched_date = :sched_date, cron = :cron, output = :output, "
            "timeout_s = :timeout_s, max_mem_mb = :max_mem_mb, allow_net = :allow_net, "
            "replace_same = :replace_same, notify_fail = :notify_fail, "
            "next_run = :next_run WHERE id = :id",
            columns_of(job));
    });
}

void job_delete(const std::string& id) {
    const auto owner = db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");
        auto row = d.one("SELECT owner FROM jobs WHERE id = ?", id);
        d.run("DELETE FROM job_runs WHERE job_id = ?", id);
        d.run("DELETE FROM jobs WHERE id = ?", id);
        return row;
    });
    if (owner) remove_tree(job_state_dir((*owner)[0].text(), id));
}

int purge_orphan_jobs() {
    const json_object users = accounts::web_users();
    if (users.empty()) return 0;
    int deleted = 0;
    for (const Job& job : jobs_for()) {
        if (users.contains(job.owner)) continue;
        log_warning("scheduler: deleting orphaned job id=%s name=%r owner=%r (no such user)",
                    job.id, job.name, job.owner);
        job_delete(job.id);
        deleted++;
    }
    return deleted;
}

int delete_all_of(const NoRuns& user) {
    const std::string& owner = user.owner;
    const int deleted = db([&](Db& d) {
        d.run("DELETE FROM job_runs WHERE job_id IN (SELECT id FROM jobs WHERE owner = ?)", owner);
        return int(d.run("DELETE FROM jobs WHERE owner = ?", owner));
    });
    remove_tree(owner_job_dir(owner));
    return deleted;
}

std::string owner_job_dir(const std::string& owner) {
    std::string key = owner.empty() ? "_" : "";
    for (size_t i = 0; i < owner.size();) {
        const uint32_t c = decode_utf8(owner, i);
        key +=
            c < 0x80 && (std::isalnum(int(c)) || c == '_' || c == '.' || c == '-') ? char(c) : '_';
    }
    // "." and ".." would be the work folder itself or what lies above it.
    return join_path(real_path(JOBS_TMP), key.find_first_not_of('.') == key.npos ? "_" : key);
}

std::string job_state_dir(const std::string& owner, const std::string& id) {
    return join_path(join_path(owner_job_dir(owner), "state"), id);
}

std::vector<JobPaths> job_paths() {
    return db([](Db& d) {
        std::vector<JobPaths> jobs;
        for (const Row& row :
             d.all("SELECT id, owner, kind, output, script FROM jobs ORDER BY name")) {
            JobPaths job{row["id"].text(), row["owner"].text()};
            if (!row["output"].is_null()) job.output = row["output"].text();
            if (row["kind"].text() == "file" && !row["script"].is_null())
                job.script_file = row["script"].text();
            jobs.push_back(std::move(job));
        }
        return jobs;
    });
}

void set_job_paths(const JobPaths& job) {
    db([&](Db& d) {
        d.run("UPDATE jobs SET output = ? WHERE id = ?", job.output, job.id);
        if (job.script_file)
            d.run("UPDATE jobs SET script = ? WHERE id = ?", job.script_file, job.id);
    });
}

}  // namespace zarn::scheduler
