// The service manager takes orders over the system message bus: without it no job can start.
#include <exception>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "scheduler/sandbox.h"

namespace zarn::scheduler {
namespace {

using std::chrono::seconds;

// A unit of its own: the panel's can't change the host's programs.
constexpr const char* INSTALL_UNIT = "/etc/systemd/system/zarn-dbus-ensure.service";
constexpr const char* INSTALL_TEXT = R"([Unit]
Description=ZarnStorage: install and start the system D-Bus
[Service]
Type=oneshot
User=root
TimeoutStartSec=600
ExecStart=/bin/sh -c 'export DEBIAN_FRONTEND=noninteractive; apt-get update; apt-get install -y --no-install-recommends dbus; systemctl enable --now dbus.socket dbus.service'
)";

void dbus_apt_install() {
    log_warning("dbus: the `dbus` package is missing — installing it so the job sandbox can run");
    try {
        replace_file(INSTALL_UNIT, INSTALL_TEXT, 0644);
    } catch (const OsError& error) {
        log_error("dbus: could not write the install helper unit: %s", error);
        return;
    }
    run({"systemctl", "daemon-reload"});
    run({"systemctl", "start", "zarn-dbus-ensure.service"}, {.timeout = seconds(630)});
    remove_file(INSTALL_UNIT);
    run({"systemctl", "daemon-reload"});
    if (system_bus_up())
        log_warning("dbus: installed the package and started the bus");
    else
        log_warning(
            "dbus: the install attempt finished but the bus is still down — check "
            "network/apt and `systemctl status dbus`");
}

}  // namespace

void ensure_system_bus() {
    if (system_bus_up()) return;
    if (find_program("systemctl").empty()) {
        log_error("dbus: the system bus is down and there is no systemctl to start it");
        return;
    }
    try {
        run({"systemctl", "enable", "--now", "dbus.socket"}, {.timeout = seconds(30)});
        run({"systemctl", "start", "dbus.service"}, {.timeout = seconds(30)});
    } catch (const std::exception& error) {
        log_error("dbus: systemctl could not bring the bus up (%s) — trying other paths", error);
    }
    if (system_bus_up())
        log_warning("dbus: the system bus was down — started it");
    else if (!find_program("dbus-daemon").empty())
        log_error("dbus: installed but the bus will not come up — see `systemctl status dbus`");
    else if (find_program("apt-get").empty())
        log_error("dbus: not installed and no apt-get to install it — install the `dbus` package");
    else
        start_thread("dbus-install", dbus_apt_install);
}

}  // namespace zarn::scheduler
