#include "storage/ftp_accounts.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <set>

#include "accounts/ftp_service.h"
#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/ftp_sessions.h"
#include "storage/groups.h"
#include "storage/host_users.h"
#include "storage/kept_accounts.h"
#include "storage/ownership.h"
#include "storage/quota.h"

namespace zarn::storage {
namespace {

using At = AccountError::At;

struct ClosedFolders {
    std::mutex lock;
    std::multiset<std::pair<std::string, Closed>> paths;
};
ClosedFolders& closed_folders() {
    static ClosedFolders& folders = *new ClosedFolders;
    return folders;
}

// What a tool said, or that it said nothing.
std::string complaint(const RunResult& result) {
    const std::string text = trim(result.err);
    return text.empty() ? "unknown error" : text;
}

std::string reason_of(const std::exception& error) {
    const auto refusal = dynamic_cast<const OsError*>(&error);
    return refusal ? refusal->reason() : error.what();
}

// Throws when somebody works as one of these accounts.
void refuse_while_in_use(const std::vector<const FtpAccount*>& accounts, bool but_sessions) {
    std::set<uid_t> users;
    for (const FtpAccount* account : accounts) users.insert(account->uid);
    for (const Process& process : processes_of(users)) {
        if (but_sessions && process.is_session()) continue;
        const auto account =
            std::ranges::find_if(accounts, [&](auto* each) { return each->uid == process.user; });
        throw AccountError(At::user,
                           format("user %s is signed in (%s, process %d). %s", (*account)->name,
                                  process.program, process.id,
                                  process.is_session()
                                      ? "A new password, given together with the folder, ends that."
                                      : "Try again when that has ended. A restart of the box ends "
                                        "it, too."));
    }
}

// What an account has on a disk that is away, or can only be read, would stay its number's, and
// somebody else gets that one day. So would what it is just getting.
void refuse_unless_settled(const FtpAccount& account) {
    if (is_away(account.real_home)) throw AccountError(At::user, "its disk is missing");
    if (is_on_read_only_disk(account.real_home))
        throw AccountError(At::user, "its disk can only be read");
    std::lock_guard lock(closed_folders().lock);
    if (closed_folders().paths.contains({account.real_home, Closed::stays}))
        throw AccountError(At::user, "its files are getting another owner right now");
}

// --- Unix users ---

// Why it couldn't be deleted; "" when it is gone. Its sessions go on.
std::string delete_user(const std::string& name) {
    // Signed in or not. "-f" would take a group of that name too, though others are in it.
    std::vector<std::string> command{"userdel", "-f", name};
    if (acct_group(name) == name) command = {"userdel", name};
    const RunResult result = account_tool(command);
    return result.ok() || !host_user(name) ? "" : complaint(result);
}

// --- Homes ---

struct Home {
    std::string path;
    bool is_new = false;  // made for this account
    std::string group = {};
    bool belongs_to_another = false;                // then they share it
    std::unique_ptr<UnsettledHome> unsettled = {};  // else, until it has all that lies there
};

// Whose a place is already; "" for nobody. The account that moves there leaves its own home, even if
// that is the place or lies around it.
std::string incumbent_of(const Owners& owners, const std::string& path,
                         const std::string& newcomer) {
    const FtpAccount* nearest = nullptr;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && account.name != newcomer &&
            is_within(account.real_home, STORAGE_ROOT) && is_within(path, account.real_home) &&
            (!nearest || account.real_home.size() >= nearest->real_home.size()))
            nearest = &account;
    return nearest ? nearest->name : "";
}

// Makes the folder if need be and picks the group: that of the account which already owns the
// place, else its tenant's.
Home prepare_home(const std::string& path, const std::string& account) {
    if (is_going(path)) throw AccountError(At::folder, "It is being deleted or moved");
    Home home{path};
    const Owners owners;
    try {
        home.is_new = make_folder(owners, path);
        open_way(owners, path);
    } catch (const OsError& error) {  // a file is in the way
        throw AccountError(At::folder, error.reason());
    }
    const std::string incumbent = incumbent_of(owners, path, account);
    if (!incumbent.empty()) {
        home.group = acct_group(incumbent);
        home.belongs_to_another = !home.is_new;
    } else {
        const std::string tenant = owners.owning_tenant_of(path);
        home.group = ensure_tenant_group(tenant.empty() ? account : tenant);
    }
    if (!home.belongs_to_another) home.unsettled = std::make_unique<UnsettledHome>(ALL_USERS, path);
    return home;
}

void give_home(const Owners& owners, const std::string& home) {
    Folder(home).give(".", {0, 0, 0751});  // in a folder that others share it was theirs, too
    hand_over(owners, home);
}

void leave(const Home& home) {
    if (!home.is_new) return;
    try {
        Folder(parent_path(home.path)).remove(base_name(home.path));
    } catch (const OsError&) {
        // It isn't empty any more.
    }
}

// --- Suspended tenants ---

bool is_suspended(const std::string& home) {
    return truthy(accounts::user_value(Owners().owning_tenant_of(home), "ftp_suspended"));
}

// Setting a password unlocks an account, so one of a tenant who is over quota is locked again
// before any enforcement could look.
void change_password(const std::string& account, const std::string& password,
                     const std::string& home) {
    with_quota_lock([&] {
        const RunResult result = account_tool({"chpasswd"}, account + ":" + password + "\n");
        if (is_suspended(home)) set_ftp_locked({account}, true);
        if (!result.ok()) throw AccountError(At::password, complaint(result));
    });
}

// An account of a suspended tenant is locked; it isn't any more once it lives elsewhere.
void follow_suspension(const std::string& account, const std::string& from, const std::string& to) {
    with_quota_lock([&] {
        const bool suspended = is_suspended(to);
        if (is_suspended(from) != suspended) set_ftp_locked({account}, suspended);
    });
}

// --- Creating ---

// Takes a half-made account back. What can't be deleted now stays listed, so that it can be later.
AccountError taken_back(const std::string& name, const Home& home, AccountError error) {
    error.left = delete_user(name);
    if (error.left.empty()) userlist_remove(name);
    leave(home);
    return error;
}

// The list comes first: only from there can people delete what a power cut leaves half made.
void make_user(const std::string& name, const Home& home) {
    try {
        userlist_add(name);
    } catch (const OsError& error) {
        leave(home);
        throw AccountError(At::end, error.reason());
    }
    const RunResult result =
        account_tool({"useradd", "-M", "-d", home.path, "-s", NOLOGIN, "-g", home.group, "-K",
                      "UID_MIN=" + std::to_string(free_number()), name});
    if (const auto user = host_user(name); user && result.ok()) return keep_number(user->id);
    const AccountError error(At::user, complaint(result));
    constexpr int NAME_IN_USE = 9;
    // With any other status it may have made the user all the same.
    if (result.status != NAME_IN_USE) throw taken_back(name, home, error);
    userlist_remove(name);
    leave(home);
    throw error;
}

// --- After a power cut ---

void keep_numbers() {
    const AccountChanges changes;
    const Owners owners;
    if (!owners.accounts().empty()) accounts::ensure_nologin_shell();
    require_disk(STORAGE_ROOT);
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user) keep_number(account.uid);
}

