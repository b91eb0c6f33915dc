#include "admin/tenant_deletion.h"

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
#include "vault/index.h"
#include "vault/keys.h"
#include "web/login_log.h"
#include "web/sign_in.h"

namespace zarn::admin {
namespace {

struct Tenant {
    const std::string name;
    const bool purge;
    const std::string home = join_path(STORAGE_ROOT, name);
    const json id = accounts::user_value(name, "id");
    bool is_there() const {  // and not the next one of that name
        return accounts::is_tenant(name) && accounts::user_value(name, "id") == id;
    }
};

std::string refusal(const Tenant& tenant) {
    if (!tenant.is_there()) return "somebody else has just deleted the one before.";
    if (!tenant.purge) return "";
    if (storage::is_away(tenant.home))
        return "its disk is missing. Connect it, or delete the tenant and keep the data.";
    if (is_on_read_only_disk(tenant.home))
        return "its disk can only be read. Mend it, or delete the tenant and keep the data.";
    if (storage::is_going(tenant.home))
        return "something in its folder is being moved or deleted right now.";
    return "";
}

// --- Closing down ---

// Deleting much data takes a while, in which nothing new may come: while one exists, nobody signs in, no
// job runs and nobody moves in.
struct ClosedDown {
    explicit ClosedDown(const std::string& tenant) : no_sign_in(tenant), no_runs(tenant) {}
    const web::NoSignIn no_sign_in;
    const scheduler::NoRuns no_runs;
    std::optional<storage::ClosedFolder> home;
    std::set<uid_t> former;  // numbers of the FTP accounts that went
};

void end_sessions_of(const std::string& name) {
    accounts::change_user(name, [](json_object& record) {
        record["sess_epoch"] = int_of(member(record, "sess_epoch")) + 1;
    });
    vault::drop_keys_of(name);
}

// Ends all that goes on for the tenant. An AccountError where the host keeps an FTP account.
void close_down(const Tenant& tenant, storage::AccountChanges& changes, ClosedDown& closed,
                TenantDeletion& result) {
    const storage::Owners owners;
    std::vector<std::string> accounts;
    if (tenant.purge) accounts = owners.tenant_ftp_accounts(tenant.name);
    for (const std::string& account : accounts) closed.former.insert(owners.account(account)->uid);
    end_sessions_of(tenant.name);  // first: he could open his accounts again
    changes.remove(accounts);
    result.accounts = int(accounts.size());
    result.jobs = scheduler::delete_all_of(closed.no_runs);
    if (result.jobs)
        log_info("tenant %r deleted: removed %d scheduler job(s)", tenant.name, result.jobs);
    if (tenant.purge) closed.home.emplace(tenant.home, storage::Closed::goes);
}

// --- Forgetting ---

void delete_folder(const std::string& path, const char* what, TenantDeletion& result) {
    if (const Removed removed = remove_tree(path); !removed) {
        result.left.push_back(format("%s (%s)", what, removed.reason()));
        // Whoever deletes much may have left the page that would say so.
        log_warning("could not delete all of %s: %s", path, removed.reason());
    }
    storage::count_again(path);  // the next tenant of that name begins with nothing
}

void delete_data(const Tenant& tenant, TenantDeletion& result) {
    if (!storage::is_former_vault(tenant.name))
        delete_folder(storage::vault_dir_for(tenant.name), "its vault", result);
    if (storage::is_mounted(tenant.home))
        return;  // a disk of its own stays, and is named at the end
    try {
        for (const Entry& entry : list_folder(tenant.home))
            remove_tree(join_path(tenant.home, entry.name));
    } catch (const OsError&) {
        // What stays is named at the end.
    }
}

// Comes when nobody is called that any more: a tenant without a home seems to be on a missing disk, and
// after a power cut couldn't be deleted. What stays when a disk refuses is for nobody else.
void delete_home(const Tenant& tenant, const std::set<uid_t>& former, TenantDeletion& result) {
    delete_folder(tenant.home, "its folder", result);
    storage::take_from(former, storage::Owners(), tenant.home);
}

// Nobody would ever unlock the accounts that stay.
void end_suspension(const std::string& name) {
    if (truthy(accounts::user_value(name, "ftp_suspended")))
        storage::set_ftp_locked(storage::Owners().tenant_ftp_accounts(name), false);
}

void forget(const Tenant& tenant, const ClosedDown& closed, TenantDeletion& result) {
    const std::string& name = tenant.name;
    files::delete_all_of(name);
    pwmanager::delete_all_of(name);
    if (tenant.purge)
        delete_data(tenant, result);
    else
        vault::keep_meta(name);
    storage::with_quota_lock([&] {       // no enforcement comes between
        if (!tenant.is_there()) return;  // two have deleted him at once
        end_suspension(name);
        save_config([&](json_object& settings) {
            // Where the vault's disk is away, its folder comes back with it.
            if (exists(storage::vault_dir_for(name)) ||
                (!tenant.purge && truthy(accounts::user_value(name, "vault"))))
                storage::retire_vault(settings, name);
            note_deletion(settings, name);
            remove_member(accounts::users_in(settings), name);
        });
    });
    // Last, when nobody can make others.
    storage::forget_quota_mails(name);
    media::delete_all_of(name);
    web::delete_all_of(name);
    if (tenant.purge) delete_home(tenant, closed.former, result);
}

}  // namespace

TenantDeletion delete_tenant(const std::string& name, bool purge) {
    TenantDeletion result;
    const Tenant tenant{name, purge};  // before the wait
    result.refusal = refusal(tenant);
    if (!result.refusal.empty()) return result;
    ClosedDown closed(name);  // scripts can take a minute to end: that holds up nobody else
    try {
        storage::AccountChanges changes;
        result.refusal = refusal(tenant);
        if (!result.refusal.empty()) return result;
        close_down(tenant, changes, closed, result);
    } catch (const storage::AccountError& error) {
        result.refusal = error.what();
        return result;
    }
    forget(tenant, closed, result);
    return result;
}

}  // namespace zarn::admin
