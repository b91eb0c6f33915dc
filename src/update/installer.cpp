/*
 * Takes a release from the update server to a restarted service: download, digest, unpacking into
 * a staging folder, swap, restart. Both entry points pass through claim(), which keeps a second
 * run out while the shared progress record shows one at work. Every step reports through
 * set_update() under progress_lock. A std::exception from any step ends in install_or_tell(),
 * which leaves the state "error", and from there a new run may be claimed.
 */
#include "update/installer.h"

#include <unistd.h>

#include <algorithm>
#include <mutex>

#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "host/privileged.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "update/checker.h"
#include "update/host_setup.h"
#include "update/package.h"
#include "update/rollback_point.h"

namespace zarn::update {
namespace {

using namespace std::chrono_literals;

constexpr size_t ERROR_SHOWN = 300;

std::mutex progress_lock;
Progress progress;

// Replaces the whole record but for the target, so an error from before disappears unless it is
// handed in again.
void set_update(const char* state, const std::string& step, int pct,
                const std::string& error = "") {
    const std::lock_guard lock(progress_lock);
    progress = {state, step, error, pct, progress.target};
}

void tell_failure(const std::string& reason) {
    // The percentage stays where the run stopped: a wrong digest leaves it at 75.
    // update_progress() has released the lock again before set_update() takes it, which matters as
    // the mutex isn't recursive.
    set_update("error", "Update failed", update_progress().pct, cut(reason, ERROR_SHOWN));
}

// Test and change happen under one lock, so of two callers at the same moment only one gets true.
// The state "restarting" can't be claimed; "idle" after a run that found nothing newer can.
bool claim() {
    const std::lock_guard lock(progress_lock);
    if (progress.state != "idle" && progress.state != "error") return false;
    progress = {"downloading", "Contacting update server…", "", 1, progress.target};
    return true;
}

std::string staging_folder() {
    return INSTALL_DIR + ".new";
}

void check_place() {
    if (is_folder(join_path(INSTALL_DIR, ".git")))
        throw ValueError(format("refusing to overwrite a git checkout (%s)", INSTALL_DIR));
    // The staging folder is made beside the program folder and later renamed there, which takes
    // write access to the parent.
    const std::string parent = parent_path(INSTALL_DIR);
    if (::access(parent.c_str(), W_OK) != 0)
        throw ValueError(format("no write access to %s", parent));
}

void remember_try() {
    try {
        save_config({{"update_tried", json(CONFIG.text("update_latest"))}}, Unsaved::counts);
    } catch (const std::exception& error) {  // a full disk, perhaps
        log_warning("update: %s", error);
    }
}

// What is installed and waits for the restart of the service. Until then nothing else is: the
// program that still runs has to stay the one to go back to.
std::string waiting;

void restart_service() {
    ::sleep(1);  // the page learns of it first
    const auto why = host::failure_of({"systemctl", "restart", "quenlo"}, {.timeout = 60s});
    // Past this line the restart has failed and this program still runs. The state "error" lets a
    // person try again, and install_newest() then goes straight to the restart.
    if (!why) return;
    log_warning("self-update: could not restart service: %s", *why);
    tell_failure(format("v%s is installed, but the service doesn't restart: %s", waiting, *why));
}

void begin_restart() {
    set_update("restarting", "Restarting service…", 96);
    start_thread("restart", restart_service);
}

void install_newest() {
    // Downloading again would end in a second swap, and that would make the release that has never
    // started the rollback point.
    if (!waiting.empty()) return begin_restart();
    if (UPDATE_DISABLED) throw ValueError("updates disabled on this box");
    const Manifest newest = newest_release();
    const std::string& version = newest.version;
    if (!ver_newer(version, APP_VERSION)) return set_update("idle", "Already up to date", 100);
    if (!newest.package) throw ValueError("no package for this install type");
    {
        const std::lock_guard lock(progress_lock);
        // set_update() carries the target along from here on.
        progress.target = version;
    }
    check_place();

    const auto tell = [&](uint64_t bytes) {
        // One point for each MiB, from 5 up to 70: 10 MiB give 15, and from 65 MiB on it stands at
        // 70, below the 75 of the next step.
        const int pct = int(std::min<uint64_t>(70, 5 + (bytes >> 20)));
        set_update("downloading", format("Downloading v%s…", version), pct);
    };
    tell(0);
    const Spool package = download_package(newest.package->url, tell);
    set_update("verifying", "Verifying package…", 75);
    // Has to come before safe_extract(), which doesn't look at the digest.
    check_digest(package, newest.package->sha256);
    remove_tree(staging_folder());  // left by a power cut
    make_folders(staging_folder());
    safe_extract(package, staging_folder());
    sanity_new_dir(staging_folder());

    set_update("applying", format("Installing v%s…", version), 88);
    // Without a new library it couldn't even start.
    install_packages(staging_folder());
    remember_try();  // the watchdog may take it back
    install_release(staging_folder(), version);
    waiting = version;
    log_warning("self-update applied v%s -> v%s; restarting", APP_VERSION, version);
    begin_restart();
}

void install_or_tell() {
    try {
        install_newest();
    } catch (const std::exception& error) {
        log_warning("self-update failed: %s", error);
        remember_try();
        remove_tree(staging_folder());
        // Comes last because "error" opens the way for another run, which would use the staging
        // folder that is being removed above.
        tell_failure(error.what());
    }
}

}  // namespace

Progress update_progress() {
    const std::lock_guard lock(progress_lock);
    return progress;
}

void do_self_update() {
    if (claim()) install_or_tell();
}

void start_self_update() {
    // Claimed at once: a page that asks next must not hear how the last one ended.
    if (claim()) start_thread("self-update", install_or_tell);
}

}  // namespace zarn::update
