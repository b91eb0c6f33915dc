#include "admin/ftp_accounts.h"

#include <pwd.h>
#include <unistd.h>

#include "accounts/ftp_service.h"
#include "accounts/groups.h"
#include "accounts/quota.h"
#include "accounts/sizes.h"
#include "accounts/users.h"
#include "core/constants.h"
#include "core/show.h"
#include "host/datastores.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/router.h"
#include "web/guards.h"
#include "web/language.h"
#include "web/pages.h"
#include "web/paths.h"
#include "web/validate.h"

namespace zarn::admin {
namespace {

using accounts::Owners;

std::string field(std::string_view name) { return trim(request().form().get(name)); }

Response back(const std::string& to, const std::string& text, const std::string& category = "err") {
    flash(text, category);
    return redirect(to);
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
    if (!web::valid_folder_path(folder)) throw ValueError("Invalid folder name.");
    std::string path;
    try {
        path = web::safe_storage_path(folder);
    } catch (const ValueError&) {
        throw ValueError("Invalid folder path.");
    }
    if (path == STORAGE_ROOT) throw ValueError("Invalid folder path.");
    if (parent_path(path) == STORAGE_ROOT && host::is_datastore_name(base_name(path)))
        throw ValueError("An FTP account can't be homed on a datastore. Use a subfolder inside it.");
    return path;
}

struct Home {
    std::string path;
    bool is_new;       // made for this account
    std::string group;
    bool belongs_to_another;  // it keeps its owner and group
};

// Makes the folder if need be and picks the group: that of the account which already owns the place,
// else its tenant's.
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
        home.group = accounts::acct_group(incumbent);
        home.belongs_to_another = !home.is_new;
        return home;
    }
    std::string tenant = owners.owning_tenant_of(path);
    if (tenant.empty() && !web::is_admin()) tenant = session().text("user");
    home.group = accounts::ensure_tenant_group(tenant.empty() ? account : tenant);
    home.belongs_to_another = false;
    return home;
}

void move_in(const Home& home, const std::string& account) {
    if (!home.belongs_to_another) {
        const RunResult result = run({"chown", "-h", account + ":" + home.group, home.path});
        if (!result.ok()) throw std::runtime_error(complaint(result));
    }
    if (::chmod(c_path(home.path), 0750) != 0) throw_errno(home.path);
}

void leave(const Home& home) {
    if (home.is_new) ::rmdir(home.path.c_str());  // only when it is still empty
}

// --- Passwords ---

// Sets a password. That unlocks an account, so one of a tenant who is over quota is locked again
// before any enforcement could look.
RunResult set_password(const std::string& account, const std::string& password) {
    RunResult result;
    accounts::with_quota_lock([&] {
        result = run({"chpasswd"}, {.input = account + ":" + password + "\n"});
        const Owners owners;
        const auto user = owners.account(account);
        const std::string tenant = user ? owners.owning_tenant_of(user->home) : "";
        if (truthy(accounts::user_value(tenant, "ftp_suspended"))) accounts::set_ftp_locked({account}, true);
    });
    return result;
}

// --- Creating ---

// Everything after the Unix user itself. Throws with a text for the user.
void finish_account(const std::string& name, const std::string& password, const Home& home) {
    try {
        move_in(home, name);
        accounts::userlist_add(name);
    } catch (const std::exception& error) {
        throw ValueError("Could not finish creating the account: " + std::string(error.what()));
    }
    const RunResult result = set_password(name, password);
    if (!result.ok()) throw ValueError("Failed to set password: " + complaint(result));
}

// Takes a half-made account back; returns what the user must hear.
std::string roll_back(const std::string& name, const Home& home, const std::string& problem) {
    const RunResult result = run({"userdel", name});
    accounts::userlist_remove(name);
    leave(home);
    if (result.ok()) return problem;
    return format("Account creation failed and the automatic rollback could not remove system user '%s' — delete it "
                  "manually. %s",
                  name, cut(trim(result.err), 100));
}

// Checks a form for a new account; the text of the ValueError is for the user.
void check_new_account(const std::string& name, const std::string& password) {
    if (!web::valid_username(name))
        throw ValueError("Invalid username. Use lowercase letters, digits, _ and - (start with a letter).");
    if (RESERVED_ACCOUNTS.contains(name))
        throw ValueError("'" + name + "' is reserved by the system and cannot be used.");
    if (const auto problem = web::password_policy_error(password)) throw ValueError(*problem);
}

std::string create_account(const std::string& name, const std::string& password) {
    check_new_account(name, password);
    const std::string folder = chosen_folder("__new__", name), path = checked_home(folder);
    if (system_user_exists(name)) throw ValueError("System user '" + name + "' already exists.");

    const Home home = prepare_home(path, name);
    accounts::ensure_nologin_shell();
    const RunResult result = run({"useradd", "-M", "-d", path, "-s", NOLOGIN, "-g", home.group, name});
    if (!result.ok()) {
        leave(home);
        throw ValueError("useradd failed: " + complaint(result));
    }
    try {
        finish_account(name, password, home);
    } catch (const ValueError& error) {
        throw ValueError(roll_back(name, home, error.what()));
    }
    return "FTP account '" + name + "' created in folder '" + folder + "'.";
}

// --- Editing ---

// The account that a request names, if the signed-in user may touch it: 404 or 403 otherwise.
const accounts::FtpAccount& named_account(const Owners& owners, const std::string& name) {
    const auto account = web::valid_username(name) ? owners.account(name) : nullptr;
    if (!account) fail(404);
    if (!owners.account_in_jail(name)) fail(403);
    return *account;
}

