#include "update/checker.h"

#include <cmath>
#include <mutex>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::update {
namespace {

constexpr int UPDATE_CHECK_EVERY = 86400;

constexpr unsigned LOOK_EVERY = 21600;
constexpr size_t NOTES_KEPT = 2000;

void record_failure(double time) {
    save_config([&](json_object& all) {
        // Where none has ever gone well, the first one tells for how long they fail.
        if (truthy(member(all, "update_ok_at")) || !truthy(member(all, "update_checked_at")))
            all["update_checked_at"] = time;
        all["update_fail_count"] = int_of(member(all, "update_fail_count")) + 1;
    });
}

void record(const Manifest& found, double time) {
    const Package package = found.package.value_or(Package{});
    save_config([&](json_object& all) {
        all["update_checked_at"] = time;
        all["update_latest"] = json(found.version);
        all["update_notes"] = json(cut(found.notes, NOTES_KEPT));
        all["update_url"] = json(package.url);
        all["update_sha256"] = json(package.sha256);
        all["update_mandatory"] = found.mandatory;
        all["update_fail_count"] = 0;
        all["update_ok_at"] = time;
    });
}

bool is_recent(double time) {
    // A clock that was years ahead once must not keep the host from asking until then.
    const double since = std::abs(time - CONFIG.number("update_checked_at"));
    return since < UPDATE_CHECK_EVERY && CONFIG.on("update_latest");
}

}  // namespace

Manifest newest_release() {
    static std::mutex looking;
    const std::lock_guard lock(looking);
    const double time = now();
    Manifest found;
    try {
        found = fetch_manifest();
    } catch (const std::exception& error) {
        const std::string reason = error.what();
        if (reason.find("replay refused") != reason.npos) log_error("update: %s", error);
        record_failure(time);
        throw ValueError(reason);
    }
    record(found, time);
    return found;
}

bool update_check(bool force) {
    if (UPDATE_DISABLED) return false;
    if (!force && is_recent(now())) return true;
    try {
        newest_release();
        return true;
    } catch (const ValueError&) {
        return false;
    }
}

std::optional<int> update_check_stale_days() {
    if (UPDATE_DISABLED || CONFIG.number("update_fail_count") == 0) return {};
    double since = CONFIG.number("update_ok_at");
    if (since == 0) since = CONFIG.number("update_checked_at");
    if (since == 0) return {};
    return int(std::max(0.0, now() - since) / 86400);
}

void start_update_checker() {
    if (!UPDATE_DISABLED)
        start_watch("update-checker", std::chrono::seconds(LOOK_EVERY), [] { update_check(); });
}

}  // namespace zarn::update
