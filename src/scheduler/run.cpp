#include "scheduler/run.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <mutex>

#include "core/constants.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "scheduler/failure_mail.h"
#include "scheduler/outputs.h"
#include "scheduler/running.h"
#include "scheduler/runs.h"
#include "scheduler/sandbox.h"
#include "scheduler/schedule.h"
#include "scheduler/units.h"
#include "scheduler/watch.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/paths.h"
#include "storage/quota.h"

namespace zarn::scheduler {
namespace {

// --- What an earlier panel left behind ---

struct Leftovers {
    std::mutex lock;
    std::condition_variable gone;
    bool waiting = false;
    std::vector<std::string> units, folders;
};
Leftovers& leftovers() {
    static Leftovers& left = *new Leftovers;
    return left;
}

// Below the work folder.
std::vector<std::string> run_folders() {
    std::vector<std::string> folders;
    if (!is_folder(JOBS_TMP)) return folders;
    const Folder work(real_path(JOBS_TMP));
    for (const Entry& owner : work.list()) {
        if (owner.type != DT_DIR) continue;
        // Earlier versions had the folders of runs here, among those of the owners.
        if (owner.name.starts_with("job-") && work.status(owner.name + "/script")) {
            folders.push_back(owner.name);
            continue;
        }
        for (const Entry& entry : work.below(owner.name).list())
            if (entry.type == DT_DIR && entry.name.starts_with("job-"))
                folders.push_back(join_path(owner.name, entry.name));
    }
    return folders;
}

void wait_for_clean_up() {
    std::unique_lock lock(leftovers().lock);
    leftovers().gone.wait(lock, [] { return !leftovers().waiting; });
}

// --- The script ---

std::string read_script_file(const Job& job) {
    const std::string path = storage::safe_subpath(job.script, storage::owner_jail(job.owner));
    if (!is_file(path)) throw ValueError("script file not found");
    const Fd file = open_real(path, O_RDONLY | O_NONBLOCK);
    struct stat status {};
    if (::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        throw ValueError("script file not found");
    if (status.st_size > JOB_SCRIPT_MAX) throw ValueError("script file too large");
    std::string text;
    while (int64_t(text.size()) <= JOB_SCRIPT_MAX) {
        const std::string more = read_some(file.get(), 64 << 10);
        if (more.empty()) break;
        text += more;
    }
    return valid_utf8(text);
}

std::string job_script_text(const Job& job) {
    // Browsers send "\r\n", which a shell takes for a part of the command.
    const std::string text =
        job.kind == "file" ? read_script_file(job) : replace_all(job.script, "\r\n", "\n");
    if (int64_t(text.size()) > JOB_SCRIPT_MAX) throw ValueError("script too large");
    return text;
}

// --- The folders ---

constexpr Ownership OF_ROOT{0, 0, 0700};

Folder make_for(const Ownership& owner, const Folder& place, const std::string& name) {
    place.make(name, 0700);
    place.give(name, owner);
    return place.below(name);
}

// With what its jobs keep and what they work on. Nothing on the way to a script's folders belongs to its
// account: the service manager brings it there.
Folder folder_of_owner(const Job& job) {
    const std::string path = owner_job_dir(job.owner);
    storage::require_disk(path);  // or a script would begin anew, without what it has kept
    make_folders(parent_path(path));
    const Folder all(parent_path(path));
    all.give(".", {0, 0, 0711});
    return make_for(OF_ROOT, all, base_name(path));
}

// A folder of a script, with all that lies in it. What earlier runs kept belongs to the accounts that they
// had, and a script can have lent what it has open to another: from here on only this account can change it.
void hand_over(const Folder& place, const std::string& name, const storage::HostUser& account) {
    const Ownership of_script{account.id, account.group, 0770};
    walk_tree(make_for(of_script, place, name), true, [&](const WalkEntry& entry) {
        if (entry.type == DT_LNK) return true;
        const std::string path(entry.name);
        const struct stat& now = *entry.status;
        const mode_t mode = (now.st_mode & 0775) | (entry.type == DT_DIR ? 0700 : 0400);
        if (now.st_uid != account.id || now.st_gid != account.group || (now.st_mode & 0777) != mode)
            entry.folder.give(path, {account.id, account.group, mode});
        if (entry.type == DT_REG &&
            is_being_written(entry.folder.open(path, O_RDONLY | O_NONBLOCK).get()))
            throw OsError(EBUSY, path);
        return true;
    });
}

// The folders of one run, gone with this object.
class WorkFolder {
  public:
    WorkFolder(const Job& job, const storage::HostUser& account) : WorkFolder(job) {
        hand_over(make_for(OF_ROOT, owner_, "state"), job.id, account);

        const Folder run = owner_.below(name_);
        for (const char* name : {"out", "tmp", "state"}) hand_over(run, name, account);
        const Folder script = make_for({0, 0, 0755}, run, "script");
        script.replace(script_name(job), job_script_text(job));
        write_min_passwd(script, account);
    }
    ~WorkFolder() {
        try {
            if (const Removed gone = owner_.remove_tree(name_); !gone) throw OsError(gone.error);
        } catch (const std::exception& error) {
            log_warning("scheduler: %s stays: %s", name_, error);
        }
    }
    WorkFolder(const WorkFolder&) = delete;

    void take_back(const storage::HostUser& account) const {
        for (const char* name : {"out", "state"}) hand_over(owner_.below(name_), name, account);
    }

    // What the script noted counts from here on, since its files are delivered. A script notes how far it
    // came: after any other end, also of the panel or the host, it would never make them again.
    void keep_state() const {
        const std::string state = join_path(name_, "state");
        try {
            if (!owner_.below(state).list().empty()) flush_disk(folders.state);
            // At once: a power cut in between would leave none.
            if (::renameat2(owner_.fd(), state.c_str(), owner_.fd(), kept_.c_str(),
                            RENAME_EXCHANGE) == 0)
                return;
            if (errno != EINVAL) throw_errno(kept_);
            owner_.rename_over(kept_, join_path(name_, "old"));  // this disk can't
            owner_.rename_over(state, kept_);
        } catch (const OsError& error) {  // the job may have been deleted meanwhile
            log_warning("scheduler: %s stays as it was: %s", kept_, error);
        }
    }

    RunFolders folders;

  private:
    explicit WorkFolder(const Job& job)
        : owner_(folder_of_owner(job)),
          name_("job-" + hex(random_bytes(8))),
          kept_(join_path("state", job.id)) {
        folders.kept = job_state_dir(job.owner, job.id);
        folders.run = join_path(owner_job_dir(job.owner), name_);
        folders.script = join_path(folders.run, "script");
        folders.out = join_path(folders.run, "out");
        folders.tmp = join_path(folders.run, "tmp");
        folders.state = join_path(folders.run, "state");
        owner_.make(name_, 0700);
    }

    const Folder owner_;
    const std::string name_, kept_;
};

// --- The run ---

void check_sandbox() {
    if (sandbox_available()) return;
    if (!find_program("systemd-run").empty())
        throw std::runtime_error(
            "the system D-Bus is not running, so the job sandbox (systemd-run) cannot start. Run "
            "`systemctl start dbus` on the server (ZarnStorage also tries this at boot).");
    throw std::runtime_error("systemd-run is unavailable — refusing to run unsandboxed");
}

// The last thing in a log, which is shortened so that it stays.
void add_line(std::string& log, const std::string& text) {
    const std::string line = "\n[scheduler] " + text + "\n";
    const size_t room = JOB_LOG_MAX - std::min<size_t>(JOB_LOG_MAX, length(line));
    log = last_characters(log, room) + line;
}

std::string transferred(const Job& job, const Delivered& delivered) {
    std::string text = format("transferred to %s: %s", job.output.empty() ? "/" : disp(job.output),
                              disp(join(delivered.first, ", ")));
    const int others = delivered.files - int(delivered.first.size());
    return others ? text + format(" …(+%d more)", others) : text;
}

// Starts the script and waits for its end, or ends it.
void execute(const Job& job, const storage::HostUser& account, const WorkFolder& work,
             const std::optional<Room>& room, const StateSize& most_state, JobRun& result) {
    const Limits limits = job_limits();
    const std::string unit = unit_name(job.id, result.started);
    if (const auto why = announce_unit(job.id, unit); !why.empty()) throw std::runtime_error(why);

    const auto printed = std::make_shared<std::atomic<uint64_t>>(0);
    PrintedText out, err;
    const auto into = [&](PrintedText& log) {
        return [&](std::string_view bytes) {
            log.add(bytes);
            *printed += bytes.size();
        };
    };
    bool timed_out = false;
    try {
        const RunGuard guard({.job = job,
                              .folders = work.folders,
                              .printed = printed,
                              .most_state = most_state,
                              .room = room});
        result.exit_code = run(sandbox_argv(unit, job, account, work.folders, limits),
                               {.timeout = std::chrono::seconds(limits.timeout_s + 30),
                                .on_out = into(out),
                                .on_err = into(err),
                                .output_owner = account.id})
                               .status;
    } catch (const TimeoutError&) {
        timed_out = true;
    } catch (...) {
        unit_stop(unit);
        throw;
    }
    // Also after a good end: it can have lost sight of a script that goes on, and whoever still has a file
    // open would change it after its delivery.
    unit_stop(unit);
    if (timed_out) result.exit_code = 124;
    result.out = out.text();
    result.err = timed_out ? "timed out" : err.text();
    result.status = job_status(result.exit_code, unit_result(unit));
}

// The whole run. What it throws is the reason why the script didn't begin.
int carry_out(const Job& job, Trigger trigger, JobRun& result) {
    job_run_begin(job.id, result.started);
    // Not before the time that it was due, should the clock have been set back since.
    if (trigger == Trigger::schedule)
        job_reschedule(job.id, std::max(now(), job.next_run.value_or(0)));
    check_sandbox();
    ensure_job_users();
    const auto room = storage::quota_remaining(
        storage::Owners().owning_tenant_of(join_path(storage::owner_jail(job.owner), job.output)));
    make_output_folder(job, room);
    const storage::HostUser account = job_run_account(slot_of(job.id));
    const WorkFolder work(job, account);
    const Limits limits = job_limits();
    log_info("job START id=%s name=%r owner=%s user=%s trigger=%s net=%s limits=%ds/%dMB/%d%%",
             job.id, job.name, job.owner, account.name,
             trigger == Trigger::schedule ? "schedule" : "manual", job.allow_net ? "True" : "False",
             limits.timeout_s, limits.mem_mb, limits.cpu_pct);
    const StateSize most_state = most_state_of(job);
    execute(job, account, work, room, most_state, result);

    std::string why = announce_unit(job.id, "");
    try {
        if (why.empty() && result.status == "ok") work.take_back(account);
        // It may have filled its folder since the last look.
        if (why.empty()) why = check_state(work.folders.state, most_state);
        if (!why.empty()) {
            result.status = "error";
            add_line(result.err, "stopped: " + why);
        }
        if (result.status != "ok") return 0;
        // Its folder may have been moved since the run began.
        const Job latest = job_get(job.id).value_or(job);
        const Delivered delivered = publish_outputs(latest, work.folders.out);
        work.keep_state();
        if (delivered.files) add_line(result.out, transferred(latest, delivered));
        return delivered.files;
    } catch (const std::exception& error) {
        result.status = "error";
        add_line(result.err, format("could not transfer output: %s", error));
        return 0;
    }
}

// What a restart or a power cut left of the runs of then.
void record_cut_off_runs() {
    for (JobRun& run : runs_under_way()) {
        const auto job = job_get(run.job_id);
        if (!job) continue;
        run.finished = now();
        run.status = "error";
        run.exit_code = -1;
        run.err = "ZarnStorage or its server was restarted before the end of this run was recorded";
        log_warning("job id=%s was cut off by a restart", job->id);
        notify_job_failure(*job, run);
        job_run_record(run);
    }
}

void run_and_record(const Job& job, Trigger trigger) {
    constexpr size_t MOST_REASON = 2000;
    JobRun result{.job_id = job.id, .started = now()};
    int published = 0;
    std::string failure;
    try {
        published = carry_out(job, trigger, result);
    } catch (const QuotaExceeded& error) {
        result.status = "skipped";
        failure = error.what();
    } catch (const std::exception& error) {
        result.status = "error";
        failure = error.what();
    }
    if (!failure.empty()) {
        result.exit_code = -1;
        result.out.clear();
        result.err = cut(valid_utf8(failure), MOST_REASON);
        log_warning("job FAILED id=%s: %s", job.id, failure);
    }
    result.finished = now();
    notify_job_failure(job, result);  // first: a full disk may keep no record
    job_run_record(result);
    if (failure.empty())
        log_info("job END id=%s status=%s rc=%s in %.1fs published=%d", job.id, result.status,
                 result.exit_code, result.finished - result.started, published);
}

}  // namespace

void run_job(const Job& job, Trigger trigger) {
    struct Held {
        const std::string& id;
        ~Held() { free_slot(id); }
    } slot{job.id};
    wait_for_clean_up();
    // From here on a deleted owner waits for this run; before, the job may have gone with him.
    const auto now_stored = job_get(job.id);
    if (scheduler_suspended() || !now_stored) return;
    run_and_record(*now_stored, trigger);
}

void list_leftovers() {
    Leftovers& left = leftovers();
    std::lock_guard lock(left.lock);
    left.waiting = true;
    left.units = running_units();
    try {
        left.folders = run_folders();
    } catch (const OsError& error) {
        log_warning("scheduler: could not look for old run folders: %s", error);
    }
}

void clean_up() {
    Leftovers& left = leftovers();
    // Nobody changes the lists meanwhile. The units first: they still write to the folders.
    for (const std::string& unit : left.units) {
        log_warning("scheduler: ending %s, which an earlier start of the panel left running", unit);
        unit_stop(unit);
        unit_result(unit);
    }
    for (const std::string& folder : left.folders) {
        try {
            Folder(real_path(JOBS_TMP)).remove_tree(folder);
        } catch (const std::exception& error) {
            log_warning("scheduler: %s stays: %s", folder, error);
        }
    }
    try {
        record_cut_off_runs();
    } catch (...) {
        log_exception("scheduler: could not record the runs that a restart cut off");
    }
    std::lock_guard lock(left.lock);
    left.waiting = false;
    left.gone.notify_all();
}

}  // namespace zarn::scheduler
