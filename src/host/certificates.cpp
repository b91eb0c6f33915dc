#include "host/certificates.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <ctime>
#include <mutex>
#include <optional>

#include "core/constants.h"
#include "core/settings.h"
#include "host/apache.h"
#include "host/packet_filter.h"
#include "host/privileged.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr const char* LE_CRON = "/etc/cron.d/zarnstorage-certbot";
constexpr const char* ACME_WEBROOT = "/var/www/zarnstorage-acme";
constexpr int LE_INFLIGHT_MAX = 1800;
using std::chrono::seconds;

constexpr const char* LIVE = "/etc/letsencrypt/live";
constexpr const char* CERTBOT_HOOKS = "/etc/letsencrypt/renewal-hooks/deploy";
constexpr const char* PANEL_SITE = "/etc/apache2/sites-available/zarnstorage.conf";

// Puts an issued certificate in use. certbot runs it after a renewal, the panel after the first
// time. Apache must find a pair that fits whenever the power goes: both files are links into one
// folder, and what changes is which folder that is.
std::string deploy_hook_text() {
    return fill(R"SH(#!/bin/sh
# Installed by ZarnStorage: copy the (re)issued Let's Encrypt cert to the
# paths Apache + vsftpd read, then reload them.
set -e
MINE="{live}/{domain}"
LIN="${RENEWED_LINEAGE:-$MINE}"
case "$LIN $RENEWED_DOMAINS " in
    "$MINE "* | *" {domain} "*) ;;
    # The certificate of a former name is renewed, too. It counts until this name has one.
    *) [ ! -e "$MINE/fullchain.pem" ] || exit 0 ;;
esac
[ -e "$LIN/fullchain.pem" ] || exit 0
# certbot may know this hook twice.
[ -n "$ZARN_FORCE" ] || ! cmp -s "$LIN/fullchain.pem" "{cert}" || exit 0

mkdir -p "$(dirname "{cert}")" "$(dirname "{key}")"
PAIR="$(dirname "{cert}")/pair"
point() { ln -sfn "$2" "$1.new"; mv -fT "$1.new" "$1"; }
if ! [ "{cert}" -ef "$PAIR/cert.pem" ] || ! [ "{key}" -ef "$PAIR/key.pem" ]; then
    # The first time: what is in use stays so, behind the links.
    OLD=$(mktemp -d "$PAIR.XXXXXX")
    [ ! -e "{cert}" ] || cp -p "{cert}" "$OLD/cert.pem"
    [ ! -e "{key}" ] || cp -p "{key}" "$OLD/key.pem"
    sync -f "$OLD"
    point "$PAIR" "$OLD"
    point "{cert}" "$PAIR/cert.pem"
    point "{key}" "$PAIR/key.pem"
fi
NEW=$(mktemp -d "$PAIR.XXXXXX")
trap 'for folder in "$PAIR".*; do [ "$folder" -ef "$PAIR" ] || rm -rf "$folder"; done' EXIT
install -m 640 "$LIN/privkey.pem" "$NEW/key.pem"
install -m 640 "$LIN/fullchain.pem" "$NEW/cert.pem"
sync -f "$NEW"
point "$PAIR" "$NEW"
if ! systemctl try-reload-or-restart apache2; then
    logger -s -p daemon.err "Apache refuses to reload with the new certificate, and is started anew" || true
    # A mistake in any of its sites would end it.
    { apache2ctl configtest && systemctl restart apache2; } ||
        logger -s -p daemon.err "Apache goes on with the former certificate: it can't start anew" || true
fi
systemctl try-restart vsftpd 2>/dev/null || true
)SH",
                {{"live", LIVE},
                 {"domain", CONFIG.text("le_domain")},
                 {"cert", tls_cert()},
                 {"key", tls_key()}});
}

// certbot runs the hooks only when it has something to renew.
std::string renew_cron_text() {
    std::string open = "touch {mark} 2>/dev/null || true", close;
    for (const char* tool : {"iptables", "ip6tables"}) {
        const std::string rule = " -p tcp --dport 80 -j ACCEPT 2>/dev/null || true; ";
        open += format("; %s -I INPUT 1", tool) + rule.substr(0, rule.size() - 2);
        close += format("%s -D INPUT", tool) + rule;
    }
    return fill(
        "# ZarnStorage — auto-renew the Let's Encrypt certificate (twice daily).\n"
        "SHELL=/bin/sh\n"
        "PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin\n"
        "17 3,15 * * * root certbot renew --quiet --pre-hook '" +
            open + "' --post-hook '" + close +
            "rm -f {mark} 2>/dev/null || true' --deploy-hook {hook} >/dev/null 2>&1\n",
        {{"mark", LE_INFLIGHT}, {"hook", LE_HOOK}});
}

