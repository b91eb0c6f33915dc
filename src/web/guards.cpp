#include "web/guards.h"

#include "accounts/users.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/terms.h"

namespace zarn::web {

bool session_timeout_enabled() {
    return CONFIG.on("session_timeout_enabled");
}

bool update_gate_deferred() {
    const std::string user = session().text("user");
    if (user.empty()) return false;
    const json_object record = accounts::web_user(user);
    return truthy(member(record, "must_change_pw")) ||
           text_of(member(record, "terms_version")) != terms_version();
}

// As a link again: a "?" or "%" in a folder's name is a part of it.
Response to_sign_in() {
    return redirect(url_for("login", {{"next", percent_encode(request().path, "/")}}));
}

std::optional<Response> login_required() {
    if (!session().text("user").empty()) return {};
    return to_sign_in();
}

std::optional<Response> admin_required() {
    if (auto sign_in = login_required()) return sign_in;
    if (!accounts::is_admin()) fail(403);
    return {};
}

std::optional<Response> block_if_stale() {
    if (accounts::is_admin() && update_mandatory()) fail(409);
    return {};
}

}  // namespace zarn::web