// With a full disk accounts must still be able to go.
void note_home(const char* change, uid_t user, const std::string& home) {
    try {
        db([&](Db& d) { d.run(change, user, home); });
    } catch (const DbError& error) {
        log_warning("unsettled home: %s", error);
    }
}
constexpr const char* FORGET = "DELETE FROM left_homes WHERE user = ? AND home = ?";

void finish(uid_t user, const std::string& home) {
    require_disk(home);  // one that fails may never answer: nobody looks there first with the lock
    if (is_on_read_only_disk(home)) return;  // the next start sees to it
    std::optional<AccountChanges> changes(std::in_place);
    const Owners owners;
    const ClosedFolder closed(home, Closed::stays);
    changes.reset();
    Settled settled;
    if (user == ALL_USERS) {
        if (owners.is_account_root(home)) give_home(owners, home);
    } else {  // where the account still lives there, it stays its own
        settled =
            user == ROOTS_GROUPS ? regroup(owners, home) : take_from({user}, owners, home, false);
        // Somebody may still be bringing his files back: the next start sees to the rest.
        if (settled.entries || !is_folder(home) || list_folder(home).empty()) return;
    }
    note_home(FORGET, user, home);
}

void repair_web_folder_owners(const std::string& home) {
    require_disk(home);
    if (is_on_read_only_disk(home)) throw OsError(EROFS, home);  // once, and not for each file
    const Settled settled = settle_home(Owners(), home);
    if (settled.entries)
        log_warning("repair 2.26-web-folder-owners: re-owned %d entries: %s", settled.entries,
                    settled.names);
}

}  // namespace

