#include "storage/host_users.h"

#include <pwd.h>

#include <cerrno>

namespace zarn::storage {

std::optional<HostUser> host_user(const std::string& name) {
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    const int error = getpwnam_r(name.c_str(), &entry, buffer.data(), buffer.size(), &found);
    if (!found && error && error != ENOENT && error != ESRCH) throw OsError(error, name);
    if (!found) return {};
    return HostUser{name, entry.pw_dir, entry.pw_shell, entry.pw_uid, entry.pw_gid};
}

bool is_taken(uid_t number) {
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    getpwuid_r(number, &entry, buffer.data(), buffer.size(), &found);
    return found != nullptr;
}

RunResult account_tool(const std::vector<std::string>& command, const std::string& input) {
    try {
        return run(command, {.input = input, .timeout = std::chrono::minutes(1)});
    } catch (const std::runtime_error& error) {
        return {.status = -1, .err = error.what()};
    }
}

}  // namespace zarn::storage
