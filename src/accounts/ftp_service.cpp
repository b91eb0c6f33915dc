#include "accounts/ftp_service.h"

#include <fcntl.h>

#include <algorithm>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

using std::chrono::seconds;

// As it was before the panel's last change of TLS. Without this copy there was none.
const std::string FORMER_CONF = std::string(VSFTPD_CONF) + ".zarnstorage-tls";
constexpr std::string_view TLS_KEYS[] = {"force_local_logins_ssl", "force_local_data_ssl"};

// Any line end counts; the last line has none of its own.
std::vector<std::string> lines_of(const std::string& text) {
    auto lines = split(replace_all(replace_all(text, "\r\n", "\n"), "\r", "\n"), "\n");
    if (lines.back().empty()) lines.pop_back();
    return lines;
}

// The key that a line sets, "" for comments and anything else.
std::string key_of(const std::string& line) {
    const size_t equals = line.find('=');
    return equals == line.npos ? "" : trim(line.substr(0, equals));
}

std::string with_tls_keys(const std::string& text, const std::string& value) {
    auto lines = lines_of(text);
    for (const std::string_view key : TLS_KEYS) {
        const std::string wanted = std::string(key) + "=" + value;
        bool seen = false;
        for (std::string& line : lines)
            if (key_of(line) == key) {
                line = wanted;
                seen = true;
            }
        if (!seen) lines.push_back(wanted);
    }
    return join(lines, "\n") + "\n";
}

// Also true when nobody can tell.
bool is_somebody_connected() {
    try {
        const RunResult sessions = run({"ss", "-Htn", "state", "established", "sport", "=", ":21"},
                                       {.timeout = seconds(10)});
        return !sessions.ok() || !trim(sessions.out).empty();
    } catch (const std::runtime_error&) {
        return true;
    }
}

bool would_end_backups() {
    const std::string settings = FTP_UNIT_SETTINGS;
    return !exists("/etc" + settings) && !exists("/lib" + settings) && is_somebody_connected();
}

}  // namespace

std::string restart_ftp() {
    if (would_end_backups()) return "transfers are in progress";
    try {
        const RunResult restart =
            run({"systemctl", "try-restart", "vsftpd"}, {.timeout = seconds(30)});
        const std::string reason = trim(restart.err);
        return restart.ok() ? "" : reason.empty() ? "unknown error" : reason;
    } catch (const std::runtime_error& error) {
        return error.what();
    }
}

void reload_ftp() {
    run({"systemctl", "daemon-reload"}, {.timeout = seconds(30)});
    if (!would_end_backups()) run({"systemctl", "try-restart", "vsftpd"}, {.timeout = seconds(30)});
}

void ensure_ftp_pam_service() {
    const RunResult result = run({join_path(INSTALL_DIR, "deploy/set-up-ftp-sign-ins")});
    if (!result.ok()) throw std::runtime_error(trim(result.err));
}

FtpTlsChange set_ftp_tls_required(bool required) {
    std::string failed = "Could not read ";
    try {
        const std::string text = read_file(VSFTPD_CONF);
        failed = "Could not write ";
        replace_file(FORMER_CONF, text);
        replace_file(VSFTPD_CONF, with_tls_keys(text, required ? "YES" : "NO"));
    } catch (const OsError& error) {
        std::remove(FORMER_CONF.c_str());
        return {.message = failed + VSFTPD_CONF + ": " + error.reason()};
    }
    if (const std::string failure = restart_ftp(); !failure.empty())
        return {.written = true, .message = "Saved, but vsftpd restart failed: " + failure};
    return {
        .written = true,
        .in_force = true,
        .message =
            required
                ? "FTPS (FTP over TLS) is now required."
                : "Plaintext FTP is now allowed — TLS is still offered to clients that use it."};
}

void apply_ftp_tls_at_boot() {
    // Where the switch has never been used, the file is as its owner wants it.
    const bool used = exists(FORMER_CONF);
    if (!exists(VSFTPD_CONF) || (!used && !CONFIG.has("allow_plain_ftp"))) return;
    const bool required = !CONFIG.on("allow_plain_ftp");
    const std::string text = read_file(VSFTPD_CONF);
    if (!used || with_tls_keys(text, required ? "YES" : "NO") != text)
        log_warning("FTP service: %s", set_ftp_tls_required(required).message);
}

bool ftp_wants_session_reuse() {
    std::string settings, value;  // the last one counts, and the owner's file is read last
    for (const char* file : {"/lib/systemd/system/vsftpd.service.d/settings", VSFTPD_CONF})
        if (exists(file)) settings += read_file(file) + "\n";
    for (const std::string& line : lines_of(settings))
        if (key_of(line) == "require_ssl_reuse") value = line.substr(line.find('=') + 1);
    return value.find_first_of("nNfF0") != 0;  // it takes NO, FALSE and 0
}

void allow_ftp_without_session_reuse() {
    if (!ftp_wants_session_reuse()) return;
    const std::string text = exists(VSFTPD_CONF) ? read_file(VSFTPD_CONF) : "";
    try {
        replace_file(VSFTPD_CONF, text + "\nrequire_ssl_reuse=NO\n");
    } catch (const OsError& error) {  // the accounts come all the same
        return log_warning("FTP service: %s", error);
    }
    if (const std::string why = restart_ftp(); !why.empty()) log_warning("FTP service: %s", why);
}

bool ftp_is_running() {
    // The service manager leaves a link here for each unit that runs. Asking it takes a process of its
    // own, for every page that somebody loads. One that leaves none for the panel tells nothing.
    const auto has_link = [](const char* unit) {
        return lstat_of(format("/run/systemd/units/invocation:%s.service", unit)).has_value();
    };
    return has_link("vsftpd") || !has_link("quenlo");
}

void ensure_nologin_shell() {
    const std::string file = "/etc/shells";
    try {
        const std::string text = exists(file) ? read_file(file) : "";
        const auto lines = lines_of(text);
        std::string missing;
        for (const char* shell : {NOLOGIN, "/sbin/nologin"})
            if (std::ranges::find(lines, shell) == lines.end())
                missing += std::string(shell) + "\n";
        if (missing.empty()) return;
        // A last line without an end would swallow the first new one.
        if (!text.empty() && !text.ends_with('\n')) missing.insert(0, "\n");
        write_all(open_file(file, O_WRONLY | O_APPEND | O_CREAT).get(), missing);
    } catch (const OsError& error) {
        log_warning("could not add the FTP accounts' shell to %s: %s", file, error.reason());
    }
}

}  // namespace zarn::accounts
