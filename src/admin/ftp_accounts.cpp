#include "admin/ftp_accounts.h"

#include <algorithm>
#include <optional>

#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/router.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/ftp_accounts.h"
#include "storage/host_users.h"
#include "storage/ownership.h"
#include "storage/paths.h"
#include "storage/root_links.h"
#include "storage/sizes.h"
#include "storage/usage.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::admin {
namespace {

using web::back;
using web::sent;

using storage::Owners;

Response back_home(const std::string& text, const std::string& category = "err") {
    return back(url_for("index"), text, category);
}

// --- Homes ---

// The folder that a form asks for: one of the tree, or a new one. `unnamed` stands for a new folder
// without a name.
std::string chosen_folder(const std::string& usual, const std::string& unnamed) {
    const std::string choice = request().form().get("folder_select", usual);
    if (choice != "__new__") return choice;
    std::string name = sent("new_folder");
    while (name.starts_with('/')) name.erase(0, 1);
    while (name.ends_with('/')) name.pop_back();
    return name.empty() ? unnamed : name;
}

// The path of a home, if an account may live there. The text of the ValueError is for the user.
std::string checked_home(const std::string& folder) {
    if (!accounts::valid_folder_path(folder)) throw ValueError("Invalid folder name.");
    std::string path;
    try {
        path = storage::safe_entry(folder);
    } catch (const ValueError&) {
        throw ValueError("Invalid folder path.");
    } catch (const OsError& error) {
        throw ValueError("Could not create folder: " + error.reason());
    }
    if (path == STORAGE_ROOT) throw ValueError("Invalid folder path.");
    if (storage::is_datastore_path(path))
        throw ValueError(
            "An FTP account can't be homed on a datastore. Use a subfolder inside it.");
    return path;
}

// Waits for the disks of an account's home and of its next one.
void look_at_homes(const std::string& name, const std::string& next = "") {
    try {
        const Owners owners;
        if (const auto account = owners.account(name)) lstat_of(account->real_home);
        if (!next.empty()) checked_home(next);
    } catch (const std::exception&) {
        // Whoever changes something there is told.
    }
}

// --- What the host refused, for the user ---

std::string creation_problem(const std::string& name, const storage::AccountError& error) {
    using At = storage::AccountError::At;
    if (!error.left.empty())
        return format(
            "Account creation failed and the automatic rollback could not remove system user '%s' "
            "— delete it manually. %s",
            name, cut(error.left, 100));
    const char* step = error.at == At::folder     ? "Could not create folder: "
                       : error.at == At::user     ? "useradd failed: "
                       : error.at == At::password ? "Failed to set password: "
                                                  : "Could not finish creating the account: ";
    return step + std::string(error.what());
}

std::string edit_problem(const storage::AccountError& error) {
    using At = storage::AccountError::At;
    const char* step = error.at == At::folder     ? "Could not create folder: "
                       : error.at == At::password ? "Failed to set password: "
                                                  : "Failed to change folder: ";
    return step + std::string(error.what());
}

// --- Creating ---

// Checks a form for a new account; the text of the ValueError is for the user.
void check_new_account(const std::string& name, const std::string& password) {
    if (!accounts::valid_username(name))
        throw ValueError(
            "Invalid username. Use lowercase letters, digits, _ and - (start with a letter).");
    if (accounts::RESERVED_ACCOUNTS.contains(name))
        throw ValueError("'" + name + "' is reserved by the system and cannot be used.");
    if (const auto problem = accounts::password_policy_error(password)) throw ValueError(*problem);
}

std::string create_account(storage::AccountChanges& changes, const std::string& name,
                           const std::string& password) {
    check_new_account(name, password);
    const std::string folder = chosen_folder("__new__", name), path = checked_home(folder);
    if (storage::host_user(name)) throw ValueError("System user '" + name + "' already exists.");
    try {
        changes.create(name, password, path);
    } catch (const storage::AccountError& error) {
        throw ValueError(creation_problem(name, error));
    }
    return "FTP account '" + name + "' created in folder '" + folder + "'.";
}

// --- Editing ---

// A page means the account that it shows, and not the next one of its name.
bool is_on_page(const storage::FtpAccount& account) {
    const std::string shown = sent("shown");
    return shown.empty() || shown.substr(0, shown.find(' ')) == std::to_string(account.uid);
}

// Whoever deletes an account with its data saw its folder beside it.
bool has_moved_since(const storage::FtpAccount& account) {
    const std::string shown = request().form().get("shown");
    const size_t home = shown.find(' ');
    return home != shown.npos && shown.substr(home + 1) != disp(account.home);
}

// The account that a request names, if the signed-in user may touch it: 404 or 403 otherwise.
const storage::FtpAccount& named_account(const Owners& owners, const std::string& name) {
    const auto account = accounts::valid_username(name) ? owners.account(name) : nullptr;
    if (!account || !is_on_page(*account)) fail(404);
    if (!owners.account_in_jail(name)) fail(403);
    return *account;
}

std::string edited(const storage::FtpAccount& account, const std::vector<std::string>& changed) {
    return fill(t("ftp_edit_saved"), {{"u", account.name}, {"what", join(changed, ", ")}});
}

// Applies an edit form and names what changed. The text of the ValueError is for the user.
std::vector<std::string> apply_edit(storage::AccountChanges& changes,
                                    const storage::FtpAccount& account) {
    const std::string password = request().form().get("password");
    if (!password.empty())
        if (const auto problem = accounts::password_policy_error(password))
            throw ValueError(*problem);
    const std::string folder = chosen_folder("", ""),
                      path = folder.empty() ? "" : checked_home(folder);

    std::vector<std::string> changed;
    try {
        if (!password.empty()) {
            changes.set_password(account, password);
            changed.push_back(t("ftp_edit_pw_done"));
        }
        if (!path.empty() && path != account.real_home) {
            changes.move(account, path);
            changed.push_back(t("ftp_edit_folder_done"));
        }
    } catch (const storage::AccountError& error) {
        // Whoever isn't told that the password is another one loses his next backup.
        throw ValueError((changed.empty() ? "" : edited(account, changed) + " ") +
                         edit_problem(error));
    }
    return changed;
}

Response edit_page(const storage::FtpAccount& account) {
    const std::string jail = storage::jail_root();
    const std::string home = disp(
        account.real_home == jail ? base_name(jail) : account.real_home.substr(jail.size() + 1));
    return web::page("EDIT_FTP", {{"acct", account.name},
                                  {"id", account.uid},
                                  {"cur_folder", home},
                                  {"folder_tree", storage::list_folder_tree()}});
}

// --- Deleting ---

std::vector<std::string> living_in(const Owners& owners, const std::string& folder) {
    std::vector<std::string> names;
    for (const auto& account : owners.accounts())
        if (account.has_unix_user && is_within(account.real_home, folder))
            names.push_back(account.name);
    std::ranges::sort(names);
    return names;
}

// What became of a deleted account's folder, as the end of the message.
std::string after_folder(const storage::FtpAccount& account, bool purge,
                         std::optional<storage::AccountChanges>& changes) {
    const Owners owners;
    const std::string& home = account.real_home;
    const auto others = living_in(owners, home);
    // The whole storage, a disk or a tenant's home holds more than this account's backups, and so may what
    // an administrator has linked there.
    const bool goes = purge && others.empty() && !storage::is_roots_link(account.home) &&
                      storage::folder_move_block(owners, home).empty();
    const storage::ClosedFolder closed(home, goes ? storage::Closed::goes : storage::Closed::stays);
    changes.reset();  // much data takes a while, and others have accounts to make
    if (!goes) {
        storage::take_from({account.uid}, owners, home);
        return purge && !others.empty()
                   ? format(" Its folder was kept — it still holds the home of: %s.",
                            first_six(others))
                   : " Its folder and data were kept.";
    }
    const Removed removed = remove_tree(home);
    storage::count_again(home);
    if (removed) return " Its folder and all data were permanently removed.";
    storage::take_from({account.uid}, Owners(), home);
    return format(" (folder removal failed: %s)", removed.reason());
}

}  // namespace

