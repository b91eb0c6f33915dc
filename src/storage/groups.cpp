#include "storage/groups.h"

#include <grp.h>

#include <algorithm>
#include <map>

#include "core/constants.h"
#include "platform/crypto.h"
#include "platform/log.h"
#include "storage/host_users.h"

namespace zarn::storage {
namespace {

constexpr size_t MAX_GROUP_NAME = 30;

// "" for an account that doesn't exist, or whose group doesn't.
std::string primary_group(const std::string& account) {
    const auto user = host_user(account);
    return user ? group_name(user->group) : "";
}

void move_job_account() {
    if (primary_group(JOB_USER) != FTP_GROUP) return;
    account_tool({"groupadd", "-f", JOB_USER});
    const RunResult result = account_tool({"usermod", "-g", JOB_USER, JOB_USER});
    log_warning(result.ok() ? "group migration: moved %s out of the shared group"
                            : "group migration: could not move %s out of the shared group",
                JOB_USER);
}

}  // namespace

std::string group_name(gid_t gid) {
    std::vector<char> buffer(65536);
    group entry{}, *found = nullptr;
    getgrgid_r(gid, &entry, buffer.data(), buffer.size(), &found);
    return found ? found->gr_name : "";
}

std::string tenant_group(const std::string& tenant) {
    std::string name = trim(tenant);
    if (name.empty()) return FTP_GROUP;
    if (length(name) + 3 <= MAX_GROUP_NAME) return "tg-" + name;
    return "tg-" + cut(name, 18) + "-" + hex(sha1("tg|" + name)).substr(0, 8);
}

std::optional<gid_t> group_id(const std::string& name) {
    std::vector<char> buffer(65536);
    group entry{}, *found = nullptr;
    int error = getgrnam_r(name.c_str(), &entry, buffer.data(), buffer.size(), &found);
    if (!found && error && error != ENOENT) throw OsError(error, name);
    if (!found) return {};
    return found->gr_gid;
}

gid_t group_or_shared(const std::string& name) {
    const auto id = group_id(name);
    return id ? *id : group_id(FTP_GROUP).value_or(0);
}

std::string ensure_tenant_group(const std::string& tenant) {
    std::string name = tenant_group(tenant);
    if (name == FTP_GROUP || group_id(name)) return name;
    auto result = account_tool({"groupadd", name});
    // Another request may have made it meanwhile.
    if (result.ok() || group_id(name)) return name;
    log_warning("could not create group %s: %s", name, trim(result.err));
    return FTP_GROUP;
}

std::string acct_group(const std::string& account) {
    auto name = primary_group(account);
    return name.empty() ? FTP_GROUP : name;
}

gid_t storage_group(const Owners& owners, const std::string& path) {
    return group_or_shared(tenant_group(owners.owning_tenant_of(path)));
}

int migrate_tenant_groups() {
    Owners owners;
    std::vector<std::string> homes;  // in the order of the user list
    std::map<std::string, std::vector<std::string>> accounts;
    for (auto& account : owners.accounts()) {
        if (!account.has_unix_user) continue;
        auto& names = accounts[account.real_home];
        if (names.empty()) homes.push_back(account.real_home);
        names.push_back(account.name);
    }
    int moved = 0;
    std::vector<std::string> failed;
    for (auto& home : homes) {
        auto& names = accounts[home];
        auto tenant = owners.owning_tenant_of(home);
        auto wanted =
            ensure_tenant_group(tenant.empty() ? *std::ranges::min_element(names) : tenant);
        if (wanted == FTP_GROUP) continue;
        for (auto& name : names) {
            if (acct_group(name) == wanted) continue;
            auto result = account_tool({"usermod", "-g", wanted, name});
            if (result.ok()) {
                moved++;
                continue;
            }
            failed.push_back(name);
            log_warning("group migration: usermod %s -> %s failed: %s", name, wanted,
                        trim(result.err));
        }
    }
    move_job_account();
    if (moved)
        log_warning("group migration: moved %d FTP account(s) into per-tenant groups", moved);
    if (failed.empty()) return moved;
    std::ranges::sort(failed);
    throw std::runtime_error(
        format("group migration incomplete: %d account(s) still in the shared group (%s)",
               failed.size(), join(failed, ", ")));
}

}  // namespace zarn::storage
