#include "host/public_dl.h"

#include <chrono>
#include <mutex>
#include <optional>

#include "core/constants.h"
#include "core/settings.h"
#include "host/apache.h"
#include "host/certificates.h"
#include "host/firewall.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr Setting PORT = "public_dl_port";
constexpr const char* PUBLIC_DL_CONF = "/etc/apache2/sites-enabled/zarn-public-dl.conf";
// This file exists while a running Apache may still have the former site. It goes when the host starts
// anew, as Apache does.
constexpr const char* UNSEEN = "/run/zarnstorage-public-port";

// What the panel's own site does for uploads, downloads and the log, this one does too: see
// deploy/apache/zarnstorage.conf.
constexpr std::string_view SITE =
    R"(# ZarnStorage public port — serves ONLY /dl/<token>, /up/<token> and /api/pw/<endpoint>. Managed by the app.
Listen {port}
<VirtualHost *:{port}>
    CustomLog "|/usr/bin/logger -t apache2 -p daemon.info" zarnstorage
    ErrorLog syslog:daemon:apache2
    ErrorLogFormat "[%-m:%l] [pid %P:tid %T] %E: [client\ %a] %M"
    LogLevel proxy:crit proxy_http:crit
    SSLEngine on
    SSLProtocol -all +TLSv1.2 +TLSv1.3
    SSLCertificateFile    {cert}
    SSLCertificateKeyFile {key}
    AllowEncodedSlashes Off
    RewriteEngine On
    RewriteCond %{REQUEST_URI} !^/dl/[A-Za-z0-9=_-]+$
    RewriteCond %{REQUEST_URI} !^/up/[A-Za-z0-9=_-]+(/check)?$
    RewriteCond %{REQUEST_URI} !^/api/pw/[a-z0-9]+$
    RewriteRule ^ - [F]
    LimitRequestBody 0
    RequestReadTimeout header=20-40,MinRate=500 body=20,MinRate=500
    SetEnvIf Request_URI ^/dl/ no-gzip
    RequestHeader set X-Forwarded-Proto "https"
    RequestHeader set X-Forwarded-Port "{port}"
    ProxyPreserveHost On
    ProxyPass /dl/ unix:{panel}|http://127.0.0.1/dl/ ping=60 timeout=1800 iobuffersize=65536
    ProxyPass /up/ unix:{panel}|http://127.0.0.1/up/ ping=60 timeout=1800
    ProxyPass /api/pw/ unix:{panel}|http://127.0.0.1/api/pw/ ping=60 timeout=1800
</VirtualHost>
)";

std::string site_text() {
    return fill(SITE, {{"port", std::to_string(public_dl_port())},
                       {"panel", BIND_SOCKET},
                       {"cert", tls_cert()},
                       {"key", tls_key()}});
}

std::optional<std::string> current_site() {
    if (!exists(PUBLIC_DL_CONF)) return {};
    return read_file(PUBLIC_DL_CONF);
}

constexpr std::chrono::seconds PATIENCE(30);  // with one command

void put_site(const std::optional<std::string>& text) {
    replace_file(UNSEEN, "");
    if (text)
        replace_file(PUBLIC_DL_CONF, *text);
    else
        remove_file(PUBLIC_DL_CONF);
}

void prepare_apache(int port, const std::optional<std::string>& former) {
    const bool own = former && former->find(format("Listen %d\n", port)) != former->npos;
    if (!own && !port_is_free(port)) throw ValueError(format("port %d is already in use.", port));
    for (const char* module :
         {"ssl", "proxy", "proxy_http", "rewrite", "headers", "setenvif", "reqtimeout"})
        run({"a2enmod", "-q", module}, {.timeout = PATIENCE});
}

// Puts the site in place or away. When Apache doesn't follow, everything is as it was.
void change_site(const std::optional<std::string>& wanted) {
    const auto former = current_site();
    const int port = public_dl_port();
    if (wanted) prepare_apache(port, former);
    put_site(wanted);
    std::string failure;
    if (wanted && !apache_could_start())
        failure = "Apache rejected the vhost — reverted (check the TLS certificate exists).";
    else if (!apache_bind(port, wanted.has_value()))
        failure =
            format("Apache did not %s listening on port %d.", wanted ? "start" : "stop", port);
    if (failure.empty()) return void(remove_file(UNSEEN));
    put_site(former);
    apache("reload-or-restart");  // it may have ended
    remove_file(UNSEEN);
    throw ValueError(failure);
}

void apply() {
    if (apache_control().empty())
        throw ValueError(
            "Apache is not installed on this box. Links work all the same, at the address of the "
            "panel.");
    if (public_dl_enabled())
        change_site(site_text());
    else if (current_site())
        change_site({});
    fw_reapply_persist();
}

void change(bool on, std::optional<int> port) {
    static std::mutex& one_at_a_time = *new std::mutex;
    std::lock_guard guard(one_at_a_time);
    const std::vector<SettingValue> former{{"public_dl_enabled", CONFIG.get("public_dl_enabled")},
                                           {PORT, CONFIG.get(PORT)}};
    save_config({{"public_dl_enabled", on}, {PORT, port ? json(*port) : CONFIG.get(PORT)}});
    try {
        apply();
    } catch (const std::runtime_error& error) {
        save_config(former);
        try {
            apply();  // it may have come half the way
        } catch (const std::runtime_error& again) {
            log_warning("public-dl: the former settings don't apply either: %s", again);
        }
        throw ValueError(error.what());
    }
}

}  // namespace

bool public_dl_enabled() {
    return CONFIG.on("public_dl_enabled");
}

int public_dl_port() {
    const double port = CONFIG.number(PORT);
    return int(port == CONFIG.bounded(PORT) ? port : PORT->usual);
}

int free_public_port(std::string_view typed) {
    const auto number = parse_int(typed);
    if (public_dl_enabled() && number == public_dl_port()) return int(*number);  // its own
    const auto refuse = [](const std::string& why) {
        throw ValueError("Port not allowed: " + why + ".");
    };
    if (!number) refuse("not a number");
    if (double(*number) != PORT->within(double(*number)))
        refuse(format("must be between %g and %g", PORT->least, PORT->most));
    const int port = int(*number);
    if (PUBLIC_DL_RESERVED.contains(port))
        refuse(format("port %d is used by this box (panel/SSH/FTP/HTTP)", port));
    if (port >= FTP_PASV_MIN && port <= FTP_PASV_MAX)
        refuse(format("port %d is in the passive-FTP range", port));
    if (!port_is_free(port)) refuse(format("port %d is already in use", port));
    return port;
}

void open_public_dl(std::optional<int> port) {
    change(true, port);
}
void close_public_dl() {
    change(false, {});
}

void ensure_public_dl_boot() {
    try {
        const auto wanted = public_dl_enabled() ? std::optional(site_text()) : std::nullopt;
        if (apache_control().empty() || (wanted == current_site() && !exists(UNSEEN))) return;
        if (wanted) return change_site(wanted);
        put_site({});
        apache("reload-or-restart");
        remove_file(UNSEEN);
    } catch (const std::runtime_error& error) {
        log_warning("public-dl boot ensure failed: %s", error);
    }
}

}  // namespace zarn::host
