#include "update/rollback_point.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>

#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/fetch.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "update/host_setup.h"

namespace zarn::update {
namespace {

constexpr int UPDATE_FINALIZE_MAX = 1800;

// The next update may begin while the last one is still being finished: only one of them at a time
// moves program folders.
std::mutex folders_lock;

std::string rollback_point() {
    return INSTALL_DIR + ".bak";
}

// Under another name first: the watchdog may be about to put this one back, and has to find a whole
// program or none.
void remove_release(const std::string& folder) {
    const std::string aside = INSTALL_DIR + ".old";
    remove_tree(aside);  // left by a power cut
    if (std::rename(folder.c_str(), aside.c_str()) == 0)
        remove_tree(aside);
    else if (errno != ENOENT)
        throw_errno(folder);
}

// The version that the marker names; nothing without a readable marker.
std::optional<std::string> pending_version() {
    const json marker = read_json(UPDATE_MARKER);
    return marker.is_object() ? std::optional(text_of(member(marker, "version"))) : std::nullopt;
}

void write_update_marker(const std::string& version) {
    replace_file(
        UPDATE_MARKER,
        dump_json(json_object{
            {"old", rollback_point()}, {"new", INSTALL_DIR}, {"version", version}, {"ts", now()}}));
}

// As the watchdog asks.
bool panel_answers() {
    const std::string url = format("http://127.0.0.1:%d/healthz", BIND_PORT);
    try {
        return fetch(url, {.timeout = 5, .redirects = 0}).status == 200;
    } catch (const std::exception&) {
        return false;
    }
}

// No older release is installed from now on, even if somebody sends us its signed manifest again.
void raise_replay_floor() {
    if (!ver_newer(APP_VERSION, CONFIG.text("update_applied_max"))) return;
    save_config({{"update_applied_max", json(APP_VERSION)}}, Unsaved::counts);
}

}  // namespace

void install_release(const std::string& folder, const std::string& version) {
    flush_disk(folder);
    const std::lock_guard lock(folders_lock);
    remove_release(rollback_point());
    if (std::rename(folder.c_str(), rollback_point().c_str()) != 0) throw_errno(folder);
    try {
        write_update_marker(version);
        if (::renameat2(AT_FDCWD, rollback_point().c_str(), AT_FDCWD, INSTALL_DIR.c_str(),
                        RENAME_EXCHANGE) != 0)
            throw_errno(INSTALL_DIR);
    } catch (...) {
        ::unlink(UPDATE_MARKER.c_str());
        remove_release(rollback_point());
        throw;
    }
}

void update_finalize_boot() {
    const auto version = pending_version();
    if (!version) return start_thread("host", set_up_host);
    if (*version == APP_VERSION) {
        log_warning(
            "self-update to v%s booted; holding the rollback point until the boot repairs finish",
            APP_VERSION);
        start_thread("update-finalize", [] {
            ::sleep(UPDATE_FINALIZE_MAX);
            finalize_update();
        });
        return;
    }
    log_warning("self-update to v%s did not boot; running v%s (rolled back)", *version,
                APP_VERSION);
    try {
        remove_file(UPDATE_MARKER);
    } catch (const OsError& error) {
        log_warning("update finalize: %s", error);
    }
}

void finalize_update() {
    if (pending_version() != APP_VERSION) return;
    while (!panel_answers()) ::sleep(1);
    {
        const std::lock_guard lock(folders_lock);
        if (pending_version() != APP_VERSION) return;  // somebody else was quicker
        raise_replay_floor();
        try {
            remove_release(rollback_point());
        } catch (const OsError& error) {
            log_warning("update finalize: %s", error);
        }
        ::unlink(UPDATE_MARKER.c_str());
    }
    log_warning("self-update to v%s finalized (rollback point released)", APP_VERSION);
    // Not before: a former release that comes back must find its own site and companions.
    start_thread("host", set_up_host);
}

}  // namespace zarn::update
