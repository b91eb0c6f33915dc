#include "web/csrf.h"

#include "platform/crypto.h"
#include "platform/log.h"
#include "platform/router.h"
#include "web/guards.h"
#include "web/hooks.h"

namespace zarn::web {
namespace {

constexpr const char* TOKEN = "_csrf";

bool is_session_token(const std::string& sent) {
    const std::string token = session().text(TOKEN);
    return !token.empty() && same_secret(sent, token);
}

// A multipart body stays unread: upload handlers refuse by the declared length before they take it
// in, so multipart requests send the header.
std::string sent_token() {
    const std::string header = request().headers.get("X-CSRF-Token");
    if (!header.empty() || request().content_type() == "multipart/form-data") return header;
    return request().form().get(TOKEN);
}

bool changes_something() {
    const std::string& method = request().method;
    return method == "POST" || method == "PUT" || method == "PATCH" || method == "DELETE";
}

}  // namespace

std::string csrf_token() {
    if (session().text(TOKEN).empty()) session().set(TOKEN, json(random_token(32)));
    return session().text(TOKEN);
}

void require_get_csrf() {
    const std::string token = request().query.get(TOKEN);
    if (is_session_token(token)) return;
    if (!token.empty() && !session().text("user").empty()) throw Answered{refuse_old_page()};
    fail(400);
}

std::optional<Response> refuse_other_sites() {
    const bool from_elsewhere = request().headers.get("Sec-Fetch-Site") == "cross-site";
    // The browser extension calls from an origin of its own.
    if (!from_elsewhere || !changes_something() || request().path.starts_with("/api/pw/"))
        return {};
    return empty_response(400);
}

std::optional<Response> csrf_protect() {
    if (!changes_something() || waives(request(), NO_TOKEN)) return {};
    const std::string token = sent_token();
    if (is_session_token(token)) return {};
    // From a page whose session has ended since; the browser has heard so from another request.
    const bool was_good = !token.empty() && asks_for_sign_in();
    if (was_good && session().text("user").empty()) return sign_in_again(400);
    log_info("CSRF reject endpoint=%s ip=%s user=%s", request().endpoint, request().remote_addr,
             session().text("user"));
    if (was_good) return refuse_old_page();
    fail(400);
}

}  // namespace zarn::web
