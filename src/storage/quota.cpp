#include "storage/quota.h"

#include <shadow.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/http.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "storage/datastores.h"
#include "storage/ftp_sessions.h"
#include "storage/host_users.h"
#include "storage/kept_accounts.h"
#include "storage/paths.h"
#include "storage/quota_mail.h"
#include "storage/sizes.h"

namespace zarn::storage {
namespace {

std::timed_mutex& quota_lock() {
    static auto& lock = *new std::timed_mutex;
    return lock;
}

double number_in(const json& value) {
    if (const auto text = value.if_string()) return parse_real(*text).value_or(0);
    return real_of(value);
}

double share(double used, double total) {
    const double percent = total > 0 ? used / total * 100 : 0;
    return parse_real(format("%.1f", std::min(100.0, percent))).value_or(0);
}

// Whether there is anything to do: a tool for each account would keep the pages waiting, and one
// that was deleted meanwhile must not count as a failure.
bool can_be_locked_as(const std::string& account, bool locked) {
    std::vector<char> buffer(65536);
    spwd entry{}, *found = nullptr;
    getspnam_r(account.c_str(), &entry, buffer.data(), buffer.size(), &found);
    return found && (found->sp_pwdp[0] == '!') != locked;
}

// Where that can't be saved, the next evaluation does it all again, with the mail.
void set_suspended(const std::string& tenant, bool suspended) {
    accounts::change_user(tenant,
                          [&](json_object& record) { record["ftp_suspended"] = suspended; });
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
    log_warning("quota: SUSPENDED FTP tenant=%s used=%d cap=%d accts=%s", tenant,
                status.used.bytes(), status.cap.bytes(), quoted_names(accounts));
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
    log_warning("quota: RESTORED FTP tenant=%s used=%d cap=%d accts=%s", tenant,
                status.used.bytes(), status.cap.bytes(), quoted_names(accounts));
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

void enforce(const std::string& tenant, const QuotaStatus& status) {
    if (!accounts::is_tenant(tenant)) return;  // deleted during the measurement
    // What lies there while his disk is missing isn't what he has.
    if (is_away(join_path(STORAGE_ROOT, tenant))) return;
    const bool in_grace = now() < number_in(accounts::user_value(tenant, "quota_grace_until"));
    const bool suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
    if (status.over && in_grace) {
        if (suspended) restore_within_grace(tenant);
        log_info("quota: tenant %s is over cap but within the migration grace period", tenant);
    } else if (status.over) {
        suspend(tenant, status);
    } else if (suspended) {
        restore(tenant, status);
    }
}

// Neither a tool that hangs nor a million files keep anybody from his pages. The next sweep does what
// isn't done here.
void enforce_for_a_page(const std::string& tenant) {
    const auto work = [=] {
        const QuotaStatus status = tenant_quota_status(tenant);
        const std::unique_lock lock(quota_lock(), std::chrono::seconds(1));
        if (lock) enforce(tenant, status);
    };
    start_and_wait("quota-enforce", work, std::chrono::seconds(3));
}

bool is_still_over(const std::string& tenant) {
    const Room quota = user_quota_bytes(tenant);
    if (!quota) return false;
    const Usage stored = usage_of_user(tenant, A_MOMENT);
    const auto nobody_knows = [&] {
        return !stored.known || is_away(join_path(STORAGE_ROOT, tenant));
    };
    return stored.room > quota || nobody_knows();
}

// Who is signed in needs no password. Once a backup that was running has had its time, his sessions end
// when they store. One that restores what he has to delete comes to its end.
void stop_storing(const std::string& tenant, Room used, std::map<std::string, Room>& before) {
    constexpr Room NOT_YET = Room::exactly(UINT64_MAX);
    const auto accounts = Owners().tenant_ftp_accounts(tenant);
    let_sessions_store(accounts, false);
    const auto [known, is_first] = before.emplace(tenant, NOT_YET);
    // Empty files and folders have no byte that would end a session.
    if (used > known->second) end_sessions_of(accounts);
    known->second = is_first ? NOT_YET : used;
}

// Takes those off the list of the notice who are under their quota by now.
void shorten_vault_notice() {
    std::set<std::string> settled;
    for (const std::string& name : texts_in(CONFIG.get("quota_vault_notice")))
        if (!is_still_over(name)) settled.insert(name);
    if (settled.empty()) return;
    save_config([&](json_object& all) {  // others may have joined the list meanwhile
        auto rest = texts_in(member(all, "quota_vault_notice"));
        std::erase_if(rest, [&](auto& name) { return settled.contains(name); });
        all["quota_vault_notice"] = json_array(rest.begin(), rest.end());
    });
}

// Empty files and folders can take all places on a disk within a minute, and then nobody's backups arrive:
// the next sweep doesn't wait when they vanish so fast.
std::atomic<bool> sweep_at_once = false;

// Beside the sweeper, which a disk that stops answering must not hold up.
void look_at_places() {
    constexpr double MANY = 0.05;  // of all places on a disk
    static double before = 0, looked = -QUOTA_SWEEP_SECS;
    double free = 0;
    for (const auto& [disk, share] : places_for_files()) free += share;
    const bool vanish = free < before - MANY;
    if (vanish) sweep_at_once = true;
    if (!vanish && steady_now() < looked + QUOTA_SWEEP_SECS) return;
    before = free;
    looked = steady_now();
}

void run_sweeper() {
    constexpr int REST = 10;  // times as long as it worked: the disks are there for the backups
    double worked = 0;
    for (;;) {
        const double next = steady_now() + std::max<double>(QUOTA_SWEEP_SECS, REST * worked);
        while (steady_now() < next && !sweep_at_once)
            std::this_thread::sleep_for(std::chrono::seconds(1));
        sweep_at_once = false;
        const double started = steady_now();
        try {
            sweep_quotas();
            worked = steady_now() - started;
        } catch (...) {
            log_exception("quota sweeper loop error");
        }
    }
}

}  // namespace

Room user_quota_bytes(const std::string& user) {
    if (!accounts::is_tenant(user)) return {};
    const double gigabytes = number_in(accounts::user_value(user, "quota_gb"));
    constexpr double MOST = 1e9;  // far above any disk, and the product still fits
    return Room::exactly(uint64_t(std::clamp(gigabytes, 0.0, MOST) * double(GB)));
}

std::optional<Room> quota_remaining(const std::string& user) {
    const Room quota = user_quota_bytes(user);
    if (!quota) return {};
    return quota - usage_of_user(user).room;
}

Reservation room_for(const std::string& user) {
    return Reservation("user " + user, [user](Patience patience) -> std::optional<Room> {
        const Room quota = user_quota_bytes(user);
        if (!quota) return {};
        Usage used = usage_of_user(user, patience);
        if (patience == A_MOMENT && !used.known) return Room() - quota;  // nobody knows: ask again
        // Nobody is refused for a file that was counted twice.
        if (used.unsure && !patience) used = usage_of_user(user);
        return quota - used.room - used.unsure;
    });
}

Reservation room_in(const std::string& folder) {
    return room_for(Owners().owning_tenant_of(folder));
}

std::string quota_refusal() {
    return t(accounts::is_admin() ? "quota_exceeded_there" : "quota_exceeded");
}

bool quota_would_exceed(const std::string& user, Room more) {
    return !room_for(user).reserve(more);
}

QuotaStatus tenant_quota_status(const std::string& tenant, Patience patience) {
    return status_of(tenant, usage_of_user(tenant, patience));
}

QuotaStatus status_of(const std::string& tenant, const Usage& stored) {
    QuotaStatus status;
    status.cap = user_quota_bytes(tenant);
    status.used = stored.room;
    status.over = status.cap && status.used > status.cap;
    status.many = status.over && Room::exactly(stored.bytes) <= status.cap;
    status.suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
    status.used_h = stored.known ? human(status.used) : "—";
    if (status.cap) status.cap_h = human(status.cap);
    return status;
}

int quota_grace_days() {
    return int(CONFIG.bounded("quota_grace_days"));
}

json_object storage_usage(const std::string& root, const std::string& user) {
    const Room quota = user_quota_bytes(user);
    const bool capped(quota);
    std::optional<Room> stored;
    if (capped || root != STORAGE_ROOT) {
        const Usage usage = capped ? usage_of_user(user, A_MOMENT) : usage_of(root, A_MOMENT);
        if (usage.known) stored = usage.room;
    } else {
        stored = storage_used_bytes();
    }
    if (is_away(root) || (capped && !stored))  // it isn't empty: nobody knows what is on it
        return {{"total", "—"}, {"used", "—"}, {"capped", capped}, {"free", "—"}, {"pct", 0.0}};
    double used = double(stored.value_or(Room()).bytes()), total = 0, free = 0;
    if (capped) {
        total = double(quota.bytes());
        free = std::max(0.0, total - used);
    } else {
        struct statvfs disk {};
        if (statvfs(c_path(STORAGE_ROOT), &disk) != 0) throw_errno(STORAGE_ROOT);
        total = double(disk.f_blocks * disk.f_frsize);
        free = double(disk.f_bavail * disk.f_frsize);
        if (root == STORAGE_ROOT)
            for (const Datastore& store : configured_datastores())
                if (store.online && store.total) {
                    total += double(store.total);
                    used += double(store.used);
                    free += double(store.total - std::min(store.used, store.total));
                }
    }
    return {{"total", human(total)},
            {"used", stored ? human(used) : "—"},
            {"capped", capped},
            {"free", human(free)},
            {"pct", stored ? share(used, total) : 0.0}};
}

bool any_ftp_locked(const std::vector<std::string>& accounts) {
    return std::ranges::any_of(accounts, [](auto& name) { return can_be_locked_as(name, false); });
}

bool set_ftp_locked(const std::vector<std::string>& accounts, bool locked) {
    if (!locked) let_sessions_store(accounts, true);
    const std::string option = locked ? "-L" : "-U";
    bool all = true;
    for (const std::string& account : accounts) {
        if (!can_be_locked_as(account, locked)) continue;
        const RunResult result = account_tool({"usermod", option, account});
        if (result.ok()) continue;
        all = false;
        log_warning("quota: usermod %s %s failed: %s", option, account, trim(result.err));
        if (result.status < 0) break;  // it hangs, and would for each
    }
    keep_accounts();
    return all;
}

std::optional<QuotaStatus> apply_quota_enforcement(const std::string& tenant, Patience patience) {
    if (!accounts::is_tenant(tenant)) return {};
    QuotaStatus status;
    try {
        status = tenant_quota_status(tenant, patience);
        if ((status.over || status.suspended) && !patience) {
            with_quota_lock([&] { enforce(tenant, status); });
        } else if (status.over || status.suspended) {
            enforce_for_a_page(tenant);
            status = tenant_quota_status(tenant, patience);
        }
    } catch (...) {
        // With a full or failing disk people must still get to their pages.
        log_exception("quota enforcement failed for tenant=%s", tenant);
    }
    status.suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
    return status;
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
    static auto& rooms = *new std::map<std::string, Room>;  // of those who must not store
    keep_accounts();  // administrators change them by hand, too
    // So that the administrator's home page finds its figures ready.
    expect_questions(folders_on_pages(Owners(), STORAGE_ROOT));
    for (const std::string& tenant : accounts::tenant_names()) {
        const bool suspended = truthy(accounts::user_value(tenant, "ftp_suspended"));
        if (!user_quota_bytes(tenant) && !suspended) continue;
        try {
            const auto status = apply_quota_enforcement(tenant);
            if (suspended && status && status->over && status->suspended)
                stop_storing(tenant, status->used, rooms);
            else
                rooms.erase(tenant);
        } catch (...) {
            log_exception("quota sweep failed for tenant=%s", tenant);
        }
    }
    shorten_vault_notice();
}

void start_quota_sweeper() {
    start_thread("quota-sweeper", run_sweeper);
    start_watch("places-for-files", std::chrono::seconds(2), look_at_places);
}

std::vector<std::string> quota_vault_alert() {
    auto over = texts_in(CONFIG.get("quota_vault_notice"));
    std::erase_if(over, [](auto& name) { return !is_still_over(name); });
    return over;
}

}  // namespace zarn::storage
