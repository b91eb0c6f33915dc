#include "storage/quota.h"

#include <shadow.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/http.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "storage/datastores.h"
#include "storage/paths.h"
#include "storage/quota_mail.h"
#include "storage/sizes.h"
#include "storage/vault_names.h"

namespace zarn::storage {
namespace {

std::mutex& quota_lock() {
    static std::mutex& lock = *new std::mutex;
    return lock;
}

// What is known of a user's usage without looking again.
struct Usage {
    uint64_t measured = 0;
    double started = 0, took = 0;  // of that measurement
    uint64_t stored = 0;           // by the panel, ever
    uint64_t stored_before = 0;    // when the measurement began
    bool is_young() const { return took > 0 && steady_now() - started < 20 * took; }
    uint64_t bytes() const { return measured + stored - stored_before; }
};
struct UsageTable {
    std::mutex lock;
    std::map<std::string, Usage> users;
};

UsageTable& usage_table() {
    static UsageTable& table = *new UsageTable;
    return table;
}

double number_in(const json& value) {
    if (const auto text = value.if_string()) return parse_real(*text).value_or(0);
    return real_of(value);
}

double share(uint64_t used, uint64_t total) {
    const double percent = total ? double(used) / double(total) * 100 : 0;
    return parse_real(format("%.1f", std::min(100.0, percent))).value_or(0);
}

QuotaStatus status_at(const std::string& tenant, uint64_t used) {
    QuotaStatus status;
    status.cap = user_quota_bytes(tenant);
    status.used = used;
    status.over = status.cap > 0 && status.used > status.cap;
    status.suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
    status.used_h = human(double(status.used));
    if (status.cap) status.cap_h = human(double(status.cap));
    return status;
}

// Whether there is anything to do: a tool for each account would keep the pages waiting, and one
// that was deleted meanwhile must not count as a failure.
bool can_be_locked_as(const std::string& account, bool locked) {
    std::vector<char> buffer(65536);
    spwd entry{}, *found = nullptr;
    getspnam_r(account.c_str(), &entry, buffer.data(), buffer.size(), &found);
    return found && (found->sp_pwdp[0] == '!') != locked;
}

// For pages, which needn't know it to the second.
uint64_t shown_storage_bytes(const std::string& user) {
    const auto sizes = shown_sizes({join_path(STORAGE_ROOT, user), vault_dir_for(user)});
    return sizes[0] + sizes[1];
}

void set_suspended(const std::string& tenant, bool suspended) {
    const auto store = [&](bool flag) {
        accounts::change_user(tenant, [&](json_object& record) { record["ftp_suspended"] = flag; });
    };
    try {
        store(suspended);
    } catch (...) {
        store(!suspended);  // so that the next evaluation does it all again, with the mail
        throw;
    }
}

std::string quoted_names(const std::vector<std::string>& names) {
    return names.empty() ? "[]" : "['" + join(names, "', '") + "']";
}

// The three moves of the enforcement. All of them run under the quota lock, and so does their look
// at the accounts: none that was made during the measurement is forgotten.

void suspend(const std::string& tenant, const QuotaStatus& status) {
    const auto accounts = Owners().tenant_ftp_accounts(tenant);
    const bool newly_over = !truthy(accounts::user_value(tenant, "ftp_suspended"));
    // The flag first: if locking stops half-way, the next evaluation goes on.
    if (newly_over) set_suspended(tenant, true);
    set_ftp_locked(accounts, true);
    if (!newly_over) return;
    log_warning("quota: SUSPENDED FTP tenant=%s used=%d cap=%d accts=%s", tenant, status.used,
                status.cap, quoted_names(accounts));
    notify_quota(tenant, true);
}

void restore(const std::string& tenant, const QuotaStatus& status) {
    const auto accounts = Owners().tenant_ftp_accounts(tenant);
    if (!set_ftp_locked(accounts, false)) {
        log_warning(
            "quota: could not restore every FTP account for %s — leaving it suspended so the next "
            "sweep retries",
            tenant);
        return;
    }
    set_suspended(tenant, false);
    log_warning("quota: RESTORED FTP tenant=%s used=%d cap=%d accts=%s", tenant, status.used,
                status.cap, quoted_names(accounts));
    notify_quota(tenant, false);
}

void restore_within_grace(const std::string& tenant) {
    if (!set_ftp_locked(Owners().tenant_ftp_accounts(tenant), false)) return;
    set_suspended(tenant, false);
    notify_quota(tenant, false);
    log_warning(
        "quota: restored FTP for %s — over cap only due to the Vault migration, within grace",
        tenant);
}

void run_sweeper() {
    constexpr int MAINTENANCE_EVERY = 30, COMPACTION_EVERY = 720;
    for (int pass = 1;; pass++) {
        std::this_thread::sleep_for(std::chrono::seconds(QUOTA_SWEEP_SECS));
        try {
            sweep_quotas();
            if (pass % MAINTENANCE_EVERY == 0) db_maintenance(pass % COMPACTION_EVERY == 0);
        } catch (...) {
            log_exception("quota sweeper loop error");
        }
    }
}

}  // namespace

uint64_t user_quota_bytes(const std::string& user) {
    if (!accounts::is_tenant(user)) return 0;
    const double gigabytes = number_in(accounts::user_value(user, "quota_gb"));
    constexpr double MOST = 1e9;  // far above any disk, and the product still fits
    return gigabytes > 0 ? uint64_t(std::min(gigabytes, MOST) * double(GB)) : 0;
}

uint64_t user_storage_bytes(const std::string& user) {
    if (user.empty()) throw ValueError("no user, no storage");
    UsageTable& table = usage_table();
    const double started = steady_now();
    const uint64_t stored_before = [&] {
        std::lock_guard lock(table.lock);
        return table.users[user].stored;
    }();
    const uint64_t bytes = home_and_vault_size(user);
    std::lock_guard lock(table.lock);
    Usage& usage = table.users[user];
    usage.measured = bytes;
    usage.started = started;
    usage.took = steady_now() - started;
    usage.stored_before = stored_before;
    return bytes;
}

std::optional<int64_t> quota_remaining(const std::string& user) {
    const uint64_t quota = user_quota_bytes(user);
    if (quota == 0) return {};
    return int64_t(quota) - int64_t(user_storage_bytes(user));
}

bool quota_would_exceed(const std::string& user, uint64_t bytes) {
    const uint64_t quota = user_quota_bytes(user);
    if (quota == 0) return false;
    {
        UsageTable& table = usage_table();
        std::lock_guard lock(table.lock);
        const Usage& known = table.users[user];
        if (known.is_young() && bytes <= quota && known.bytes() <= quota - bytes) return false;
    }
    const uint64_t used = user_storage_bytes(user);
    return used > quota || bytes > quota - used;
}

bool quota_would_exceed(uint64_t bytes) {
    return quota_would_exceed(session().text("user"), bytes);
}

void quota_stored(const std::string& user, uint64_t bytes) {
    std::lock_guard lock(usage_table().lock);
    usage_table().users[user].stored += bytes;
}

json_object QuotaStatus::as_json() const {
    return {{"used", used},           {"cap", cap},       {"over", over},
            {"suspended", suspended}, {"used_h", used_h}, {"cap_h", cap_h}};
}

QuotaStatus tenant_quota_status(const std::string& tenant) {
    return status_at(tenant, user_storage_bytes(tenant));
}

int quota_grace_days() {
    const json days = CONFIG.get("quota_grace_days");
    const auto text = days.if_string();
    const double number = text ? double(parse_int(*text).value_or(0)) : real_of(days);
    return int(std::clamp(number, 0.0, 90.0));
}

json_object storage_usage(const std::string& wanted_root, const std::string& user) {
    const std::string root = wanted_root.empty() ? jail_root() : wanted_root;
    uint64_t total = 0, used = 0, free = 0;
    const uint64_t quota = user.empty() ? 0 : user_quota_bytes(user);
    if (quota) {
        total = quota;
        used = shown_storage_bytes(user);
        free = used < quota ? quota - used : 0;
    } else {
        struct statvfs disk {};
        if (statvfs(c_path(STORAGE_ROOT), &disk) != 0) throw_errno(STORAGE_ROOT);
        total = disk.f_blocks * disk.f_frsize;
        free = disk.f_bavail * disk.f_frsize;
        used = root == STORAGE_ROOT ? storage_used_bytes() : shown_sizes({root})[0];
        if (root == STORAGE_ROOT)
            for (const Datastore& store : configured_datastores())
                if (store.online && store.total) {
                    total += store.total;
                    used += store.used;
                    free += store.used < store.total ? store.total - store.used : 0;
                }
    }
    return {{"total", human(double(total))},
            {"used", human(double(used))},
            {"capped", quota != 0},
            {"free", human(double(free))},
            {"pct", share(used, total)}};
}

bool set_ftp_locked(const std::vector<std::string>& accounts, bool locked) {
    const std::string option = locked ? "-L" : "-U";
    bool all = true;
    for (const std::string& account : accounts) {
        if (!can_be_locked_as(account, locked)) continue;
        const RunResult result = run({"usermod", option, account});
        if (result.ok()) continue;
        all = false;
        log_warning("quota: usermod %s %s failed: %s", option, account, trim(result.err));
    }
    return all;
}

std::optional<QuotaStatus> apply_quota_enforcement(const std::string& tenant) {
    if (!accounts::is_tenant(tenant)) return {};
    QuotaStatus status = tenant_quota_status(tenant);
    const bool in_grace = now() < number_in(accounts::user_value(tenant, "quota_grace_until"));
    const auto enforce = [&] {
        if (!accounts::is_tenant(tenant)) return;  // deleted during the measurement
        const bool suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
        if (status.over && in_grace) {
            if (suspended) restore_within_grace(tenant);
            log_info("quota: tenant %s is over cap but within the migration grace period", tenant);
        } else if (status.over) {
            suspend(tenant, status);
        } else if (suspended && is_folder(join_path(STORAGE_ROOT, tenant))) {
            // Without the home its disk is away, and nobody knows what is on it.
            restore(tenant, status);
        }
    };
    try {
        if (status.over || status.suspended) with_quota_lock(enforce);
    } catch (...) {
        // With a full disk people must still get to their pages, to make room.
        log_exception("quota enforcement failed for tenant=%s", tenant);
    }
    status.suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
    return status;
}

std::optional<QuotaStatus> quota_on_view(const std::string& tenant) {
    constexpr double NOTICED = 1;  // seconds
    const Usage known = [&] {
        std::lock_guard lock(usage_table().lock);
        return usage_table().users[tenant];
    }();
    if (accounts::is_tenant(tenant) && known.took > NOTICED && known.is_young())
        if (const QuotaStatus status = status_at(tenant, known.bytes());
            !status.over && !status.suspended)
            return status;
    return apply_quota_enforcement(tenant);
}

Reenabled reenable_ftp(const std::string& tenant) {
    if (tenant_quota_status(tenant).over) return Reenabled::still_over;
    Reenabled result = Reenabled::partly;
    with_quota_lock([&] {
        if (!set_ftp_locked(Owners().tenant_ftp_accounts(tenant), false)) return;
        set_suspended(tenant, false);
        result = Reenabled::done;
    });
    return result;
}

void with_quota_lock(const std::function<void()>& work) {
    std::lock_guard lock(quota_lock());
    work();
}

void sweep_quotas() {
    for (const std::string& tenant : accounts::tenant_names()) {
        try {
            apply_quota_enforcement(tenant);
        } catch (...) {
            log_exception("quota sweep failed for tenant=%s", tenant);
        }
    }
}

void start_quota_sweeper() {
    try {
        db_maintenance();
    } catch (...) {
        log_exception("startup db maintenance failed");
    }
    start_thread("quota-sweeper", run_sweeper);
}

std::vector<std::string> quota_vault_alert() {
    const json listed = CONFIG.get("quota_vault_notice");
    if (!listed.is_array()) return {};
    std::vector<std::string> kept;
    std::set<std::string> settled;
    for (const json& name : listed.get_array()) {
        const std::string tenant = text_of(name);
        const uint64_t quota = user_quota_bytes(tenant);
        if (quota && shown_storage_bytes(tenant) > quota)
            kept.push_back(tenant);
        else
            settled.insert(tenant);
    }
    if (settled.empty()) return kept;
    CONFIG.update([&](json_object& all) {  // others may have joined the list meanwhile
        json_array rest;
        if (const auto list = member(all, "quota_vault_notice").if_array())
            for (const json& name : *list)
                if (!settled.contains(text_of(name))) rest.push_back(name);
        all["quota_vault_notice"] = rest;
    });
    save_config();
    return kept;
}

}  // namespace zarn::storage
