#include "web/sign_in.h"

#include <mutex>
#include <optional>
#include <set>

#include "accounts/passwords.h"
#include "accounts/users.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/crypto.h"
#include "platform/log.h"
#include "platform/router.h"
#include "web/csrf.h"
#include "web/forms.h"
#include "web/guards.h"
#include "web/lockout.h"
#include "web/login_log.h"
#include "web/pages.h"
#include "web/sessions.h"

namespace zarn::web {
namespace {

std::string wait_text(int seconds) {
    return format("Too many attempts. Try again in about %ds.", seconds);
}

struct ShutOut {
    std::mutex lock;
    std::multiset<std::string> users;
    bool contains(const std::string& user) {
        std::lock_guard guard(lock);
        return users.contains(user);
    }
};
ShutOut& shut_out() {
    static ShutOut& all = *new ShutOut;
    return all;
}

// A name that doesn't exist costs as much time as one that does.
bool password_fits(const std::string& user, const std::string& password) {
    const json_object record = accounts::web_user(user);
    if (!record.empty() && !shut_out().contains(user))
        return accounts::check_pw(text_of(member(record, "hash")), password);
    accounts::check_pw(accounts::dummy_hash(), password);
    return false;
}

// The token comes at once: pages that open side by side share it. Who signs in again in another tab goes on
// with his session: a large file may have been on its way for hours in the first.
void begin_session(const std::string& user, const json_object& record) {
    Session& session = zarn::session();
    if (session.text("user") != user) end_session();
    session.permanent = !session_timeout_enabled() && !request().form().get("remember").empty();
    session.set("user", json(user));
    session.set("role", json(text_of(member(record, "role"), "tenant")));
    session.set("sev", int_of(member(record, "sess_epoch")));
    session.set("ip", json(client_ip()));
    mark_active();
    csrf_token();
}

// A browser in which somebody has signed in keeps a name of its own for him, until he has a newer password:
// see Claim.
constexpr const char *BROWSER = "browser", *BROWSER_PURPOSE = "known browser";
constexpr int64_t ONE_YEAR = 31536000;

std::string known_browser(const std::string& user) {
    const auto known = open_signed(CONFIG.text("secret_key"), BROWSER_PURPOSE,
                                   request().cookie(BROWSER), ONE_YEAR);
    const bool is_his = known && known->at("user") == json(user) &&
                        known->at("sev") == json(int_of(accounts::user_value(user, "sess_epoch")));
    return is_his ? text_of(known->at("id")) : "";
}

void know_browser(Response& response, const std::string& user, const json_object& record) {
    const json_object known{
        {"user", user}, {"sev", int_of(member(record, "sess_epoch"))}, {"id", random_token(12)}};
    set_cookie(response, BROWSER, sign_value(CONFIG.text("secret_key"), BROWSER_PURPOSE, known),
               {.max_age = ONE_YEAR, .http_only = true, .secure = true});
}

}  // namespace

std::optional<std::string> refuse_password(const std::string& user, const std::string& password,
                                           const std::string& wrong) {
    const std::string ip = client_ip(), user_key = "user:" + user;
    const Claim claim("", user, known_browser(user));
    // Asking, checking and counting hold together, or a burst of guesses passes before the first
    // counts.
    const Turn turn = claim.one_at_a_time();
    if (const int wait = claim.locked_for()) {
        log_info("login LOCKED ip=%s user=%r wait=%ss", ip, user, wait);
        return wait_text(wait);
    }
    if (password_fits(user, password)) {
        claim.succeeded();
        sign_ins().record_ok(user_key);
        return {};
    }
    claim.failed();
    sign_ins().record_fail(user_key);
    log_info("login FAIL user=%r ip=%s", user, ip);
    const int wait = sign_ins().locked_for(user_key);
    return wait ? wait_text(wait) : wrong;
}

NoSignIn::NoSignIn(std::string user) : user_(std::move(user)) {
    std::lock_guard guard(shut_out().lock);
    shut_out().users.insert(user_);
}

NoSignIn::~NoSignIn() {
    std::lock_guard guard(shut_out().lock);
    shut_out().users.erase(shut_out().users.find(user_));
}

std::string typed_username() {
    return cut(sent("username"), 256);
}

Response login() {
    if (request().method != "POST") return page("LOGIN");
    const std::string user = typed_username();
    const json_object record = accounts::web_user(user);  // a newer password ends what begins now
    if (const auto why =
            refuse_password(user, request().form().get("password"), t("invalid_login"))) {
        flash(*why, "err");
        return page("LOGIN");
    }
    begin_session(user, record);
    record_login(user);
    const std::string next = request().query.get("next");
    Response response = redirect(is_own_path(next) ? next : url_for("index"));
    know_browser(response, user, record);
    return response;
}

Response logout() {
    require_get_csrf();
    end_session();
    return redirect(url_for("login"));
}

}  // namespace zarn::web
