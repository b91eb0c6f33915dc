// The panel: read the state, put the host in order, serve.
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "accounts/ftp_guesses.h"
#include "accounts/ftp_service.h"
#include "admin/rescue.h"
#include "admin/tenant_marks.h"
#include "core/app_log.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/settings.h"
#include "files/move_notes.h"
#include "host/certificates.h"
#include "host/clock.h"
#include "host/disks.h"
#include "host/firewall.h"
#include "host/ipv6.h"
#include "host/network.h"
#include "host/public_dl.h"
#include "media/cast.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/publish.h"
#include "platform/server.h"
#include "platform/throw_sites.h"
#include "reports/help.h"
#include "routes.h"
#include "scheduler/loop.h"
#include "scheduler/sandbox.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/kept_accounts.h"
#include "storage/quota.h"
#include "update/checker.h"
#include "update/repairs.h"
#include "update/rollback_point.h"
#include "vault/keys.h"
#include "web/globals.h"

namespace zarn {
namespace {

struct BootStep {
    const char* name;
    void (*run)();
    // A failure is logged and the next step runs: what follows protects the host.
    bool may_fail = false;
    // Where the storage's own disk is missing, it comes with that.
    bool in_storage = false;
};

// The order is binding: firewall, network and datastores are put right before the port opens.
const std::vector<BootStep>& boot_steps() {
    static const std::vector<BootStep> steps = {
        {"way in for root", admin::take_rescue_calls, true},  // also when a later step hangs
        {"update", update::update_finalize_boot},
        {"FTP accounts of another host", storage::bring_accounts_along, true},
        {"FTP homes", storage::open_homes_to_ftp, true},
        {"FTP sign-ins", accounts::ensure_ftp_pam_service, true},
        {"boot repairs", update::start_boot_repairs},
        {"help book", reports::start_help_prewarm},
        {"IPv6 switch", host::apply_ipv6_state_at_boot, true},
        {"firewall", host::fw_restore_on_boot, true},
        {"public download host", host::ensure_public_dl_boot, true},
        {"certificate's renewal", host::ensure_le_renewal, true},
        {"system message bus", scheduler::ensure_system_bus, true},
        {"network hardening", host::apply_net_hardening, true},
        {"unconfirmed network change", host::net_restore_on_boot, true},
        {"time zone", host::apply_time_zone_at_boot, true},
        {"time servers", host::apply_ntp_servers_at_boot, true},
        {"datastores", host::reconcile_datastores_boot, true, true},
        {"storage guard", host::start_storage_guard},
        {"tenants older settings don't know", admin::bring_back_tenants, true, true},
        {"unfinished FTP homes", storage::finish_homes, true},
        {"FTP encryption", accounts::apply_ftp_tls_at_boot, true},
        {"unfinished moves", files::finish_moves, true},
        {"left-over copies",
         [] { storage::do_with_disks("left-over copies", cut_copies(storage::comes_soon)); }, true},
        {"database maintenance", start_db_maintenance},
        {"quota sweeper", storage::start_quota_sweeper},
        {"wrong FTP passwords", accounts::start_guess_watch, true},
        {"vault key sweeper", vault::start_key_sweeper},
        {"scheduler", scheduler::start_scheduler},
        {"update checker", update::start_update_checker},
    };
    return steps;
}

void initialise() {
    read_environment();
    storage::start_disk_watch();
    make_upload_folder();
    if (!hold_settings()) throw ValueError("another panel uses " + DATA_DIR);
    init_db();
    migrate_json_to_db();
    load_settings();
    set_up_log();
    media::load_casts();
    install(panel(CONFIG.text("secret_key")));
    web::load_templates(page_functions());
}

void boot() {
    for (const BootStep& step : boot_steps()) {
        try {
            if (step.in_storage && storage::is_away(STORAGE_ROOT))
                storage::do_with_disks(step.name, {[run = step.run] {
                                           storage::require_disk(STORAGE_ROOT);
                                           run();
                                       }});
            else
                step.run();
        } catch (...) {
            if (!step.may_fail) throw;
            log_exception("boot step %s failed", step.name);
        }
    }
}

// To standard error alone: the panel's own log stays readable. Paths and queries hold secrets.
void log_request(const Request& request, int status) {
    if (!logging_on()) return;
    const std::string rule = rule_of(request);
    const std::string line =
        format("%s %s %d\n", request.method, rule.empty() ? "-" : rule, status);
    // Past the C library: under its lock the answers of all threads would wait for each other.
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace
}  // namespace zarn

int main(int count, char** words) {
    using namespace zarn;
    umask(022);
    std::signal(SIGPIPE, SIG_IGN);
    use_host_time_zone();
    if (count > 1 && words[1] == std::string_view("--rescue"))
        return admin::rescue({words + 2, words + count});
    trace_exceptions();
    try {
        initialise();
        boot();
        serve({.host = BIND_HOST,
               .port = BIND_PORT,
               .socket = BIND_SOCKET,
               .name = "ZarnStorage ",
               .handle = answer,
               .log = log_request});
    } catch (const std::exception& error) {
        std::fprintf(stderr, "zarnstorage: %s\n", error.what());
        _exit(1);  // background threads may be running: nothing is torn down under them
    }
}
