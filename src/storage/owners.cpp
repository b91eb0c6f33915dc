#include "storage/owners.h"

#include <pwd.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/files.h"
#include "platform/log.h"
#include "storage/paths.h"

namespace zarn::storage {
namespace {

std::mutex userlist_lock;

void write_userlist(const std::vector<std::string>& names) {
    std::string text;
    for (auto& name : names) text += name + "\n";
    replace_file(USERLIST_FILE, text, 0644);
}

FtpAccount account_of(const passwd& entry) {
    return {entry.pw_name, true, entry.pw_uid, entry.pw_gid, entry.pw_dir, ""};
}

// All of "/etc/passwd" in one pass: asking the system name by name reads the file once for each.
std::unordered_map<std::string, FtpAccount> read_passwd() {
    std::unordered_map<std::string, FtpAccount> users;
    std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/etc/passwd", "re"), std::fclose);
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    while (file && fgetpwent_r(file.get(), &entry, buffer.data(), buffer.size(), &found) == 0)
        users.try_emplace(entry.pw_name, account_of(entry));
    return users;
}

// For accounts that the host keeps elsewhere than in its file.
std::optional<FtpAccount> ask_system(const std::string& name) {
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    getpwnam_r(name.c_str(), &entry, buffer.data(), buffer.size(), &found);
    if (!found) return {};
    return account_of(entry);
}

bool is_usable_name(const std::string& name) {
    return !name.starts_with('-') && split_words(name).size() == 1;
}

}  // namespace

std::vector<std::string> read_userlist() {
    std::string text;
    try {
        text = read_file(USERLIST_FILE);
    } catch (const OsError& error) {
        if (error.code != ENOENT) throw;  // or the next change would write an empty list
    }
    std::vector<std::string> names;
    for (auto& line : split(replace_all(text, "\r", "\n"), "\n")) {
        auto name = trim(line);
        if (name.empty()) continue;
        if (is_usable_name(name))
            names.push_back(name);
        else
            log_warning("userlist: ignoring unusable account name %r", name);
    }
    return names;
}

void userlist_add(const std::string& username) {
    std::lock_guard lock(userlist_lock);
    auto names = read_userlist();
    if (std::find(names.begin(), names.end(), username) != names.end()) return;
    names.push_back(username);
    write_userlist(names);
}

void userlist_remove(const std::string& username) {
    std::lock_guard lock(userlist_lock);
    auto names = read_userlist();
    std::erase(names, username);
    write_userlist(names);
}

Owners::Owners() {
    auto users = read_passwd();
    std::unordered_map<std::string, std::string> real_homes;  // by how the host names them
    for (auto& name : read_userlist()) {
        FtpAccount account;
        account.name = name;
        if (auto user = users.find(name); user != users.end())
            account = user->second;
        else if (auto other = ask_system(name))
            account = *other;
        if (account.has_unix_user) {
            account.real_home = real_path(account.home);
            real_homes[account.home] = account.real_home;
        }
        by_name_[name] = accounts_.size();
        accounts_.push_back(std::move(account));
    }
    for (FtpAccount& account : accounts_) {
        if (!account.has_unix_user) continue;
        // Who lives further up can put a link in the place of this home. It must not make other
        // people's folders this account's.
        for (auto above = parent_path(account.home); above.size() > 1; above = parent_path(above))
            if (auto outer = real_homes.find(above);
                outer != real_homes.end() && !is_within(account.real_home, outer->second))
                account.real_home = account.home;
        account_homes_[account.real_home] = account.name;
    }
    for (auto& tenant : accounts::tenant_names())
        tenant_homes_[real_path(join_path(STORAGE_ROOT, tenant))] = tenant;
}

const FtpAccount* Owners::account(std::string_view name) const {
    auto found = by_name_.find(std::string(name));
    return found == by_name_.end() ? nullptr : &accounts_[found->second];
}

std::string Owners::owning_account(const std::string& path) const {
    for (std::string at = real_path(path); at.starts_with(STORAGE_ROOT); at = parent_path(at)) {
        auto owner = account_homes_.find(at);
        if (owner != account_homes_.end()) return owner->second;
        if (at == STORAGE_ROOT || at == "/") break;
    }
    return "";
}

std::string Owners::owning_tenant_of(const std::string& path) const {
    if (path.empty()) return "";
    for (std::string at = real_path(path); at.size() > 1; at = parent_path(at)) {
        auto owner = tenant_homes_.find(at);
        if (owner != tenant_homes_.end()) return owner->second;
    }
    return "";
}

bool Owners::is_account_root(const std::string& path) const {
    return account_homes_.contains(real_path(path));
}
bool Owners::is_tenant_home(const std::string& path) const {
    return tenant_homes_.contains(real_path(path));
}

std::vector<std::string> Owners::accounts_under(const std::string& path) const {
    std::string prefix = real_path(path) + "/";
    std::vector<std::string> names;
    for (auto& [home, name] : account_homes_)
        if (home.starts_with(prefix)) names.push_back(name);
    std::sort(names.begin(), names.end());
    return names;
}

bool Owners::account_in_jail(std::string_view username) const {
    return account_in_jail_of(username, jail_root());
}

bool Owners::account_in_jail_of(std::string_view username, const std::string& root) const {
    if (auto listed = account(username))
        return listed->has_unix_user && is_within(listed->real_home, root);
    auto other = ask_system(std::string(username));
    return other && is_within(real_path(other->home), root);
}

std::vector<std::string> Owners::tenant_ftp_accounts(std::string_view tenant) const {
    std::vector<std::string> names;
    std::string home =
        join_path(STORAGE_ROOT, tenant.empty() ? std::string(1, '\0') : std::string(tenant));
    for (auto& account : accounts_)
        if (account.has_unix_user && is_within(account.real_home, home))
            names.push_back(account.name);
    return names;
}

}  // namespace zarn::storage
