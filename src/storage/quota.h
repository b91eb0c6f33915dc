// Quotas: how much a tenant may store, how much it does, and what happens when that is too much:
// its FTP accounts are locked until it is under its quota again.
//
// Lock order: the quota lock, then the settings.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/json.h"
#include "storage/owners.h"
#include "storage/usage.h"

namespace zarn::storage {

Room user_quota_bytes(const std::string& user);  // none: no quota
// Less than none when over; nothing without a quota.
std::optional<Room> quota_remaining(const std::string& user);

// For what is on its way to a user, who may be anybody: administrators have all the room there is.
Reservation room_for(const std::string& user);
// The same for what comes into a folder, whoever brings it: it counts for the tenant who lives there.
Reservation room_in(const std::string& folder);
std::string quota_refusal();  // in words for whoever is signed in
// Whether storing so much more would pass the quota, with all that is on its way. Holds nothing:
// whoever goes on to store something reserves room.
bool quota_would_exceed(const std::string& user, Room more);

struct QuotaStatus {
    Room used, cap;
    bool over = false, suspended = false;
    bool many = false;  // over only because small files and folders count more than they hold
    std::string used_h, cap_h;  // as shown; cap_h empty without a quota
};
QuotaStatus tenant_quota_status(const std::string& tenant, Patience patience = {});
QuotaStatus status_of(const std::string& tenant, const Usage& stored);
int quota_grace_days();
// The storage gauge: total used capped free pct. For a root, or against the quota of a user.
json_object storage_usage(const std::string& root, const std::string& user = "");

// Locks or unlocks a tenant's accounts, never without having counted what he has now. Where what is
// known within that time says that there is nothing to do, it is enough. Nothing for a name that is
// no tenant.
std::optional<QuotaStatus> apply_quota_enforcement(const std::string& tenant,
                                                   Patience patience = {});
bool any_ftp_locked(const std::vector<std::string>& accounts);
// True when all went well.
bool set_ftp_locked(const std::vector<std::string>& accounts, bool locked);

// Unlocks a tenant's accounts by hand; the tenant must be under its quota.
enum class Reenabled { done, still_over, partly };
Reenabled reenable_ftp(const std::string& tenant);
// For work on accounts that no enforcement may interrupt, such as setting a password, which
// unlocks.
void with_quota_lock(const std::function<void()>& work);

void sweep_quotas();
void start_quota_sweeper();
std::vector<std::string> quota_vault_alert();  // tenants over quota only since vaults count

}  // namespace zarn::storage
