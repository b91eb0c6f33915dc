#include "web/first_steps.h"

#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/embedded.h"
#include "core/texts.h"
#include "platform/crypto.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/pages.h"

namespace zarn::web {

std::string_view terms_text(std::string_view lang) {
    return embedded(lang == "ro" ? "web/templates/TERMS_RO.html" : "web/templates/TERMS_EN.html");
}

const std::string& terms_version() {
    static const std::string version =
        hex(sha256(std::string(terms_text("en")) + std::string(terms_text("ro")))).substr(0, 12);
    return version;
}

Response terms() {
    const std::string user = session().text("user");
    if (request().method == "POST") {
        accounts::change_user(
            user, [](json_object& record) { record["terms_version"] = terms_version(); },
            Unsaved::counts);
        log_info("terms accepted user=%s version=%s", user, terms_version());
        return redirect(url_for("index"));
    }
    const std::string accepted = text_of(accounts::user_value(user, "terms_version"));
    return page("TERMS_PAGE", {{"terms_html", terms_text(current_lang())},
                               {"updated", !accepted.empty() && accepted != terms_version()}});
}

Response change_password() {
    const std::string user = session().text("user");
    if (!truthy(accounts::user_value(user, "must_change_pw"))) {
        if (demo_mode() && accounts::is_admin()) flash(t("demo_pw_locked"), "err");
        return redirect(url_for("settings"));
    }
    const json_object values = {{"forced", true}};
    if (request().method != "POST") return page("CHANGE_PW", values);

    const std::string password = request().form().get("new1");
    auto problem = accounts::password_policy_error(password);
    if (!problem && password != request().form().get("new2")) problem = t("pw_mismatch");
    if (problem) {
        flash(*problem, "err");
        return page("CHANGE_PW", values);
    }
    accounts::set_web_password(user, password, Unsaved::counts);
    log_info("password changed user=%s (forced=%s)", user, true);
    flash(t("pw_changed"));
    return redirect(url_for("index"));
}

}  // namespace zarn::web
