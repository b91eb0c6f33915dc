#include "scheduler/jobs.h"

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <cctype>
#include <set>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "scheduler/running.h"

namespace zarn::scheduler {
BOOST_DESCRIBE_STRUCT(Job, (),
                      (id, owner, name, enabled, kind, script, interp, sched_type, sched_time,
                       sched_dow, sched_dom, sched_date, cron, output, timeout_s, max_mem_mb,
                       allow_net, replace_same, notify_fail, created, last_run, next_run,
                       last_status))

namespace {

void for_columns(auto&& job, const auto& visit) {
    boost::mp11::mp_for_each<boost::describe::describe_members<Job, boost::describe::mod_public>>(
        [&](auto column) { visit(std::string(column.name), job.*column.pointer); });
}

// For SQL: "% = :%" becomes "id = :id, name = :name, ...".
std::string columns(const char* pattern, const std::set<std::string>& but = {}) {
    std::vector<std::string> all;
    for_columns(Job(), [&](const std::string& name, auto&) {
        if (!but.contains(name)) all.push_back(replace_all(pattern, "%", name));
    });
    return join(all, ", ");
}

json_object values_of(const Job& job) {
    json_object values;
    for_columns(job, [&](const std::string& name, auto& value) {
        values[name] = SqlValue(value).as_json();
    });
    if (job.last_status.empty()) values["last_status"] = nullptr;
    return values;
}

}  // namespace

Job job_row(const Row& row) {
    Job job;
    for_columns(job, [&](const std::string& name, auto& member) {
        const SqlValue& value = row[name];
        if constexpr (std::is_integral_v<std::decay_t<decltype(member)>>)
            member = value.integer();
        else if constexpr (std::is_same_v<decltype(member), std::string&>)
            member = value.text();
        else if (!value.is_null())
            member = value.real();
    });
    return job;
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
            "SELECT iif(kind = 'file', script, '') AS script, substr(sched_date, 1, 11) AS "
            "sched_date, "
            "substr(cron, 1, 501) AS cron, " +
                columns("%", {"script", "sched_date", "cron"}) +
                " FROM jobs WHERE owner = coalesce(?, owner) ORDER BY name",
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
        d.run_named("INSERT INTO jobs (" + columns("%") + ") VALUES (" + columns(":%") + ")",
                    values_of(job));
        return true;
    });
}

void job_update(const Job& job) {
    const std::string values = columns("% = :%", {"owner", "created", "last_run", "last_status"});
    db([&](Db& d) {
        d.run_named("UPDATE jobs SET " + values + " WHERE id = :id", values_of(job));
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

void set_job_paths(const Job& job) {
    db([&](Db& d) {
        d.run("UPDATE jobs SET output = ? WHERE id = ?", job.output, job.id);
        if (job.kind == "file")
            d.run("UPDATE jobs SET script = ? WHERE id = ?", job.script, job.id);
    });
}

}  // namespace zarn::scheduler
