#include "web/hooks.h"

#include <cstdlib>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/router.h"
#include "platform/text.h"
#include "platform/turns.h"
#include "web/first_steps.h"
#include "web/guards.h"
#include "web/login_log.h"
#include "web/sessions.h"

namespace zarn::web {
namespace {

// Whose request this is, as far as the hooks care; "" when there is nothing to guard.
std::string guarded_user() {
    // Browsers ask for this icon on their own; there is none.
    const bool for_anybody = waives(request(), FOR_ANYBODY) || request().path == "/favicon.ico";
    return for_anybody ? "" : session().text("user");
}

// An old cookie can be of somebody who had this name before. The epochs of users lie far apart, those of
// one user side by side: each new password adds one.
bool is_of_former_user(const std::string& user) {
    const int64_t now = int_of(accounts::user_value(user, "sess_epoch"));
    return std::abs(now - int_of(session().get("sev"))) > 1000;
}

// Browsers are led somewhere; scripts and forms get a status.
Response lead_to(const std::string& url, int status) {
    if (request().method != "GET") fail(status);
    return redirect(url);
}

std::optional<Response> go_on_without_session() {
    session().clear();
    // These need the token of the session that has just ended, now and after the next sign-in.
    if (request().endpoint == "logout" || request().endpoint == "set_lang")
        return redirect(url_for("login"));
    if (!asks_for_sign_in()) return {};
    return request().method == "GET" ? to_sign_in() : sign_in_again(401);
}

}  // namespace

// A form can take an hour to arrive, and its session end meanwhile. So it is here before anything is
// judged. Strangers have names and passwords to send, which are short: larger forms would fill the
// memory, and files the disk that backups need, from anywhere.
std::optional<Response> read_form() {
    Request& sent = request();
    const bool chunked = sent.headers.has("Transfer-Encoding");
    if ((!sent.content_length() && !chunked) || waives(sent, ANY_LENGTH)) return {};
    const bool large = chunked || sent.content_length() > MOST_SHORT_FORM;
    if (large && (!is_current() || is_idle())) {
        if (!asks_for_sign_in()) fail(413);
        return session().text("user").empty() ? sign_in_again(401) : go_on_without_session();
    }
    if (waives(sent, TAKES_FILES)) return {};
    // Large ones wait in memory until they are whole, and may never be.
    static auto& waiting = *new Turns{.most = 8, .patience = 0};
    std::optional<Turn> turn;
    if (large && !turn.emplace(waiting, session().text("user"))) fail(429);
    sent.read_body();
    return {};
}

std::optional<Response> track_ip_change() {
    const std::string user = guarded_user(), address = client_ip();
    if (user.empty() || is_local_ip(address) || !accounts::is_web_user(user) ||
        is_of_former_user(user))
        return {};
    // Each session knows its own last address: somebody signed in at two places isn't moving.
    if (session().text("ip") == address) return {};
    session().set("ip", json(address));
    if (text_of(accounts::user_value(user, "last_ip")) != address)
        log_event(user, address, "ip-change");
    return {};
}

std::optional<Response> enforce_session_epoch() {
    if (guarded_user().empty() || is_current()) return {};
    return go_on_without_session();
}

std::optional<Response> enforce_idle_timeout() {
    if (guarded_user().empty() || !session_timeout_enabled() || waives(request(), UNWATCHED))
        return {};
    if (is_idle()) return go_on_without_session();
    mark_active();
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