// Stands while port 80 may be open for a validation.
std::atomic<bool> asking = false;  // the mark's age says nothing where the clock was set

struct Mark {
    Mark() {
        asking = true;
        try {
            replace_file(LE_INFLIGHT, std::to_string(int64_t(now())));
        } catch (const OsError&) {
        }
    }
    ~Mark() {
        ::unlink(LE_INFLIGHT.c_str());
        asking = false;
    }
    Mark(const Mark&) = delete;
};

// Where certbot has one for this name and others, or can't read what it knew of it, it puts the next
// into a folder of its own: "box.example-0001".
std::string newest_issued(const std::string& domain) {
    std::string newest = join_path(LIVE, domain);
    if (!is_folder(LIVE)) return newest;
    const auto issued_at = [](const std::string& folder) {
        const auto chain = stat_of(folder + "/fullchain.pem");
        return chain ? chain->st_mtime : 0;
    };
    for (const Entry& entry : list_folder(LIVE))
        if (const std::string folder = join_path(LIVE, entry.name);
            entry.name.starts_with(domain + "-0") && issued_at(folder) > issued_at(newest))
            newest = folder;
    return newest;
}

void deploy_le_cert(const std::string& domain) {
    const std::string issued = newest_issued(domain);
    if (!exists(issued + "/fullchain.pem") || !exists(issued + "/privkey.pem"))
        throw ValueError("Issued certificate not found under " + issued);
    if (const auto why =
            failure_of({"sh"}, {.input = deploy_hook_text(),
                                .timeout = seconds(120),
                                .env = {{"RENEWED_LINEAGE", issued}, {"ZARN_FORCE", "1"}}}))
        throw ValueError("The certificate could not be installed: " + *why);
}

bool has_certbot() {
    if (!find_program("certbot").empty()) return true;
    // An appliance's package lists are often older than the packages.
    for (const std::vector<std::string>& command :
         {std::vector<std::string>{"apt-get", "update"}, {"apt-get", "install", "-y", "certbot"}})
        run(command,
            {.timeout = seconds(LE_INFLIGHT_MAX), .env = {{"DEBIAN_FRONTEND", "noninteractive"}}});
    return !find_program("certbot").empty();
}

// The certificate in use is one that certbot has got, whoever asked it to.
bool uses_certbot() {
    if (!is_folder(LIVE) || !exists(tls_cert())) return false;
    const std::string in_use = read_file(tls_cert());
    return std::ranges::any_of(list_folder(LIVE), [&](const Entry& entry) {
        const std::string chain = join_path(LIVE, entry.name) + "/fullchain.pem";
        return exists(chain) && read_file(chain) == in_use;
    });
}

std::string active_cert_path() {
    if (exists(tls_cert())) return tls_cert();
    if (!is_folder(LIVE)) return "";
    std::vector<std::string> names;
    for (const Entry& entry : list_folder(LIVE)) names.push_back(entry.name);
    std::ranges::sort(names);
    for (const std::string& name : names)
        if (const std::string chain = join_path(LIVE, name) + "/fullchain.pem"; exists(chain))
            return chain;
    return "";
}

}  // namespace

std::string tls_cert() {
    const std::string path = CONFIG.text("tls_cert_path");
    return path.empty() ? "/etc/ssl/zarnstorage/cert.pem" : path;
}
std::string tls_key() {
    const std::string path = CONFIG.text("tls_key_path");
    return path.empty() ? "/etc/ssl/zarnstorage/key.pem" : path;
}

bool visitors_get_stored_cert() {
    try {  // a site of somebody's own may have another one
        return !exists(PANEL_SITE) || read_file(PANEL_SITE).find(tls_cert()) == std::string::npos ||
               apache_shows(read_file(tls_cert()));
    } catch (const OsError&) {
        return true;
    }
}

