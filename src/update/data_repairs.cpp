// Brings what older versions have stored up to the rules of this one. Each runs for good once, so it
// waits until the disks are there: nothing to do isn't the same as nothing to see.
#include "accounts/users.h"
#include "core/constants.h"
#include "core/settings.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/groups.h"
#include "storage/quota.h"
#include "storage/usage.h"
#include "update/repairs.h"

namespace zarn::update {
namespace {

struct OverQuota {
    std::string tenant;
    uint64_t vault;
    Room cap;
};

// Those whose home alone fits their quota, but not together with their vault.
std::vector<OverQuota> over_by_their_vault() {
    std::vector<std::string> tenants, homes;
    for (const std::string& tenant : accounts::tenant_names()) {
        if (!storage::user_quota_bytes(tenant)) continue;
        tenants.push_back(tenant);
        homes.push_back(join_path(STORAGE_ROOT, tenant));
    }
    const auto in_all = storage::usage_of_users(tenants), at_home = storage::usage_of(homes);
    std::vector<OverQuota> found;
    for (size_t i = 0; i < tenants.size(); i++) {
        // By the lengths alone, as it was then: repair_small_files() is for the others.
        const Room cap = storage::user_quota_bytes(tenants[i]);
        const uint64_t home = at_home[i].bytes, all = in_all[i].bytes;
        if (Room::exactly(home) <= cap && cap < Room::exactly(all))
            found.push_back({tenants[i], all - home, cap});
    }
    return found;
}

void grant_grace(const std::vector<OverQuota>& tenants, int days) {
    const double until = now() + days * 86400.0;
    save_config([&](json_object& all) {
        json_array names;
        for (const OverQuota& one : tenants) {
            names.push_back(json(one.tenant));
            if (json_object* record = accounts::record_in(all, one.tenant); days && record)
                (*record)["quota_grace_until"] = until;
        }
        all["quota_vault_notice"] = names;
    });
}

}  // namespace

void repair_vault_quota_notice() {
    storage::require_disk(STORAGE_ROOT);
    const int days = storage::quota_grace_days();
    const auto tenants = over_by_their_vault();
    const std::string what_next = days ? format("FTP held enabled for %d day(s).", days)
                                       : "Their FTP is suspended until they are back under.";
    for (const auto& [tenant, vault, cap] : tenants)
        log_error(
            "QUOTA NOTICE: tenant %r is over their %s quota (%s) now that the Vault counts "
            "toward it. %s",
            tenant, human(cap), human(double(vault)), what_next);
    if (!tenants.empty()) grant_grace(tenants, days);
}

// Small files count as what they take on the disk by now. Whoever passes his quota only by that gets a
// week to make room.
void repair_small_files() {
    storage::require_disk(STORAGE_ROOT);
    const double until = now() + 7 * 86400.0;
    for (const std::string& tenant : accounts::tenant_names())
        if (storage::tenant_quota_status(tenant).many)
            accounts::change_user(tenant, [&](json_object& record) {
                json& grace = record["quota_grace_until"];
                grace =
                    std::max(until, real_of(grace));  // an administrator may have given him more
            });
}

void repair_tenant_groups() {
    storage::require_disk(STORAGE_ROOT);
    storage::migrate_tenant_groups();
}

}  // namespace zarn::update
