#include "web/sessions.h"

#include <algorithm>

#include "accounts/users.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"
#include "web/csrf.h"

namespace zarn::web {
namespace {

// In the user's record: the tokens of his ended sessions, the newest first. Nobody signs out more
// often in the 30 days that a cookie is good for.
constexpr const char* ENDED = "ended";
constexpr size_t MOST_ENDED = 200 * 44;

// Since its user was last seen. The steady clock knows, unless the machine was started anew: the one
// on the wall can have been ahead then, but he has been away since that start at least.
int64_t seconds_away() {
    const Session& session = zarn::session();
    const std::string boot = session.text("boot");
    const int64_t steady = int64_t(steady_now()), seen = int_of(session.get("seen"));
    if (!seen) return 0;
    if (boot == this_boot()) return steady - int_of(session.get("up"));
    const int64_t on_the_wall = int64_t(now()) - seen;
    if (boot.empty() && on_the_wall >= 0) return on_the_wall;  // from before the panel kept both
    return std::max(on_the_wall, steady);
}

}  // namespace

bool session_timeout_enabled() {
    return CONFIG.on("session_timeout_enabled");
}
int session_timeout_min() {
    return int(CONFIG.bounded("session_timeout_min"));
}

bool is_current() {
    const std::string user = session().text("user");
    return accounts::is_web_user(user) && !was_ended(session()) &&
           int_of(session().get("sev")) == int_of(accounts::user_value(user, "sess_epoch"));
}

bool is_idle() {
    return session_timeout_enabled() && seconds_away() > session_timeout_min() * 60;
}

void mark_active() {
    const int64_t pause = std::clamp<int64_t>(session_timeout_min() * 15, 5, 60);
    if (int_of(session().get("seen")) && seconds_away() < pause) return;
    session().set("seen", int64_t(now()));
    session().set("up", int64_t(steady_now()));
    session().set("boot", json(this_boot()));
}

void end_session() {
    const std::string user = session().text("user"), token = csrf_token();
    session().clear();
    if (user.empty()) return;
    try {
        const auto remember = [&](json_object& record) {
            const std::string all = token + " " + text_of(member(record, ENDED));
            record[ENDED] = all.substr(0, MOST_ENDED);
        };
        accounts::change_user(user, remember, Unsaved::counts);
    } catch (...) {
        // On a full disk it has ended until the next start.
        log_exception("could not save the sign-out of user=%s", user);
    }
}

bool was_ended(const Session& session) {
    const std::string token = session.text("_csrf");
    const std::string ended = text_of(accounts::user_value(session.text("user"), ENDED));
    return !token.empty() && ended.find(token) != ended.npos;
}

}  // namespace zarn::web
