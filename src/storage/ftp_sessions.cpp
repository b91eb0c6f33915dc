#include "storage/ftp_sessions.h"

#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/host_users.h"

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

std::set<uid_t> users_of(const std::vector<std::string>& accounts) {
    const Owners owners;
    std::set<uid_t> users;
    for (const std::string& name : accounts)
        if (const FtpAccount* account = owners.account(name); account && account->has_unix_user)
            users.insert(account->uid);
    return users;
}

}  // namespace

std::vector<Process> processes_of(const std::set<uid_t>& users) {
    std::vector<Process> found;
    for (const Entry& entry : list_folder("/proc")) {
        const auto id = parse_int(entry.name);
        if (!id) continue;
        Process process{int(*id), 0, ""};
        bool ended = true;
        for (const std::string& line : split(status_of(entry.name), "\n")) {
            const auto words = split_words(line);
            if (words.size() < 2) continue;
            if (words[0] == "Name:") process.program = words[1];
            if (words[0] == "State:") ended = words[1] == "Z" || words[1] == "X";
            if (words[0] == "Uid:")  // the saved one, by which a session shows whose it will be
                process.user = uid_t(parse_int(words.at(3)).value_or(0));
        }
        if (!ended && users.contains(process.user)) found.push_back(process);
    }
    return found;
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
        const rlimit size{may ? RLIM_INFINITY : 0, RLIM_INFINITY};
        if (::prlimit(session.id, RLIMIT_FSIZE, &size, nullptr) == 0) continue;
        // As its own user: in a container root may have no right to it.
        const RunResult result = account_tool(
            {"setpriv", format("--reuid=%d", owner->st_uid), format("--regid=%d", owner->st_gid),
             "--clear-groups", "prlimit", format("--pid=%d", session.id),
             may ? "--fsize=unlimited:" : "--fsize=0:"});
        if (!result.ok() && !may) ::kill(session.id, SIGKILL);
    }
}

void end_sessions_of(const std::set<uid_t>& users) {
    if (users.empty()) return;
    // Until they have ended their accounts are in use. One that waits for its disk may take longer than
    // anybody waits here.
    for (const double deadline = steady_now() + 5; steady_now() < deadline; ::usleep(10'000)) {
        bool found = false;
        for (const Process& process : processes_of(users)) {
            if (!process.is_session()) continue;
            ::kill(process.id, SIGKILL);
            found = true;
        }
        if (!found) break;
    }
}

}  // namespace zarn::storage
