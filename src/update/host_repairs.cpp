// Brings the host's side of the panel up to date: the companions, and how much memory the panel
// may take.
#include <algorithm>

#include "core/constants.h"
#include "host/privileged.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "update/repairs.h"

namespace zarn::update {
namespace {

struct Companion {
    std::string folder, name, description;
};
const Companion COMPANIONS[] = {
    {"ntp", "zarn-ntp-sync", "the NTP helper with the hardened version"},
    {"watchdog", "zarn-watchdog", "the health watchdog"},
};

// Installs one companion from its payload folder and then starts it once as proof. Each failed
// step throws with the description in the message, and refresh_companions() collects these.
void refresh(const Companion& tool) {
    const std::string base = join_path(INSTALL_DIR, "deploy/" + tool.folder + "/" + tool.name);
    const std::string payload = base + ".dist";
    // The program inside the payload bears the companion's own name. For "ntp" that is
    // deploy/ntp/zarn-ntp-sync.dist/zarn-ntp-sync under INSTALL_DIR.
    if (!is_file(join_path(payload, tool.name)))
        throw std::runtime_error(
            format("%s: no payload found at %s (.dist)", tool.description, base));
    const RunResult installed =
        host::run_priv({join_path(INSTALL_DIR, "deploy/install-companion"), payload});
    if (!installed.ok())
        throw std::runtime_error(
            format("could not install %s: %s", tool.description, trim(installed.err)));
    // The installer's success alone doesn't show that the program can run here. Status 0 to 2
    // passes, so one that starts but turns the option down still counts; a negative status, or 127
    // for instance, does not.
    const int status = host::run_priv({"/usr/local/sbin/" + tool.name, "--version"}).status;
    if (status < 0 || status > 2)
        throw std::runtime_error(
            format("%s installed but will not execute (rc=%d)", tool.description, status));
    log_warning("repair: refreshed %s", tool.description);
}

// A companion that fails doesn't keep the next from its turn. The messages are gathered and thrown
// as one, so the caller still sees a failure.
void refresh_companions() {
    std::vector<std::string> failures;
    for (const Companion& tool : COMPANIONS) {
        try {
            refresh(tool);
        } catch (const std::exception& error) {
            failures.push_back(error.what());
        }
    }
    if (!failures.empty()) throw std::runtime_error(join(failures, "; "));
}

// For hosts whose unit came before its own limits.
void limit_memory() {
    const RunResult limit = run({"systemctl", "show", "--value", "--property=MemoryMax", "quenlo"});
    // A unit without a limit shows "infinity", which is no number, so the work goes on; a limit in
    // bytes ends it here and stays as it is.
    if (parse_int(trim(limit.out))) return;
    const std::string folder = "/etc/systemd/system/quenlo.service.d";
    make_folders(folder);
    replace_file(join_path(folder, "10-memory.conf"),
                 "# Managed by ZarnStorage. Blast radius: one service, not the box.\n"
                 "[Service]\n"
                 "MemoryAccounting=yes\n"
                 "MemoryHigh=1G\n"
                 "MemoryMax=2G\n"
                 "MemorySwapMax=0\n");
    // systemd doesn't look at a new drop-in until it reloads its unit files.
    run({"systemctl", "daemon-reload"});
    log_warning("repair: applied MemoryMax to quenlo.service");
}

}  // namespace

std::string repair_infra_refresh() {
    try {
        // A limit that can't be written is only logged, so the companions get refreshed all the
        // same. Their failures do reach the caller.
        limit_memory();
    } catch (const OsError& error) {
        log_warning("repair: could not apply MemoryMax: %s", error);
    }
    refresh_companions();
    return "";
}

}  // namespace zarn::update
