// Brings the host's side of the panel up to date: the companions, the modes of files that arrive
// over FTP, and how much memory the panel may take.
#include <algorithm>
#include <functional>

#include "accounts/ftp_service.h"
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

void refresh(const Companion& tool) {
    const std::string base = join_path(INSTALL_DIR, "deploy/" + tool.folder + "/" + tool.name);
    const std::string payload = base + ".dist";
    if (!is_file(join_path(payload, tool.name)))
        throw std::runtime_error(
            format("%s: no payload found at %s (.dist)", tool.description, base));
    const RunResult installed =
        host::run_priv({join_path(INSTALL_DIR, "deploy/install-companion"), payload});
    if (!installed.ok())
        throw std::runtime_error(
            format("could not install %s: %s", tool.description, trim(installed.err)));
    const int status = host::run_priv({"/usr/local/sbin/" + tool.name, "--version"}).status;
    if (status < 0 || status > 2)
        throw std::runtime_error(
            format("%s installed but will not execute (rc=%d)", tool.description, status));
    log_warning("repair: refreshed %s", tool.description);
}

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

using Lines = std::vector<std::string>;

// Whether `change`, which says so itself, has changed anything.
bool change_ftp_settings(const std::function<bool(Lines&)>& change) {
    if (!is_file(VSFTPD_CONF)) return false;
    Lines lines = split(read_file(VSFTPD_CONF), "\n");
    if (!change(lines)) return false;
    replace_file(VSFTPD_CONF, join(lines, "\n"));
    return true;
}

// What other people store is nobody else's to read.
void tighten_ftp_mask() {
    const bool changed = change_ftp_settings([](Lines& lines) {
        bool found = false;
        for (std::string& line : lines) {
            if (!line.starts_with("local_umask=022") || !trim(line.substr(15)).empty()) continue;
            line = "local_umask=027";
            found = true;
        }
        return found;
    });
    if (!changed) return;
    if (const std::string why = accounts::restart_ftp(); !why.empty())
        return log_warning("repair: vsftpd umask updated on disk; deferring the restart because %s",
                           why);
    log_warning("repair: vsftpd local_umask 022 -> 027");
}

// For hosts whose unit came before its own limits.
void limit_memory() {
    const RunResult limit = run({"systemctl", "show", "--value", "--property=MemoryMax", "quenlo"});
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
    run({"systemctl", "daemon-reload"});
    log_warning("repair: applied MemoryMax to quenlo.service");
}

}  // namespace

std::string repair_ftp_sessions() {
    // What deploy/vsftpd.conf has had only since then, with the value that nobody had chosen. Without
    // the last three, backups miss files that have just changed, or come back without some.
    constexpr std::pair<const char*, const char*> NEWER[] = {
        {"max_per_ip=300", "max_per_ip=0"},
        {"chmod_enable=NO", ""},
        {"cmds_denied=SITE", ""},
        {"force_dot_files=YES", ""},
        {"use_localtime=NO", "use_localtime=YES"},
        {"utf8_filesystem=YES", ""},
        {"ssl_tlsv1=YES", "ssl_tlsv1=NO"},
        {"syslog_enable=YES", ""},
    };
    change_ftp_settings([&](Lines& lines) {
        // Only both together: without the service's own list, another service of PAM may let in anybody.
        if (std::ranges::find(lines, "pam_service_name=vsftpd") != lines.end()) {
            accounts::ensure_ftp_pam_service();
            std::ranges::replace(lines, "pam_service_name=vsftpd",
                                 "pam_service_name=zarnstorage-ftp");
            std::ranges::replace(lines, "userlist_enable=YES", "userlist_enable=NO");
        }
        // With our own rules, the module in them sees to the rights that clients set.
        const bool ours =
            std::ranges::find(lines, "pam_service_name=zarnstorage-ftp") != lines.end();
        for (const auto& [line, old] : NEWER) {
            const std::string key(line, std::string_view(line).find('=') + 1);
            if (ours && (key == "chmod_enable=" || key == "cmds_denied=")) continue;
            if (*old) std::ranges::replace(lines, old, line);
            if (std::ranges::none_of(lines, [&](auto& each) { return each.starts_with(key); }))
                lines.insert(lines.end() - (lines.back().empty() ? 1 : 0), line);
        }
        return true;
    });
    accounts::ensure_ftp_pam_service();  // by now the settings may name its rules
    accounts::reload_ftp();
    return "";
}

std::string repair_infra_refresh() {
    try {
        tighten_ftp_mask();
    } catch (const OsError& error) {
        log_warning("repair: could not update vsftpd umask: %s", error);
    }
    try {
        limit_memory();
    } catch (const OsError& error) {
        log_warning("repair: could not apply MemoryMax: %s", error);
    }
    refresh_companions();
    return "";
}

}  // namespace zarn::update
