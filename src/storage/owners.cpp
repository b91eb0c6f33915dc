#include "storage/owners.h"

#include <pwd.h>

#include <algorithm>
#include <cstdio>
#include <future>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "platform/turns.h"
#include "storage/host_users.h"
#include "storage/usage.h"

namespace zarn::storage {
namespace {

std::mutex userlist_lock;

void write_userlist(const std::vector<std::string>& names) {
    std::string text;
    for (auto& name : names) text += name + "\n";
    replace_file(USERLIST_FILE, text, 0644);
}

FtpAccount account_of(const HostUser& user) {
    return {user.name, true, user.id, user.group, user.home, ""};
}

// All of "/etc/passwd" in one pass: asking the system name by name reads the file once for each.
std::unordered_map<std::string, FtpAccount> read_passwd() {
    std::unordered_map<std::string, FtpAccount> users;
    std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/etc/passwd", "re"), std::fclose);
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    while (file && fgetpwent_r(file.get(), &entry, buffer.data(), buffer.size(), &found) == 0)
        users.try_emplace(entry.pw_name, account_of({entry.pw_name, entry.pw_dir, "", entry.pw_uid,
                                                     entry.pw_gid}));
    return users;
}

// Another text after every change of the file.
std::string version_of(const std::string& path) {
    const auto status = stat_of(path);
    if (!status) return "";
    return format("%d %d %d.%d", status->st_ino, status->st_size, status->st_mtim.tv_sec,
                  status->st_mtim.tv_nsec);
}

// Where these paths lead. One can lie on a disk that fails, and whoever looks there may wait for ever:
// after a moment they lead where they did the last time, or are what they say. Few go on waiting there.
std::vector<std::string> places_of(const std::vector<std::string>& paths) {
    using Places = std::unordered_map<std::string, std::string>;
    struct Last {
        std::mutex lock;
        Places places;
    };
    static Last& last = *new Last;
    const auto look = std::make_shared<std::packaged_task<Places()>>([paths] {
        const std::vector<std::string> real = real_paths(paths, leads_on);
        Places places;
        for (size_t i = 0; i < paths.size(); i++) places[paths[i]] = real[i];
        return places;
    });
    std::future<Places> found = look->get_future();
    static auto& looks = *new Turns{.most = 20, .patience = A_MOMENT.count()};
    const auto turn = std::make_shared<Turn>(looks, "");
    if (*turn) start_thread("homes", [look, turn] { (*look)(); });
    const bool answers = *turn && found.wait_for(A_MOMENT) == std::future_status::ready;
    std::lock_guard lock(last.lock);
    if (answers) last.places = found.get();
    std::vector<std::string> places;
    for (const std::string& path : paths) {
        const auto known = last.places.find(path);
        places.push_back(known == last.places.end() ? path : known->second);
    }
    return places;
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
    if (std::ranges::find(names, username) != names.end()) return;
    names.push_back(username);
    write_userlist(names);
}

void userlist_remove(const std::string& username) {
    std::lock_guard lock(userlist_lock);
    auto names = read_userlist();
    std::erase(names, username);
    write_userlist(names);
}

Owners::Found::Found(const std::vector<std::string>& tenants) {
    auto users = read_passwd();
    std::vector<std::string> folders;  // of the tenants, then of the accounts
    for (auto& tenant : tenants) folders.push_back(join_path(STORAGE_ROOT, tenant));
    for (auto& name : read_userlist()) {
        FtpAccount account;
        account.name = name;
        if (auto user = users.find(name); user != users.end())
            account = user->second;
        else if (const auto other = host_user(name))  // kept elsewhere than in that file
            account = account_of(*other);
        if (account.has_unix_user) folders.push_back(account.home);
        by_name[name] = accounts.size();
        accounts.push_back(std::move(account));
    }
    const std::vector<std::string> real = places_of(folders);
    for (size_t i = 0; i < tenants.size(); i++) tenant_homes[real[i]] = tenants[i];
    size_t next = tenants.size();
    for (FtpAccount& account : accounts) {
        if (!account.has_unix_user) continue;
        account.real_home = real[next++];
        account_homes[account.real_home] = account.name;
    }
}

Owners::Owners() {
    constexpr double LIFETIME = 10;  // of what is known about links
    struct Sources {
        std::string root, userlist, passwd;
        std::vector<std::string> tenants;
        bool operator==(const Sources&) const = default;
    };
    struct Last {
        std::mutex lock;
        Sources sources;
        double looked = 0;
        std::shared_ptr<const Found> found;
    };
    static Last& last = *new Last;
    // Before they are read: a change in between is seen by the next one.
    const double started = steady_now();
    const Sources sources{STORAGE_ROOT, version_of(USERLIST_FILE), version_of("/etc/passwd"),
                          accounts::tenant_names()};
    {
        std::lock_guard lock(last.lock);
        if (last.found && started - last.looked < LIFETIME && last.sources == sources) {
            found_ = last.found;
            return;
        }
    }
    found_ = std::make_shared<Found>(sources.tenants);
    std::lock_guard lock(last.lock);
    last.sources = sources;
    last.looked = started;
    last.found = found_;
}

const FtpAccount* Owners::account(std::string_view name) const {
    auto found = found_->by_name.find(std::string(name));
    return found == found_->by_name.end() ? nullptr : &found_->accounts[found->second];
}

std::string Owners::owning_account(const std::string& path) const {
    for (std::string at = real_path(path, leads_on); at.starts_with(STORAGE_ROOT);
         at = parent_path(at)) {
        auto owner = found_->account_homes.find(at);
        if (owner != found_->account_homes.end()) return owner->second;
        if (at == STORAGE_ROOT || at == "/") break;
    }
    return "";
}

std::string Owners::owning_tenant_of(const std::string& path) const {
    if (path.empty()) return "";
    for (std::string at = real_path(path, leads_on); at.size() > 1; at = parent_path(at)) {
        auto owner = found_->tenant_homes.find(at);
        if (owner != found_->tenant_homes.end()) return owner->second;
    }
    return "";
}

bool Owners::is_account_root(const std::string& path) const {
    return found_->account_homes.contains(real_path(path, leads_on));
}
bool Owners::is_tenant_home(const std::string& path) const {
    return found_->tenant_homes.contains(real_path(path, leads_on));
}

std::vector<std::string> Owners::accounts_under(const std::string& path) const {
    std::string prefix = real_path(path, leads_on) + "/";
    std::vector<std::string> names;
    for (auto& [home, name] : found_->account_homes)
        if (home.starts_with(prefix)) names.push_back(name);
    std::ranges::sort(names);
    return names;
}

bool Owners::account_in_jail(std::string_view username, const std::string& root) const {
    if (auto listed = account(username))
        return listed->has_unix_user && is_within(listed->real_home, root);
    const auto other = host_user(std::string(username));
    return other && is_within(real_path(other->home, leads_on), root);
}

std::vector<std::string> Owners::tenant_ftp_accounts(std::string_view tenant) const {
    std::vector<std::string> names;
    std::string home =
        join_path(STORAGE_ROOT, tenant.empty() ? std::string(1, '\0') : std::string(tenant));
    for (auto& account : found_->accounts)
        if (account.has_unix_user && is_within(account.real_home, home))
            names.push_back(account.name);
    return names;
}

}  // namespace zarn::storage