std::unique_lock<std::mutex> no_account_changes() {
    static std::mutex& lock = *new std::mutex;
    return std::unique_lock(lock);
}

AccountChanges::AccountChanges() : lock_(no_account_changes()) {
    check_session_again();
}

AccountChanges::~AccountChanges() {
    keep_accounts();
}

void AccountChanges::move_in(const std::string& home, bool shared) {
    struct Unlocked {
        explicit Unlocked(std::unique_lock<std::mutex>& lock) : lock(lock) { lock.unlock(); }
        ~Unlocked() { lock.lock(); }
        std::unique_lock<std::mutex>& lock;
    };
    const ClosedFolder closed(home, Closed::stays);
    const Unlocked others_turn(lock_);
    if (shared)
        settle_home(Owners(), home, shared);
    else
        give_home(Owners(), home);
}

void AccountChanges::create(const std::string& name, const std::string& password,
                            const std::string& path) {
    const Home home = prepare_home(path, name);
    accounts::ensure_nologin_shell();
    make_user(name, home);
    try {
        change_password(name, password, path);
        // Last: what was there before must not go to somebody who is taken back.
        move_in(home.path, home.belongs_to_another);
    } catch (const AccountError& error) {
        throw taken_back(name, home, error);
    } catch (const std::exception& error) {
        throw taken_back(name, home, AccountError(At::end, reason_of(error)));
    }
}

void AccountChanges::move(const FtpAccount& account, const std::string& path) {
    refuse_while_in_use({&account}, false);
    refuse_unless_settled(account);
    const Home home = prepare_home(path, account.name);
    const std::string group = acct_group(account.name);
    const UnsettledHome leaving(account.uid, account.real_home);
    const RunResult result = account_tool({"usermod", "-d", path, "-g", home.group, account.name});
    if (!result.ok()) {
        leave(home);
        throw AccountError(At::user, complaint(result));
    }
    try {
        move_in(home.path, home.belongs_to_another);
    } catch (const std::exception& error) {  // its backups would fail there
        account_tool({"usermod", "-d", account.home, "-g", group, account.name});
        leave(home);
        throw AccountError(At::user, reason_of(error));
    }
    follow_suspension(account.name, account.real_home, path);
    const ClosedFolder closed(account.real_home, Closed::stays);
    lock_.unlock();
    take_from({account.uid}, Owners(), account.real_home);
}

void AccountChanges::set_password(const FtpAccount& account, const std::string& password) {
    change_password(account.name, password, account.real_home);
    end_sessions_of({account.name});
}

