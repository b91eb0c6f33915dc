#include "admin/tenant_deletion.h"

#include <algorithm>
#include <optional>
#include <set>

#include "accounts/users.h"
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
#include "web/login_log.h"

namespace zarn::admin {
namespace {

// Deleting much data takes a while, in which nothing new may come. Unless the record goes in the
// end, the tenant can sign in again: a deletion that failed must not lock him out.
class NoSignIn {
  public:
    explicit NoSignIn(const std::string& name)
        : name_(name), hash_(accounts::user_value(name, "hash")) {
        try {
            accounts::change_user(name, [](json_object& record) {
                record["hash"] = "";
                record["sess_epoch"] = int_of(member(record, "sess_epoch")) + 1;
            });
        } catch (...) {  // it couldn't be saved, but counts already
            allow_again();
            throw;
        }
        vault::drop_keys_of(name);
    }
    ~NoSignIn() { allow_again(); }
    NoSignIn(const NoSignIn&) = delete;

  private:
    void allow_again() const try {
        accounts::change_user(name_, [&](json_object& record) {
            if (text_of(member(record, "hash")).empty()) record["hash"] = hash_;
        });
    } catch (...) {
        log_exception("could not save that tenant %s can sign in again", name_);
    }
    const std::string name_;
    const json hash_;
};

void delete_folder(const std::string& path, const char* what, TenantDeletion& result) {
    if (const Removed removed = remove_tree(path); !removed)
        result.left.push_back(format("%s (%s)", what, removed.reason()));
    storage::count_again(path);  // the next tenant of that name begins with nothing
}

// The home, the vault and what is left of them when a disk refuses: nobody else gets that.
void delete_data(const std::string& name, const std::set<uid_t>& former, TenantDeletion& result) {
    const std::string home = join_path(STORAGE_ROOT, name);
    delete_folder(home, "its folder", result);
    if (!storage::is_former_vault(name))
        delete_folder(storage::vault_dir_for(name), "its vault", result);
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
    std::optional<storage::AccountChanges> changes(std::in_place);
    std::optional<NoSignIn> no_sign_in;
    std::optional<scheduler::NoRuns> no_runs;
    std::set<uid_t> former;
    std::vector<std::string> accounts;
    const storage::Owners owners;
    if (purge) accounts = owners.tenant_ftp_accounts(name);
    for (const std::string& account : accounts) former.insert(owners.account(account)->uid);
    if (purge && storage::is_away(join_path(STORAGE_ROOT, name))) {
        result.in_use = "its disk is missing. Connect it, or delete the tenant and keep the data.";
        return result;
    }
    try {
        // A backup that is running must not lose the folder it writes to. Jobs may run as these
        // accounts.
        changes->remove(accounts, [&] {
            no_sign_in.emplace(name);
            no_runs.emplace(name);
        });
    } catch (const storage::AccountError& error) {
        result.in_use = error.what();
        return result;
    }
    result.accounts = int(accounts.size());
    result.jobs = scheduler::delete_all_of(name);
    if (result.jobs) log_info("tenant %r deleted: removed %d scheduler job(s)", name, result.jobs);
    std::optional<storage::ClosedFolder> closed;
    if (purge) closed.emplace(join_path(STORAGE_ROOT, name));
    changes.reset();

    files::delete_all_of(name);
    pwmanager::delete_all_of(name);
    if (purge) delete_data(name, former, result);
    storage::with_quota_lock([&] {  // no enforcement comes between
        end_suspension(name);
        CONFIG.update([&](json_object& settings) {
            // Where the vault's disk is away, its folder comes back with it.
            if (exists(storage::vault_dir_for(name)) ||
                (!purge && truthy(accounts::user_value(name, "vault"))))
                storage::retire_vault(settings, name);
            remove_member(accounts::users_in(settings), name);
        });
        save_config();
    });
    // Last, when nobody can make others.
    accounts::delete_all_of(name);
    storage::delete_all_of(name);
    media::delete_all_of(name);
    web::delete_all_of(name);
    return result;
}

}  // namespace zarn::admin
