/*
 * Runs the setup scripts that a release brings, with privileges, and turns each outcome into true
 * or false while the reason goes to the log. The file deploy/to-do drives set_up_host(): it is
 * removed only when both scripts have succeeded.
 */
#include "update/host_setup.h"

#include "core/constants.h"
#include "host/privileged.h"
#include "platform/files.h"
#include "platform/log.h"

namespace zarn::update {
namespace {

bool succeeds(const std::string& script) {
    try {
        if (host::run_priv({script}, std::chrono::hours(1)).ok()) return true;
        log_warning("update: %s failed; the host's journal says why", script);
    } catch (const std::exception& error) {
        log_warning("update: %s: %s", script, error);
    }
    return false;
}

}  // namespace

bool install_packages(const std::string& release) {
    const std::string script = join_path(release, "deploy/install-packages");
    return !exists(script) || succeeds(script);
}

void set_up_host() {
    const std::string to_do = join_path(INSTALL_DIR, "deploy/to-do");  // comes with an update
    if (!exists(to_do)) return;
    // The result is kept rather than acted on at once: the second script runs even when packages
    // are lacking, and the file then stays for another try.
    const bool has_packages = install_packages(INSTALL_DIR);
    if (succeeds(join_path(INSTALL_DIR, "deploy/set-up-host")) && has_packages) remove_file(to_do);
}

}  // namespace zarn::update