void change_home(const accounts::FtpAccount& account, const std::string& path) {
    const Home home = prepare_home(path, account.name);
    const RunResult result = run({"usermod", "-d", path, account.name});
    if (!result.ok()) {
        leave(home);
        throw ValueError("Failed to change folder: " + complaint(result));
    }
    if (accounts::acct_group(account.name) != home.group) {
        const RunResult regrouped = run({"usermod", "-g", home.group, account.name});
        if (!regrouped.ok()) log_warning("usermod -g %s %s failed: %s", home.group, account.name, trim(regrouped.err));
    }
    move_in(home, account.name);
}

// Applies an edit form and names what changed. The text of the ValueError is for the user.
std::vector<std::string> apply_edit(const accounts::FtpAccount& account) {
    const std::string password = request().form().get("password");
    if (!password.empty())
        if (const auto problem = web::password_policy_error(password)) throw ValueError(*problem);
    const std::string folder = chosen_folder("", ""), path = folder.empty() ? "" : checked_home(folder);

    std::vector<std::string> changes;
    if (!password.empty()) {
        const RunResult result = set_password(account.name, password);
        if (!result.ok()) throw ValueError("Failed to set password: " + complaint(result));
        changes.push_back(web::t("ftp_edit_pw_done"));
    }
    if (!path.empty() && path != account.real_home) {
        change_home(account, path);
        changes.push_back(web::t("ftp_edit_folder_done"));
    }
    return changes;
}

Response edit_page(const accounts::FtpAccount& account) {
    const std::string jail = web::jail_root();
    const std::string home = account.real_home == jail ? "." : disp(account.real_home.substr(jail.size() + 1));
    return web::page("EDIT_FTP",
                     {{"acct", account.name}, {"cur_folder", home}, {"folder_tree", accounts::list_folder_tree()}});
}

// --- Deleting ---

// The accounts, apart from this one, that live in a folder or below it.
std::vector<std::string> sharers(const Owners& owners, const accounts::FtpAccount& account) {
    std::vector<std::string> names;
    for (const auto& other : owners.accounts())
        if (other.has_unix_user && other.name != account.name && is_within(other.real_home, account.real_home))
            names.push_back(other.name);
    std::sort(names.begin(), names.end());
    return names;
}

// What became of a deleted account's folder, as the end of the message.
std::string after_folder(const Owners& owners, const accounts::FtpAccount& account, bool purge) {
    const std::string kept = " Its folder and data were kept.";
    const bool has_folder = account.has_unix_user && account.home.starts_with(STORAGE_ROOT + "/") && is_folder(account.home);
    // A tenant's home holds more than this account's backups.
    if (!purge || !has_folder || owners.is_tenant_home(account.home)) return kept;
    if (auto names = sharers(owners, account); !names.empty()) {
        names.resize(std::min<size_t>(names.size(), 6));
        return format(" Its folder was kept — it still holds the home of: %s.", join(names, ", "));
    }
    if (remove_tree(account.real_home)) return " Its folder and all data were permanently removed.";
    return " (folder removal failed: some files could not be removed)";
}

}  // namespace

Response add_user() {
    const std::string home_page = url_for("index");
    if (!web::is_admin() &&
        Owners().tenant_ftp_accounts(session().text("user")).size() >= size_t(FTP_ACCOUNTS_PER_TENANT))
        return back(home_page, fill(web::t("ftp_limit_reached"), {{"n", std::to_string(FTP_ACCOUNTS_PER_TENANT)}}));
    try {
        return back(home_page, create_account(field("username"), request().form().get("password")), "ok");
    } catch (const ValueError& error) {
        return back(home_page, error.what());
    }
}

Response edit_user() {
    const bool posted = request().method == "POST";
    const std::string name = trim(request().query.get("username", posted ? request().form().get("username") : ""));
    const Owners owners;
    const auto& account = named_account(owners, name);
    if (!posted) return edit_page(account);
    try {
        const auto changes = apply_edit(account);
        if (changes.empty()) return back(url_for("index"), web::t("ftp_edit_nochange"), "ok");
        return back(url_for("index"), fill(web::t("ftp_edit_saved"), {{"u", name}, {"what", join(changes, ", ")}}), "ok");
    } catch (const ValueError& error) {
        return back(url_for("edit_user", {{"username", name}}), error.what());
    }
}

Response reset_pw() {
    const std::string name = field("username"), password = request().form().get("password");
    if (!web::valid_username(name)) return back(url_for("index"), "Invalid request.");
    if (const auto problem = web::password_policy_error(password)) return back(url_for("index"), *problem);
    const Owners owners;
    named_account(owners, name);
    const RunResult result = set_password(name, password);
    if (!result.ok()) return back(url_for("index"), "Failed to reset password: " + trim(result.err));
    return back(url_for("index"), "Password updated for '" + name + "'.", "ok");
}

Response del_user() {
    const std::string name = field("username");
    if (!web::valid_username(name)) fail(400);
    const Owners owners;
    const auto account = owners.account(name);
    if (!account || !owners.account_in_jail(name)) fail(403);
    const RunResult result = run({"userdel", name});
    // Somebody may be logged in: then nothing has happened, and nothing must be said to have.
    if (!result.ok() && system_user_exists(name))
        return back(url_for("index"), "Account '" + name + "' could not be deleted: " + complaint(result));
    accounts::userlist_remove(name);
    return back(url_for("index"),
                "Account '" + name + "' deleted." + after_folder(owners, *account, request().form().get("purge") == "1"), "ok");
}

}  // namespace zarn::admin
