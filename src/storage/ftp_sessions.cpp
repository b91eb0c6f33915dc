#include "storage/ftp_sessions.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "accounts/ftp_guesses.h"
#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::storage {
namespace {

// What "/proc" tells of a process that has just ended is an error.
std::string status_of(const std::string& id) {
    try {
        return read_file("/proc/" + id + "/status");
    } catch (const OsError&) {
        return "";
    }
}

bool is_same(const Fd& a, const Fd& b) {
    struct stat first {
    }, second{};
    return ::fstat(a.get(), &first) == 0 && ::fstat(b.get(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

Fd place_of(const Process& process, const char* which) {
    return Fd(::open(format("/proc/%d/%s", process.id, which).c_str(), O_PATH | O_CLOEXEC));
}

// Whether a process stands in a folder or below it. Goes up from its working folder, as it could itself:
// mounts and moves on the way are those that it would meet. Nothing where nobody can tell: it has just
// ended, or gets no further up either.
std::optional<bool> stands_in(const Process& process, const Fd& folder) {
    Fd at = place_of(process, "cwd");
    while (folder && at && !is_same(at, folder)) {
        Fd above(::openat(at.get(), "..", O_PATH | O_CLOEXEC));
        if (above && is_same(above, at)) return false;
        at = std::move(above);
    }
    if (!folder || !at) return {};
    return true;
}

bool is_stray(const Process& process) {
    return stands_in(process, place_of(process, "root")) == false;
}

std::set<uid_t> users_of(const std::vector<std::string>& accounts) {
    const Owners owners;
    std::set<uid_t> users;
    for (const std::string& name : accounts)
        if (const FtpAccount* account = owners.account(name); account && account->has_unix_user)
            users.insert(account->uid);
    return users;
}

// Comes back when they have ended: until then their accounts are in use. One that waits for its disk may
// take longer than anybody waits here.
std::set<int> end_sessions(const std::set<uid_t>& users,
                           const std::function<bool(const Process&)>& which) {
    std::set<int> ended;
    if (users.empty()) return ended;
    for (const double deadline = steady_now() + 5; steady_now() < deadline; ::usleep(10'000)) {
        bool found = false;
        for (const Process& process : processes_of(users)) {
            if (!process.is_session() || !which(process)) continue;
            ::kill(process.id, SIGKILL);
            ended.insert(process.id);
            found = true;
        }
        if (!found) break;
    }
    return ended;
}

}  // namespace

bool Process::is_job() const {  // its unit is named after the job account, whoever it runs as
    try {
        return read_file(format("/proc/%d/cgroup", id)).find(format("/%s-", JOB_USER)) !=
               std::string::npos;
    } catch (const OsError&) {
        return false;
    }
}

std::vector<Process> processes_of(const std::set<uid_t>& users) {
    std::vector<Process> found;
    for (const Entry& entry : list_folder("/proc")) {
        const auto id = parse_int(entry.name);
        const auto owner = id ? stat_of("/proc/" + entry.name) : std::nullopt;
        if (!owner || !users.contains(owner->st_uid)) continue;
        Process process{int(*id), owner->st_uid, ""};
        bool ended = true;
        for (const std::string& line : split(status_of(entry.name), "\n")) {
            const auto words = split_words(line);
            if (words.size() < 2) continue;
            if (words[0] == "Name:") process.program = words[1];
            if (words[0] == "State:") ended = words[1] == "Z" || words[1] == "X";
        }
        if (!ended) found.push_back(process);
    }
    return found;
}

std::string signed_in_below(const Owners& owners, const std::string& folder,
                            const std::string& target) {
    std::set<uid_t> left;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && is_within(folder, account.real_home) &&
            !is_within(target, account.real_home))
            left.insert(account.uid);
    if (left.empty()) return "";
    const Fd moving(::open(folder.c_str(), O_PATH | O_CLOEXEC));
    for (const Process& process : processes_of(left)) {
        if (process.is_job() || !stands_in(process, moving).value_or(false)) continue;
        for (const FtpAccount& account : owners.accounts())
            if (account.has_unix_user && account.uid == process.user) return account.name;
    }
    return "";
}

void end_sessions_of(const std::vector<std::string>& accounts) {
    end_sessions_of(users_of(accounts));
}

void let_sessions_store(const std::vector<std::string>& accounts, bool may) {
    const std::set<uid_t> users = users_of(accounts);
    if (users.empty()) return;
    for (const Process& session : processes_of(users)) {
        const auto owner = stat_of(format("/proc/%d", session.id));
        if (!session.is_session() || !owner) continue;
        // As its own user: in a container root may have no right to it.
        const RunResult result =
            run({"setpriv", format("--reuid=%d", owner->st_uid),
                 format("--regid=%d", owner->st_gid), "--clear-groups", "prlimit",
                 format("--pid=%d", session.id), may ? "--fsize=unlimited:" : "--fsize=0:"});
        if (!result.ok() && !may) ::kill(session.id, SIGKILL);
    }
}

void end_sessions_of(const std::set<uid_t>& users) {
    end_sessions(users, [](const Process&) { return true; });
}

void end_stray_sessions() {
    const Owners owners;
    std::set<uid_t> users;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user) users.insert(account.uid);
    for (const int ended : end_sessions(users, is_stray))
        log_warning("ended an FTP session (process %d) whose folder lay outside its home", ended);
}

void start_session_watch() {
    start_thread("ftp-sessions", [] {
        for (;; std::this_thread::sleep_for(std::chrono::seconds(5))) {
            try {
                end_stray_sessions();
                accounts::note_ftp_guesses();
            } catch (...) {
                log_exception("could not look at the FTP sessions");
            }
        }
    });
}

}  // namespace zarn::storage
