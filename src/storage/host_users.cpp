#include "storage/host_users.h"

#include <pwd.h>
#include <shadow.h>

#include <cerrno>
#include <cstdio>
#include <memory>

#include "core/constants.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::storage {
namespace {

constexpr const char* HIGHEST_NUMBER = "highest-account";

int64_t highest_number() {
    return parse_int(note_on(STORAGE_ROOT, HIGHEST_NUMBER)).value_or(0);
}

}  // namespace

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

std::map<std::string, std::string> stored_passwords() {
    std::map<std::string, std::string> passwords;
    std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/etc/shadow", "re"), std::fclose);
    std::vector<char> buffer(65536);
    spwd entry{}, *found = nullptr;
    while (file && fgetspent_r(file.get(), &entry, buffer.data(), buffer.size(), &found) == 0)
        passwords.try_emplace(entry.sp_namp, entry.sp_pwdp);
    return passwords;
}

RunResult make_again(const HostUser& user, const std::string& stored_password) {
    const RunResult made =
        account_tool({"useradd", "-M", "-d", user.home, "-s", user.shell, "-u",
                      std::to_string(user.id), "-g", std::to_string(user.group), user.name});
    return made.ok() ? set_stored_password(user.name, stored_password) : made;
}

RunResult set_stored_password(const std::string& name, const std::string& password) {
    // Never without one.
    return account_tool({"chpasswd", "-e"},
                        name + ":" + (password.empty() ? "!" : password) + "\n");
}

void keep_number(uid_t id) {
    if (id > highest_number()) set_note(STORAGE_ROOT, HIGHEST_NUMBER, std::to_string(id));
}

uid_t free_number() {
    constexpr int64_t FIRST = 1000, LAST = 59'000;
    const int64_t next = highest_number() + 1;
    uid_t number = uid_t(next > FIRST && next < LAST ? next : FIRST);
    while (is_taken(number)) number++;
    return number;
}

RunResult account_tool(const std::vector<std::string>& command, const std::string& input) {
    try {
        return run(command, {.input = input, .timeout = std::chrono::minutes(1)});
    } catch (const std::runtime_error& error) {
        return {.status = -1, .err = error.what()};
    }
}

}  // namespace zarn::storage
