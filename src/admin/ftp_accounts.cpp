#include "admin/ftp_accounts.h"

#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <mutex>

#include "accounts/ftp_service.h"
#include "accounts/users.h"
#include "accounts/validate.h"
#include "admin/folders.h"
#include "admin/forms.h"
#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/router.h"
#include "storage/datastores.h"
#include "storage/groups.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/sizes.h"
#include "web/guards.h"
#include "web/hooks.h"
#include "web/pages.h"

namespace zarn::admin {
namespace {

using storage::Owners;

Response back_home(const std::string& text, const std::string& category = "err") {
    return back(url_for("index"), text, category);
}

// What a tool said, or that it said nothing.
std::string complaint(const RunResult& result) {
    const std::string text = trim(result.err);
    return text.empty() ? "unknown error" : text;
}

bool system_user_exists(const std::string& name) {
    std::vector<char> buffer(65536);
    passwd entry{}, *found = nullptr;
    getpwnam_r(name.c_str(), &entry, buffer.data(), buffer.size(), &found);
    return found != nullptr;
}

// Accounts are made, moved and deleted one after the other: a form sent twice would otherwise take
// back the folder and the account that its twin has just made.
std::mutex& accounts_lock() {
    static std::mutex& lock = *new std::mutex;
    return lock;
}

// --- Homes ---

// The folder that a form asks for: one of the tree, or a new one. `unnamed` stands for a new folder
// without a name.
std::string chosen_folder(const std::string& usual, const std::string& unnamed) {
    const std::string choice = request().form().get("folder_select", usual);
    if (choice != "__new__") return choice;
    std::string name = field("new_folder");
    while (name.starts_with('/')) name.erase(0, 1);
    while (name.ends_with('/')) name.pop_back();
    return name.empty() ? unnamed : name;
}

// The path of a home, if an account may live there. The text of the ValueError is for the user.
std::string checked_home(const std::string& folder) {
    if (!accounts::valid_folder_path(folder)) throw ValueError("Invalid folder name.");
    std::string path;
    try {
        path = storage::safe_storage_path(folder);
    } catch (const ValueError&) {
        throw ValueError("Invalid folder path.");
    }
    if (path == STORAGE_ROOT) throw ValueError("Invalid folder path.");
    if (storage::is_datastore_path(path))
        throw ValueError(
            "An FTP account can't be homed on a datastore. Use a subfolder inside it.");
    return path;
}

struct Home {
    std::string path;
    bool is_new;  // made for this account
    std::string group = {};
    bool belongs_to_another = false;  // it keeps its owner and group
    mode_t mode = 0750;
};

// Makes the folder if need be and picks the group: that of the account which already owns the
// place, else its tenant's.
Home prepare_home(const std::string& path, const std::string& account) {
    Home home{path, !is_folder(path)};
    try {
        make_folders(path);
    } catch (const OsError& error) {  // a file is in the way
        throw ValueError("Could not create folder: " + error.reason());
    }
    const Owners owners;
    const std::string incumbent = owners.owning_account(path);
    if (!incumbent.empty() && incumbent != account) {
        home.group = storage::acct_group(incumbent);
        home.belongs_to_another = !home.is_new;
    } else {
        std::string tenant = owners.owning_tenant_of(path);
        if (tenant.empty() && !accounts::is_admin()) tenant = session().text("user");
        home.group = storage::ensure_tenant_group(tenant.empty() ? account : tenant);
    }
    // Who lives further down with another group must still get through.
    for (const std::string& inner : owners.accounts_under(path))
        if (inner != account && storage::acct_group(inner) != home.group) home.mode = 0751;
    return home;
}

// Gives the folder to the account that lives there from now on.
void move_in(const Home& home, const std::string& account) {
    const Fd folder = open_real(home.path, O_PATH | O_DIRECTORY);
    if (!home.belongs_to_another) {
        const RunResult result = run({"chown", account + ":" + home.group,
                                      format("/proc/%d/fd/%d", ::getpid(), folder.get())});
        if (!result.ok()) throw std::runtime_error(complaint(result));
    }
    if (::chmod(path_of(folder).c_str(), home.mode) != 0) throw_errno(home.path);
}

void leave(const Home& home) {
    if (home.is_new) ::rmdir(Held(home.path).path.c_str());  // only when it is still empty
}

// --- Passwords ---

bool is_suspended(const std::string& home) {
    return truthy(accounts::user_value(Owners().owning_tenant_of(home), "ftp_suspended"));
}

// Sets a password. That unlocks an account, so one of a tenant who is over quota is locked again
// before any enforcement could look.
RunResult set_password(const std::string& account, const std::string& password,
                       const std::string& home) {
    RunResult result;
    storage::with_quota_lock([&] {
        result = run({"chpasswd"}, {.input = account + ":" + password + "\n"});
        if (is_suspended(home)) storage::set_ftp_locked({account}, true);
    });
    return result;
}

// --- Creating ---

// Deletes the Unix user and takes it off the FTP service's list. Returns why it couldn't; nothing
// has changed then.
std::string delete_account(const std::string& name) {
    const RunResult result = run({"userdel", name});
    if (!result.ok() && system_user_exists(name)) return complaint(result);
    storage::userlist_remove(name);
    return "";
}

// Takes a half-made account back; returns what the user must hear. What can't be deleted now stays
// listed, so that it can be later.
std::string roll_back(const std::string& name, const Home& home, const std::string& problem) {
    const std::string left = delete_account(name);
    leave(home);
    if (left.empty()) return problem;
    return format(
        "Account creation failed and the automatic rollback could not remove system user '%s' — "
        "delete it manually. %s",
        name, cut(left, 100));
}

// The list comes first: only from there can people delete what a power cut leaves half made.
void make_user(const std::string& name, const Home& home) {
    try {
        storage::userlist_add(name);
    } catch (const OsError& error) {
        leave(home);
        throw ValueError("Could not finish creating the account: " + error.reason());
    }
    const RunResult result =
        run({"useradd", "-M", "-d", home.path, "-s", NOLOGIN, "-g", home.group, name});
    if (result.ok()) return;
    const std::string problem = "useradd failed: " + complaint(result);
    constexpr int NAME_IN_USE = 9;
    // With any other status it may have made the user all the same.
    if (result.status != NAME_IN_USE) throw ValueError(roll_back(name, home, problem));
    storage::userlist_remove(name);
    leave(home);
    throw ValueError(problem);
}

// Everything after the Unix user itself. Throws with a text for the user. The folder comes last:
// one that was there before must not end up with an owner who is taken back.
void finish_account(const std::string& name, const std::string& password, const Home& home) {
    try {
        const RunResult result = set_password(name, password, home.path);
        if (!result.ok()) throw ValueError("Failed to set password: " + complaint(result));
        move_in(home, name);
    } catch (const ValueError&) {
        throw;
    } catch (const std::exception& error) {
        throw ValueError("Could not finish creating the account: " + std::string(error.what()));
    }
}

// Checks a form for a new account; the text of the ValueError is for the user.
void check_new_account(const std::string& name, const std::string& password) {
    if (!accounts::valid_username(name))
        throw ValueError(
            "Invalid username. Use lowercase letters, digits, _ and - (start with a letter).");
    if (RESERVED_ACCOUNTS.contains(name))
        throw ValueError("'" + name + "' is reserved by the system and cannot be used.");
    if (const auto problem = accounts::password_policy_error(password)) throw ValueError(*problem);
}

std::string create_account(const std::string& name, const std::string& password) {
    check_new_account(name, password);
    const std::string folder = chosen_folder("__new__", name), path = checked_home(folder);
    if (system_user_exists(name)) throw ValueError("System user '" + name + "' already exists.");

    const Home home = prepare_home(path, name);
    accounts::ensure_nologin_shell();
    make_user(name, home);
    try {
        finish_account(name, password, home);
    } catch (const ValueError& error) {
        throw ValueError(roll_back(name, home, error.what()));
    }
    return "FTP account '" + name + "' created in folder '" + folder + "'.";
}

// --- Editing ---

// The account that a request names, if the signed-in user may touch it: 404 or 403 otherwise.
const storage::FtpAccount& named_account(const Owners& owners, const std::string& name) {
    const auto account = accounts::valid_username(name) ? owners.account(name) : nullptr;
    if (!account) fail(404);
    if (!owners.account_in_jail(name)) fail(403);
    return *account;
}

// An account of a suspended tenant is locked; it isn't any more once it lives elsewhere.
void follow_suspension(const std::string& account, const std::string& from, const std::string& to) {
    storage::with_quota_lock([&] {
        const bool suspended = is_suspended(to);
        if (is_suspended(from) != suspended) storage::set_ftp_locked({account}, suspended);
    });
}

void change_home(const storage::FtpAccount& account, const std::string& path) {
    const std::lock_guard lock(accounts_lock());
    const Home home = prepare_home(path, account.name);
    const RunResult result = run({"usermod", "-d", path, account.name});
    if (!result.ok()) {
        leave(home);
        throw ValueError("Failed to change folder: " + complaint(result));
    }
    try {
        if (!home.belongs_to_another) move_in(home, account.name);
    } catch (const std::exception& error) {  // its backups would fail there
        run({"usermod", "-d", account.home, account.name});
        leave(home);
        throw ValueError("Failed to change folder: " + std::string(error.what()));
    }
    if (storage::acct_group(account.name) != home.group) {
        const RunResult regrouped = run({"usermod", "-g", home.group, account.name});
        if (!regrouped.ok())
            log_warning("usermod -g %s %s failed: %s", home.group, account.name,
                        trim(regrouped.err));
    }
    follow_suspension(account.name, account.real_home, path);
}

// Applies an edit form and names what changed. The text of the ValueError is for the user.
std::vector<std::string> apply_edit(const storage::FtpAccount& account) {
    const std::string password = request().form().get("password");
    if (!password.empty())
        if (const auto problem = accounts::password_policy_error(password))
            throw ValueError(*problem);
    const std::string folder = chosen_folder("", ""),
                      path = folder.empty() ? "" : checked_home(folder);

    std::vector<std::string> changes;
    if (!password.empty()) {
        const RunResult result = set_password(account.name, password, account.real_home);
        if (!result.ok()) throw ValueError("Failed to set password: " + complaint(result));
        changes.push_back(t("ftp_edit_pw_done"));
    }
    if (!path.empty() && path != account.real_home) {
        change_home(account, path);
        changes.push_back(t("ftp_edit_folder_done"));
    }
    return changes;
}

Response edit_page(const storage::FtpAccount& account) {
    const std::string jail = storage::jail_root();
    const std::string home =
        account.real_home == jail ? "." : disp(account.real_home.substr(jail.size() + 1));
    return web::page("EDIT_FTP", {{"acct", account.name},
                                  {"cur_folder", home},
                                  {"folder_tree", storage::list_folder_tree()}});
}

// --- Deleting ---

std::vector<std::string> living_in(const Owners& owners, const std::string& folder) {
    std::vector<std::string> names;
    for (const auto& account : owners.accounts())
        if (account.has_unix_user && is_within(account.real_home, folder))
            names.push_back(account.name);
    std::sort(names.begin(), names.end());
    return names;
}

// What became of a deleted account's folder, as the end of the message.
std::string after_folder(const storage::FtpAccount& account, bool purge) {
    const Owners owners;
    if (purge && account.has_unix_user) {
        if (const auto names = living_in(owners, account.real_home); !names.empty())
            return format(" Its folder was kept — it still holds the home of: %s.",
                          first_six(names));
        // The whole storage, a disk or a tenant's home holds more than this account's backups.
        if (folder_move_block(owners, account.real_home).empty())
            return remove_tree(account.real_home)
                       ? " Its folder and all data were permanently removed."
                       : " (folder removal failed: some files could not be removed)";
    }
    return " Its folder and data were kept.";
}

}  // namespace

std::string delete_accounts_of(const std::string& tenant, int& deleted) {
    const std::lock_guard lock(accounts_lock());
    for (const std::string& name : Owners().tenant_ftp_accounts(tenant)) {
        if (const std::string problem = delete_account(name); !problem.empty()) return problem;
        deleted++;
    }
    return "";
}

Response add_user() {
    // Read before the lock: a slow sender must not keep the others from their accounts.
    const std::string name = field("username"), password = request().form().get("password");
    const std::lock_guard lock(accounts_lock());
    if (auto ended = web::enforce_session_epoch()) return *ended;  // while this one waited
    if (!accounts::is_admin() && Owners().tenant_ftp_accounts(session().text("user")).size() >=
                                     size_t(FTP_ACCOUNTS_PER_TENANT))
        return back_home(
            fill(t("ftp_limit_reached"), {{"n", std::to_string(FTP_ACCOUNTS_PER_TENANT)}}));
    try {
        return back_home(create_account(name, password), "ok");
    } catch (const ValueError& error) {
        return back_home(error.what());
    }
}

Response edit_user() {
    const bool posted = request().method == "POST";
    const std::string name =
        trim(request().query.get("username", posted ? request().form().get("username") : ""));
    const Owners owners;
    const auto& account = named_account(owners, name);
    if (!posted) return edit_page(account);
    try {
        const auto changes = apply_edit(account);
        if (changes.empty()) return back_home(t("ftp_edit_nochange"), "ok");
        return back_home(fill(t("ftp_edit_saved"), {{"u", name}, {"what", join(changes, ", ")}}),
                         "ok");
    } catch (const ValueError& error) {
        return back(url_for("edit_user", {{"username", name}}), error.what());
    }
}

Response reset_pw() {
    const std::string name = field("username"), password = request().form().get("password");
    if (!accounts::valid_username(name)) return back_home("Invalid request.");
    if (const auto problem = accounts::password_policy_error(password)) return back_home(*problem);
    const Owners owners;
    const RunResult result = set_password(name, password, named_account(owners, name).real_home);
    if (!result.ok()) return back_home("Failed to reset password: " + trim(result.err));
    return back_home("Password updated for '" + name + "'.", "ok");
}

Response del_user() {
    const std::string name = field("username");
    if (!accounts::valid_username(name)) fail(400);
    const Owners owners;
    const auto account = owners.account(name);
    // A name that is only left in the list belongs to nobody's area.
    if (!account || !(account->has_unix_user ? owners.account_in_jail(name) : accounts::is_admin()))
        fail(403);
    const std::string problem = [&] {
        const std::lock_guard lock(accounts_lock());
        return delete_account(name);
    }();
    if (!problem.empty())
        return back_home("Account '" + name + "' could not be deleted: " + problem);
    const bool purge = request().form().get("purge") == "1";
    return back_home("Account '" + name + "' deleted." + after_folder(*account, purge), "ok");
}

}  // namespace zarn::admin
