#include "admin/tenant_deletion.h"

#include <algorithm>

#include "accounts/users.h"
#include "admin/ftp_accounts.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/settings.h"
#include "files/upload_links.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "scheduler/jobs.h"
#include "storage/owners.h"
#include "storage/quota.h"
#include "storage/vault_names.h"
#include "vault/keys.h"

namespace zarn::admin {
namespace {

// Deleting much data takes a while, in which nothing new may come.
void end_sign_in(const std::string& name) {
    accounts::change_user(name, [](json_object& record) {
        record["hash"] = "";
        record["sess_epoch"] = int_of(member(record, "sess_epoch")) + 1;
    });
    vault::drop_keys_of(name);
}

void delete_folder(const std::string& path, const char* what, TenantDeletion& result) {
    if (!remove_tree(path))
        result.left.push_back(std::string(what) + " (some files could not be removed)");
}

void delete_password_manager(const std::string& owner) {
    db([&](Db& d) {
        for (const Row& access : d.all("SELECT pwm_user FROM pw_creds WHERE owner = ?", owner)) {
            d.run("DELETE FROM pw_vaults WHERE username = ?", access[0].text());
            d.run("DELETE FROM pw_devices WHERE username = ?", access[0].text());
        }
        d.run("DELETE FROM pw_creds WHERE owner = ?", owner);
    });
}

// Nobody would ever unlock the accounts that stay.
void end_suspension(const std::string& name) {
    if (truthy(accounts::user_value(name, "ftp_suspended")))
        storage::set_ftp_locked(storage::Owners().tenant_ftp_accounts(name), false);
}

// A vault folder that stays is hidden only as long as somebody knows whose it was.
void retire_vault(json_object& settings, const std::string& name) {
    json_array names;
    if (const auto old = member(settings, "vaults_retired").if_array()) names = *old;
    if (std::find(names.begin(), names.end(), json(name)) == names.end())
        names.push_back(json(name));
    std::sort(names.begin(), names.end(),
              [](const json& a, const json& b) { return text_of(a) < text_of(b); });
    settings["vaults_retired"] = std::move(names);
}

}  // namespace

TenantDeletion delete_tenant(const std::string& name, bool purge) {
    TenantDeletion result;
    // A backup that is running must not lose the folder it writes to.
    if (purge) result.in_use = delete_accounts_of(name, result.accounts);
    if (!result.in_use.empty()) return result;
    end_sign_in(name);
    if (purge) result.in_use = delete_accounts_of(name, result.accounts);  // made meanwhile
    if (!result.in_use.empty()) return result;
    files::delete_all_upload_links(name);
    result.jobs = scheduler::delete_jobs_of(name);
    if (result.jobs) log_info("tenant %r deleted: removed %d scheduler job(s)", name, result.jobs);
    delete_password_manager(name);
    const std::string vault = storage::vault_dir_for(name);
    if (purge) {
        delete_folder(join_path(STORAGE_ROOT, name), "its folder", result);
        delete_folder(vault, "its vault", result);
    }
    storage::with_quota_lock([&] {  // no enforcement comes between
        end_suspension(name);
        CONFIG.update([&](json_object& settings) {
            if (exists(vault)) retire_vault(settings, name);
            if (auto users = settings.if_contains("web_users"); users && users->is_object())
                remove_member(users->get_object(), name);
        });
        save_config();
    });
    accounts::drop_reset_tokens(name);  // last, when nobody can ask for another
    return result;
}

}  // namespace zarn::admin
