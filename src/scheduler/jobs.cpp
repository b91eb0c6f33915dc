#include "scheduler/jobs.h"

#include <cctype>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::scheduler {
namespace {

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

}  // namespace

std::string owner_jail(const std::string& owner) {
    if (text_of(accounts::user_value(owner, "role")) == "admin") return STORAGE_ROOT;
    return join_path(STORAGE_ROOT, owner.empty() ? std::string(1, '\0') : owner);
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

int delete_jobs_of(const std::string& owner) {
    const int deleted = db([&](Db& d) {
        d.run("DELETE FROM job_runs WHERE job_id IN (SELECT id FROM jobs WHERE owner = ?)", owner);
        return int(d.run("DELETE FROM jobs WHERE owner = ?", owner));
    });
    remove_tree(owner_job_dir(owner));
    return deleted;
}

}  // namespace zarn::scheduler
