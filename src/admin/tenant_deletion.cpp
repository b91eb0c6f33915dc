#include "admin/tenant_deletion.h"

#include <algorithm>
#include <optional>
#include <set>

#include "accounts/users.h"
#include "admin/tenant_marks.h"
#include "core/constants.h"
#include "core/settings.h"
#include "files/upload_links.h"
#include "media/cast.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "pwmanager/access.h"
#include "scheduler/jobs.h"
#include "scheduler/running.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/ownership.h"
#include "storage/quota.h"
#include "storage/quota_mail.h"
#include "storage/vault_names.h"
#include "vault/keys.h"
#include "web/hooks.h"
#include "web/login_log.h"
#include "web/sign_in.h"

namespace zarn::admin {
namespace {

// Deleting much data takes a while, in which nothing new may come.
void end_sessions_of(const std::string& name) {
    accounts::change_user(name, [](json_object& record) {
        record["sess_epoch"] = int_of(member(record, "sess_epoch")) + 1;
    });
    vault::drop_keys_of(name);
}

void delete_folder(const std::string& path, const char* what, TenantDeletion& result) {
    if (const Removed removed = remove_tree(path); !removed) {
        result.left.push_back(format("%s (%s)", what, removed.reason()));
        // Whoever deletes much may have left the page that would say so.
        log_warning("could not delete all of %s: %s", path, removed.reason());
    }
    storage::count_again(path);  // the next tenant of that name begins with nothing
}

// The vault, the home and what is left of them when a disk refuses: nobody else gets that. The home goes
// last: a tenant without one seems to be on a missing disk, and after a power cut couldn't be deleted.
void delete_data(const std::string& name, const std::set<uid_t>& former, TenantDeletion& result) {
    const std::string home = join_path(STORAGE_ROOT, name);
    if (!storage::is_former_vault(name))
        delete_folder(storage::vault_dir_for(name), "its vault", result);
    delete_folder(home, "its folder", result);
    storage::take_from(former, storage::Owners(), home);
}

// Nobody would ever unlock the accounts that stay.
void end_suspension(const std::string& name) {
    if (truthy(accounts::user_value(name, "ftp_suspended")))
        storage::set_ftp_locked(storage::Owners().tenant_ftp_accounts(name), false);
}

}  // namespace

TenantDeletion delete_tenant(const std::string& name, bool purge) {
    TenantDeletion result;
    const json id = accounts::user_value(name, "id");
    const auto is_same = [&] {  // and not the next one of that name
        return accounts::is_tenant(name) && accounts::user_value(name, "id") == id;
    };
    std::optional<storage::AccountChanges> changes(std::in_place);  // which may have taken a while
    if (has_request() && web::enforce_session_epoch())
        result.refusal = "you have been signed out meanwhile.";
    else if (!is_same())
        result.refusal = "somebody else has just deleted the one before.";
    else if (purge && storage::is_away(join_path(STORAGE_ROOT, name)))
        result.refusal = "its disk is missing. Connect it, or delete the tenant and keep the data.";
    else if (purge && is_on_read_only_disk(join_path(STORAGE_ROOT, name)))
        result.refusal =
            "its disk can only be read. Mend it, or delete the tenant and keep the data.";
    else if (purge && storage::is_going(join_path(STORAGE_ROOT, name)))
        result.refusal = "something in its folder is being moved or deleted right now.";
    if (!result.refusal.empty()) return result;

    std::optional<web::NoSignIn> no_sign_in;
    std::optional<scheduler::NoRuns> no_runs;
    std::set<uid_t> former;
    std::vector<std::string> accounts;
    const storage::Owners owners;
    if (purge) accounts = owners.tenant_ftp_accounts(name);
    for (const std::string& account : accounts) former.insert(owners.account(account)->uid);
    try {
        // A backup that is running must not lose the folder it writes to. Jobs may run as these
        // accounts.
        changes->remove(accounts, [&] {
            no_sign_in.emplace(name);
            end_sessions_of(name);
            no_runs.emplace(name);
        });
    } catch (const storage::AccountError& error) {
        result.refusal = error.what();
        return result;
    }
    result.accounts = int(accounts.size());
    result.jobs = scheduler::delete_all_of(*no_runs);
    if (result.jobs) log_info("tenant %r deleted: removed %d scheduler job(s)", name, result.jobs);
    std::optional<storage::ClosedFolder> closed;
    if (purge) closed.emplace(join_path(STORAGE_ROOT, name));
    changes.reset();

    files::delete_all_of(name);
    pwmanager::delete_all_of(name);
    if (purge) delete_data(name, former, result);
    storage::with_quota_lock([&] {  // no enforcement comes between
        if (!is_same()) return;     // two have deleted him at once
        end_suspension(name);
        save_config([&](json_object& settings) {
            // Where the vault's disk is away, its folder comes back with it.
            if (exists(storage::vault_dir_for(name)) ||
                (!purge && truthy(accounts::user_value(name, "vault"))))
                storage::retire_vault(settings, name);
            note_deletion(settings, name);
            remove_member(accounts::users_in(settings), name);
        });
    });
    // Last, when nobody can make others.
    storage::forget_quota_mails(name);
    media::delete_all_of(name);
    web::delete_all_of(name);
    return result;
}

}  // namespace zarn::admin
