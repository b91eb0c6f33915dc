#include "web/hooks.h"

#include <algorithm>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/guards.h"
#include "web/login_log.h"
#include "web/terms.h"

namespace zarn::web {
namespace {

bool is_public_asset() {
    const std::string& path = request().path;
    return path.starts_with("/static/") || path == "/sw.js" || path == "/manifest.webmanifest" ||
           path == "/favicon.ico";
}

// Whose request this is, as far as the hooks care; "" when there is nothing to guard.
std::string guarded_user() {
    return is_public_asset() ? "" : session().text("user");
}

// Browsers are led somewhere; scripts and forms get a status.
Response lead_to(const std::string& url, int status) {
    if (request().method != "GET") fail(status);
    return redirect(url);
}

// Links for guests, links of mails and the sign-in page itself serve anybody.
bool asks_for_sign_in() {
    const std::string& endpoint = request().endpoint;
    return endpoint.empty() || has_gate(endpoint, login_required) ||
           has_gate(endpoint, admin_required);
}

// Whether the session began with the password that its user has now.
bool is_current(const std::string& user) {
    return accounts::is_web_user(user) &&
           int_of(session().get("sev")) == int_of(accounts::user_value(user, "sess_epoch"));
}

bool is_idle() {
    const int64_t seen = int_of(session().get("seen"));
    return session_timeout_enabled() && seen && int64_t(now()) - seen > session_timeout_min() * 60;
}

std::optional<Response> end_session() {
    session().clear();
    // These need the token of the session that has just ended, now and after the next sign-in.
    if (request().endpoint == "logout" || request().endpoint == "set_lang")
        return redirect(url_for("login"));
    if (!asks_for_sign_in()) return {};
    if (request().method != "GET") fail(401);
    return to_sign_in();
}

}  // namespace

int session_timeout_min() {
    return int(CONFIG.bounded("session_timeout_min"));
}

// Names and passwords are short. Larger forms would fill the memory, and files the disk that
// backups need, from anywhere. Handlers that know a secret to ask for first, or a lower limit,
// judge by themselves.
std::optional<Response> limit_strangers() {
    constexpr uint64_t MOST = 64 << 10;
    const Request& sent = request();
    const std::string user = session().text("user");
    // The hooks that end a session come later: until then an ended one looks like any other.
    const bool signed_in = !user.empty() && is_current(user) && !is_idle();
    if (signed_in || waives(sent, ANY_LENGTH)) return {};
    if (sent.content_length() > MOST || sent.headers.has("Transfer-Encoding")) fail(413);
    return {};
}

std::optional<Response> track_ip_change() {
    const std::string user = guarded_user(), address = client_ip();
    if (user.empty() || is_local_ip(address) || !accounts::is_web_user(user)) return {};
    // Each session knows its own last address: somebody signed in at two places isn't moving.
    if (session().text("ip") == address) return {};
    session().set("ip", json(address));
    if (text_of(accounts::user_value(user, "last_ip")) != address)
        log_event(user, address, "ip-change");
    return {};
}

std::optional<Response> enforce_session_epoch() {
    const std::string user = guarded_user();
    if (user.empty() || is_current(user)) return {};
    return end_session();
}

std::optional<Response> enforce_idle_timeout() {
    if (guarded_user().empty() || !session_timeout_enabled() || request().path == "/healthz")
        return {};
    const int64_t time = int64_t(now()), window = session_timeout_min() * 60,
                  seen = int_of(session().get("seen"));
    if (is_idle()) return end_session();
    // Every write sends a new cookie: once in a while is enough.
    if (time - seen >= std::max<int64_t>(5, std::min<int64_t>(60, window / 4)))
        session().set("seen", time);
    return {};
}

std::optional<Response> require_password_change() {
    const std::string user = guarded_user();
    if (user.empty() || waives(request(), OWES_PASSWORD)) return {};
    if (!truthy(accounts::user_value(user, "must_change_pw"))) return {};
    return lead_to(url_for("change_password"), 403);
}

std::optional<Response> require_terms() {
    const std::string user = guarded_user();
    if (user.empty() || waives(request(), OWES_TERMS)) return {};
    if (text_of(accounts::user_value(user, "terms_version")) == terms_version()) return {};
    return lead_to(url_for("terms"), 403);
}

std::optional<Response> require_update() {
    if (UPDATE_DISABLED || guarded_user().empty() || !accounts::is_admin() ||
        waives(request(), OWES_UPDATE))
        return {};
    if (update_gate_deferred() || !update_available()) return {};
    if (update_mandatory()) return lead_to(url_for("update_page"), 409);
    const bool skipped = session().text("upd_skip") == CONFIG.text("update_latest");
    if (request().method != "GET" || skipped) return {};
    return redirect(url_for("update_page"));
}

}  // namespace zarn::web