json cert_info() {
    const std::string path = active_cert_path();
    if (path.empty()) return nullptr;
    std::string said;
    try {
        said = run({"openssl", "x509", "-noout", "-enddate", "-issuer", "-in", path},
                   {.timeout = seconds(3)})
                   .out;
    } catch (const std::runtime_error&) {  // missing, or it hangs
        return nullptr;
    }
    const auto value = [&](std::string_view key) {
        for (const std::string& line : split(said, "\n"))
            if (line.starts_with(key)) return line.substr(key.size());
        return std::string();
    };
    const std::string not_after = value("notAfter=");
    tm end{};
    json days;
    if (strptime(not_after.c_str(), "%b %d %H:%M:%S %Y", &end))
        days = int64_t(std::floor((double(timegm(&end)) - now()) / 86400));
    return {{"issuer", value("issuer=")}, {"not_after", not_after}, {"days_left", days}};
}

bool le_renewal_active() {
    if (asking) return true;
    const auto mark = stat_of(LE_INFLIGHT);
    return mark && std::abs(now() - double(mark->st_mtime)) < LE_INFLIGHT_MAX;
}

std::string request_le_cert(const std::string& domain, const std::string& email) {
    static std::mutex& one_at_a_time = *new std::mutex;
    std::lock_guard guard(one_at_a_time);
    if (!has_certbot())
        throw ValueError("certbot is not installed and could not be installed automatically.");
    try {
        make_folders(join_path(ACME_WEBROOT, ".well-known/acme-challenge"));
    } catch (const OsError& error) {
        throw ValueError(format("could not create the ACME webroot (%s): %s", ACME_WEBROOT, error));
    }
    RunResult result;
    {
        const Mark mark;
        std::optional<OpenPort> port;
        if (CONFIG.on("fw_enabled")) port.emplace(80);
        try {
            result = run({"certbot", "certonly", "--webroot", "-w", ACME_WEBROOT,
                          "--preferred-challenges", "http", "-d", domain, "-m", email,
                          "--agree-tos", "--no-eff-email", "-n", "--keep-until-expiring"},
                         {.timeout = seconds(LE_INFLIGHT_MAX)});
        } catch (const TimeoutError& error) {
            throw ValueError(format("certbot failed: %s", error));
        }
    }
    if (!result.ok()) {
        std::string why = trim(result.err);
        if (why.empty()) why = trim(result.out);
        throw ValueError("certbot failed: " + (why.empty() ? "unknown error" : cut(why, 500)));
    }
    std::string renewal = " & auto-renew scheduled";
    try {
        install_renew_cron();
    } catch (const OsError& error) {
        log_warning("le renew cron install failed: %s", error);
        renewal =
            " (auto-renew cron could not be installed — run 'certbot renew' via cron manually)";
    }
    deploy_le_cert(domain);
    return "Certificate issued" + renewal + ". certificate deployed to Apache + vsftpd.";
}

void install_renew_cron() {
    replace_file(LE_HOOK, deploy_hook_text(), 0750);
    // The system's own schedule for certbot runs what lies in here.
    make_folders(CERTBOT_HOOKS);
    replace_link(join_path(CERTBOT_HOOKS, "zarnstorage"), LE_HOOK);
    replace_file(LE_CRON, renew_cron_text(), 0644);
}

void migrate_le_renewals(const std::string& folder) {
    if (!is_folder(folder)) return;
    const std::string webroot = format("webroot_path = %s,", ACME_WEBROOT);
    for (const Entry& entry : list_folder(folder)) {
        if (!entry.name.ends_with(".conf")) continue;
        const std::string path = join_path(folder, entry.name);
        try {
            const auto is = [](const std::string& line, std::string_view key) {
                return trim(line).starts_with(key);
            };
            std::vector<std::string> lines = split(read_file(path), "\n");
            const auto standalone = [&](const std::string& line) {
                return is(line, "authenticator") && line.find("standalone") != line.npos;
            };
            if (std::ranges::none_of(lines, standalone)) continue;
            std::erase_if(lines, [&](const std::string& line) { return is(line, "webroot_path"); });
            std::string text;
            for (const std::string& line : lines) {
                text += (standalone(line) ? "authenticator = webroot" : line) + "\n";
                if (trim(line) == "[renewalparams]") text += webroot + "\n";
            }
            while (text.ends_with("\n\n")) text.pop_back();
            replace_file(path, text);
            log_warning("le: migrated %s renewal standalone -> webroot", entry.name);
        } catch (const OsError& error) {
            log_warning("le renewal migrate failed for %s: %s", path, error);
        }
    }
}

void ensure_le_renewal() {
    if (CONFIG.text("le_domain").empty() && !uses_certbot()) return;
    migrate_le_renewals();
    install_renew_cron();
}

}  // namespace zarn::host
