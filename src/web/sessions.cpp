#include "web/sessions.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "accounts/users.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "web/csrf.h"

namespace zarn::web {
namespace {

// Longer than an answer takes that may still set a cookie, with its way to the browser.
constexpr double REMEMBERED = 3600;

struct Ended {
    std::mutex lock;
    std::map<std::string, double> since;  // by the session's token
};
Ended& ended() {
    static Ended& all = *new Ended;
    return all;
}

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
    if (!session().text("user").empty()) {
        const double time = steady_now();
        Ended& all = ended();
        std::lock_guard guard(all.lock);
        std::erase_if(all.since, [&](auto& item) { return time - item.second > REMEMBERED; });
        all.since[csrf_token()] = time;
    }
    session().clear();
}

bool was_ended(const Session& session) {
    Ended& all = ended();
    std::lock_guard guard(all.lock);
    const auto found = all.since.find(session.text("_csrf"));
    return found != all.since.end() && steady_now() - found->second <= REMEMBERED;
}

}  // namespace zarn::web
