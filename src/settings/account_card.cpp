#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/settings.h"
#include "core/texts.h"
#include "settings/settings_page.h"
#include "web/sign_in.h"

namespace zarn::settings {
namespace {

std::string me() {
    return session().text("user");
}

// People try the administrator's account of a demo, each with the password of the one before.
bool password_is_fixed() {
    return demo_mode() && accounts::is_admin();
}

json_object account_values() {
    return {{"me", me()},
            {"email", accounts::user_value(me(), "email")},
            {"password_is_fixed", password_is_fixed()}};
}

void save_own_email() {
    const std::string address = sent("email");
    if (!accounts::valid_email(address)) throw ValueError("Please enter a valid email address.");
    accounts::change_user(me(), [&](json_object& record) { record["email"] = json(address); });
    flash("Contact email updated.");
}

void save_own_password() {
    if (password_is_fixed()) throw ValueError(t("demo_pw_locked"));
    const Values& form = request().form();
    const std::string wanted = form.get("new1");
    if (const auto why =
            web::refuse_password(me(), form.get("current"), "Current password is incorrect."))
        throw ValueError(*why);
    if (wanted.empty() || wanted != form.get("new2"))
        throw ValueError("New passwords do not match.");
    if (const auto problem = accounts::password_policy_error(wanted)) throw ValueError(*problem);
    accounts::set_web_password(me(), wanted);
    flash("Password updated.");
}

}  // namespace

const Card cards::account{
    .icon = "users",
    .title = "my_account",
    .also = {"change_password", "choose_language"},
    .values = account_values,
    .forms = {{"email", save_own_email}, {"password", save_own_password}},
    .for_everybody = true,
};

}  // namespace zarn::settings
