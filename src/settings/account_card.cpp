#include "accounts/passwords.h"
#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/settings.h"
#include "core/texts.h"
#include "settings/settings_page.h"
#include "web/guards.h"

namespace zarn::settings {
namespace {

std::string me() {
    return session().text("user");
}

// People try the administrator's account of a demo, each with the password of the one before.
bool password_is_fixed() {
    return demo_mode() && accounts::is_admin();
}

std::string why_not(const std::string& current, const std::string& wanted,
                    const std::string& repeated) {
    if (!accounts::check_pw(text_of(accounts::user_value(me(), "hash")), current))
        return "Current password is incorrect.";
    if (wanted.empty() || wanted != repeated) return "New passwords do not match.";
    return accounts::password_policy_error(wanted).value_or("");
}

json_object account_values() {
    return {{"me", me()},
            {"email", accounts::user_value(me(), "email")},
            {"password_is_fixed", password_is_fixed()}};
}

void save_own_email() {
    const std::string address = sent("email");
    if (!accounts::valid_email(address)) return flash("Please enter a valid email address.", "err");
    accounts::change_user(me(), [&](json_object& record) { record["email"] = json(address); });
    flash("Contact email updated.");
}

void save_own_password() {
    if (password_is_fixed()) return flash(t("demo_pw_locked"), "err");
    const Values& form = request().form();
    const std::string wanted = form.get("new1");
    const std::string refusal = why_not(form.get("current"), wanted, form.get("new2"));
    if (!refusal.empty()) return flash(refusal, "err");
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