void AccountChanges::remove(const std::vector<std::string>& names) {
    const Owners owners;
    std::vector<const FtpAccount*> accounts;
    for (const std::string& name : names)
        if (const FtpAccount* account = owners.account(name); account && account->has_unix_user)
            accounts.push_back(account);
    for (const FtpAccount* account : accounts) refuse_unless_settled(*account);
    refuse_while_in_use(accounts, true);

    std::vector<HostUser> gone;
    auto passwords = stored_passwords();
    try {
        for (const FtpAccount* account : accounts) {
            const auto user = host_user(account->name);
            if (!user) continue;
            if (const std::string why = delete_user(account->name); !why.empty())
                throw AccountError(At::user, why);
            gone.push_back(*user);
        }
    } catch (...) {
        for (const HostUser& user : gone)
            if (const RunResult result = make_again(user, passwords[user.name]); !result.ok())
                log_error("could not bring back the FTP account %s: %s", user.name,
                          complaint(result));
        throw;
    }
    keep_accounts();  // first: the copy would bring back those whom no list names
    for (const std::string& name : names) userlist_remove(name);

    // Only now: a device signs in again as soon as it is thrown out.
    std::set<uid_t> users;
    for (const HostUser& user : gone)
        if (!is_taken(user.id)) users.insert(user.id);
    end_sessions_of(users);
}

void finish_homes() {
    std::vector<std::function<void()>> works{keep_numbers};
    for (const Row& left : db([](Db& d) { return d.all("SELECT * FROM left_homes"); }))
        works.push_back([user = uid_t(left["user"].integer()), home = left["home"].text()] {
            finish(user, home);
        });
    for (const std::string& home : homes_in_storage(Owners()))
        works.push_back([home] { repair_web_folder_owners(home); });
    do_with_disks("ftp-homes", std::move(works));
}

UnsettledHome::UnsettledHome(uid_t user, std::string home) : user_(user), home_(std::move(home)) {
    note_home("INSERT INTO left_homes(user, home) VALUES(?, ?)", user_, home_);
}

UnsettledHome::~UnsettledHome() {
    note_home(FORGET, user_, home_);
}

void open_homes_to_ftp() {
    const std::string unit = "/etc/systemd/system/vsftpd.service.d/zarnstorage-homes.conf";
    const std::string former = exists(unit) ? read_file(unit) : "";
    std::set<std::string> lines;
    // What was open stays so: while its disk wakes up, nobody knows where a link leads.
    for (const std::string& line : split(former, "\n"))
        if (line.starts_with("ReadWritePaths=")) lines.insert(line);
    const auto open = [&](const std::string& place) {
        lines.insert(format("ReadWritePaths=\"-%s\"", place));
    };
    if (STORAGE_ROOT != real_path("/storage")) open(STORAGE_ROOT);
    const Owners owners;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && account.real_home != "/" &&
            !is_within(account.real_home, STORAGE_ROOT))
            open(account.real_home);
    std::string text = lines.empty() ? "" : "[Service]\n";
    for (const std::string& line : lines) text += line + "\n";
    if (text == former) return;
    make_folders(parent_path(unit));
    replace_file(unit, text);
    accounts::reload_ftp();
}

ClosedFolder::ClosedFolder(std::string path, Closed why) : path_(std::move(path)), why_(why) {
    std::lock_guard lock(closed_folders().lock);
    closed_folders().paths.emplace(path_, why_);
}

ClosedFolder::~ClosedFolder() {
    std::lock_guard lock(closed_folders().lock);
    auto& paths = closed_folders().paths;
    paths.erase(paths.find({path_, why_}));
}

bool is_going(const std::string& folder) {
    std::lock_guard lock(closed_folders().lock);
    return std::ranges::any_of(closed_folders().paths, [&](const auto& closed) {
        return is_within(closed.first, folder) || is_within(folder, closed.first);
    });
}

bool is_leaving(const std::string& path) {
    std::lock_guard lock(closed_folders().lock);
    return std::ranges::any_of(closed_folders().paths, [&](const auto& closed) {
        const auto& [folder, why] = closed;
        return why == Closed::goes && is_within(path, folder);
    });
}

}  // namespace zarn::storage
