// The host's FTP service, as far as the panel changes its files.
#pragma once

#include <string>

namespace zarn::accounts {

// Running backups go on while the service starts again: the panel's settings of its unit
// (deploy/vsftpd-sessions.conf) end it alone. An older host gets these with its first repairs; until
// then, nothing here ends the service while somebody is connected.
constexpr const char* FTP_UNIT_SETTINGS =  // below "/lib" from a package, "/etc" from an update
    "/systemd/system/vsftpd.service.d/zarnstorage.conf";
// After a change of its settings. Why they don't count yet, "" when they do.
std::string restart_ftp();
// After a change of its unit. A service that somebody has stopped stays stopped.
void reload_ftp();

// Boot step: without this file the service would ask PAM's rules for services that it doesn't know, and
// they let in every account of the host.
void ensure_ftp_pam_service();

// Requires TLS of FTP clients, or doesn't, and restarts the service.
struct FtpTlsChange {
    bool written = false;  // it counts, from the service's next start at the latest
    bool in_force = false;
    std::string message;  // to show
};
FtpTlsChange set_ftp_tls_required(bool required);

// What the settings say is in force after every start, also when the service was installed anew and
// brought its own file.
void apply_ftp_tls_at_boot();

// FTP accounts have no shell; the service only lets them in when "/etc/shells" knows that one.
void ensure_nologin_shell();

}  // namespace zarn::accounts
