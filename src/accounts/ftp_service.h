// The host's FTP service, as far as the panel changes its files.
#pragma once

#include <string>
#include <utility>

namespace zarn::accounts {

// Requires TLS of FTP clients, or doesn't; restarts the service. Success and a text to show.
std::pair<bool, std::string> set_ftp_tls_required(bool required);

// FTP accounts have no shell; the service only lets them in when "/etc/shells" knows that one.
void ensure_nologin_shell();

}  // namespace zarn::accounts