// The forms are read before the wait for other changes: a slow sender must not keep the others from their
// accounts. Nor must a disk that may never answer. Whose account it is counts after the wait.

Response add_user() {
    const std::string name = sent("username"), password = request().form().get("password");
    look_at_homes(name, chosen_folder("__new__", name));
    storage::AccountChanges changes;
    if (!accounts::is_admin() && Owners().tenant_ftp_accounts(session().text("user")).size() >=
                                     size_t(FTP_ACCOUNTS_PER_TENANT))
        return back_home(
            fill(t("ftp_limit_reached"), {{"n", std::to_string(FTP_ACCOUNTS_PER_TENANT)}}));
    try {
        return back_home(create_account(changes, name, password), "ok");
    } catch (const ValueError& error) {
        return back_home(error.what());
    }
}

Response edit_user() {
    const bool posted = request().method == "POST";
    const std::string name =
        trim(request().query.get("username", posted ? request().form().get("username") : ""));
    if (!posted) {
        const Owners owners;
        return edit_page(named_account(owners, name));
    }
    look_at_homes(name, chosen_folder("", ""));
    storage::AccountChanges changes;
    const Owners owners;
    const auto& account = named_account(owners, name);
    try {
        const auto changed = apply_edit(changes, account);
        if (changed.empty()) return back_home(t("ftp_edit_nochange"), "ok");
        return back_home(edited(account, changed), "ok");
    } catch (const ValueError& error) {
        return back(url_for("edit_user", {{"username", name}}), error.what());
    }
}

Response reset_pw() {
    const std::string name = sent("username"), password = request().form().get("password");
    if (!accounts::valid_username(name)) return back_home("Invalid request.");
    if (const auto problem = accounts::password_policy_error(password)) return back_home(*problem);
    look_at_homes(name);
    storage::AccountChanges changes;
    const Owners owners;
    try {
        changes.set_password(named_account(owners, name), password);
    } catch (const storage::AccountError& error) {
        return back_home("Failed to reset password: " + std::string(error.what()));
    }
    return back_home("Password updated for '" + name + "'.", "ok");
}

Response del_user() {
    const std::string name = sent("username");
    const bool purge = request().form().get("purge") == "1";
    if (!accounts::valid_username(name)) fail(400);
    look_at_homes(name);
    std::optional<storage::AccountChanges> changes(std::in_place);
    const Owners owners;
    const auto account = owners.account(name);
    // A name that is only left in the list belongs to nobody's area.
    if (!account || !is_on_page(*account) ||
        !(account->has_unix_user ? owners.account_in_jail(name) : accounts::is_admin()))
        fail(403);
    if (purge && has_moved_since(*account))
        return back_home("Account '" + name +
                         "' lives in another folder by now. Nothing was deleted.");
    std::optional<storage::UnsettledHome> leaving;
    if (account->has_unix_user) leaving.emplace(account->uid, account->real_home);
    try {
        changes->remove({name});
    } catch (const storage::AccountError& error) {
        return back_home("Account '" + name + "' could not be deleted: " + error.what());
    }
    const std::string folder = account->has_unix_user ? after_folder(*account, purge, changes)
                                                      : " Its folder and data were kept.";
    return back_home("Account '" + name + "' deleted." + folder, "ok");
}

}  // namespace zarn::admin
