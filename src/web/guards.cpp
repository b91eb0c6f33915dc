#include "web/guards.h"

#include <algorithm>

#include "accounts/users.h"
#include "core/release.h"
#include "core/texts.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/errors.h"
#include "web/first_steps.h"
#include "web/pages.h"

namespace zarn::web {
namespace {

// For the page's scripts, whatever they asked for.
Response with_notice(Response response) {
    response.headers.set("X-Signed-Out", "1");
    return response;
}

}  // namespace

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

// Browsers read "//x" and "/\x" as another site, and drop control characters before they look.
bool is_own_path(const std::string& path) {
    return path.starts_with('/') && !path.starts_with("//") &&
           std::ranges::none_of(path,
                                [](unsigned char c) { return c == '\\' || c < 0x20 || c == 0x7f; });
}

std::string page_before() {
    const std::string referrer = request().headers.get("Referer"), root = request().root_url();
    const std::string path = referrer.starts_with(root) ? referrer.substr(root.size() - 1) : "";
    return is_own_path(path) ? path : url_for("index");
}

// Links for guests, links of mails and the sign-in page itself serve anybody.
bool asks_for_sign_in() {
    const std::string& endpoint = request().endpoint;
    return endpoint.empty() || has_gate(endpoint, login_required) ||
           has_gate(endpoint, admin_required);
}

Response sign_in_again(int status) {
    Response response;
    if (wants_json()) {
        response =
            json_response({{"ok", false}, {"error", t("err_401_t")}, {"code", status}}, status);
    } else {
        flash(t("err_401_m"), "err");
        response = page("LOGIN", {{"back", url_for("login", {{"next", page_before()}})}}, status);
    }
    return with_notice(std::move(response));
}

Response refuse_old_page() {
    return with_notice(show_error(400, t("err_401_t"), t("err_old_page")));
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
