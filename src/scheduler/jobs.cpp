#include "scheduler/jobs.h"

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"

namespace zarn::scheduler {

std::string owner_jail(const std::string& owner) {
    if (text_of(accounts::user_value(owner, "role")) == "admin") return STORAGE_ROOT;
    return join_path(STORAGE_ROOT, owner.empty() ? std::string(1, '\0') : owner);
}

std::vector<JobPaths> job_paths() {
    return db([](Db& d) {
        std::vector<JobPaths> jobs;
        for (const Row& row : d.all("SELECT id, owner, kind, output, script FROM jobs ORDER BY name")) {
            JobPaths job{row["id"].text(), row["owner"].text()};
            if (!row["output"].is_null()) job.output = row["output"].text();
            if (row["kind"].text() == "file" && !row["script"].is_null()) job.script_file = row["script"].text();
            jobs.push_back(std::move(job));
        }
        return jobs;
    });
}

void set_job_paths(const JobPaths& job) {
    db([&](Db& d) {
        d.run("UPDATE jobs SET output = ? WHERE id = ?", job.output, job.id);
        if (job.script_file) d.run("UPDATE jobs SET script = ? WHERE id = ?", job.script_file, job.id);
    });
}

}  // namespace zarn::scheduler
