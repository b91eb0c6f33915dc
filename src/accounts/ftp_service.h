// The host's FTP service, as far as the panel changes its files.
#pragma once

#include <string>

namespace zarn::accounts {

// Running backups go on while the service starts again: the panel's settings of its unit (in deploy/host)
// end it alone. Until an older host has them, nothing here ends the service while somebody is connected.
// One that somebody has stopped stays stopped.
constexpr const char* FTP_UNIT_SETTINGS =  // below "/lib", or "/etc" from an older update
    "/systemd/system/vsftpd.service.d/zarnstorage.conf";
// After a change of its settings. Why they don't count yet, "" when they do.
std::string restart_ftp();
// After a change of its unit.
void reload_ftp();

// Boot step, and before the service's settings name its rules for PAM: without them, or with an empty file
// that a power cut has left, those for unknown services let in every account of the host, root too.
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

// Whether clients must take their TLS session along to each transfer, so that nobody else gets it. One that
// doesn't is refused, and the file that it was replacing is empty then.
bool ftp_wants_session_reuse();
void allow_ftp_without_session_reuse();

bool ftp_is_running();  // also true when nobody can tell

// FTP accounts have no shell; the service only lets them in when "/etc/shells" knows that one.
void ensure_nologin_shell();

}  // namespace zarn::accounts
