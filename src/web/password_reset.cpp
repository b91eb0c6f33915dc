#include "web/password_reset.h"

#include "accounts/links.h"
#include "accounts/mail.h"
#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/threads.h"
#include "web/lockout.h"
#include "web/login_log.h"
#include "web/pages.h"
#include "web/sign_in.h"

namespace zarn::web {
namespace {

void send_reset_mail(const std::string& user, const std::string& email) {
    const std::string link =
        accounts::mail_url("reset_web", {{"token", accounts::make_reset_token(user)}});
    accounts::send_mail(
        email, "Reset your ZarnStorage password",
        accounts::branded_email(
            "Reset your password",
            {"Hello " + user + ",",
             "A password reset was requested for your ZarnStorage account. Click the button below "
             "to choose a new password. This link is valid for 1 hour.",
             "If you didn't request this, you can safely ignore this email."},
            accounts::MailButton{"Reset password", link}));
}

// On a thread of its own, or the mail server's delay would tell that there is such a user. It sees
// the host that the user came by, for the link.
void mail_in_background(const std::string& user, const std::string& email) {
    start_thread("reset-mail",
                 [=, head = RequestHead{.scheme = request().scheme, .host = request().host}] {
                     Request context(head);
                     const RequestScope scope(context);
                     send_reset_mail(user, email);
                 });
}

Response invalid_link() {
    flash("That reset link is invalid or has expired.", "err");
    return redirect(url_for("login"));
}

Response try_again(const std::string& user, const std::string& problem) {
    flash(problem, "err");
    return redirect(url_for("reset_web", {{"token", accounts::make_reset_token(user)}}));
}

}  // namespace

Response forgot() {
    if (!session().text("user").empty()) return redirect(url_for("index"));
    if (request().method != "POST")
        return page("FORGOT", {{"sends_mail", accounts::mail_configured()}});

    const std::string user = typed_username(), ip = client_ip();
    if (const int wait =
            sign_ins().admit({"forgot-ip:" + client_network(), "forgot-user:" + user})) {
        log_info("forgot THROTTLED ip=%s user=%r wait=%ss", ip, user, wait);
        flash("Too many reset requests. Please wait a few minutes and try again.", "err");
        return redirect(url_for("login"));
    }
    const std::string email = text_of(accounts::user_value(user, "email"));
    if (!email.empty() && accounts::mail_configured()) mail_in_background(user, email);
    flash("If that account exists and has an email on file, a reset link has been sent.");
    return redirect(url_for("login"));
}

Response reset_web(const std::string& token) {
    const bool posted = request().method == "POST";
    const auto user = posted ? accounts::pop_reset_token(token) : accounts::reset_token_user(token);
    if (!user || !accounts::is_web_user(*user)) return invalid_link();
    if (!posted) return page("RESETPW", {{"token", token}, {"who", *user}});

    if (demo_mode() && text_of(accounts::user_value(*user, "role")) == "admin") {
        flash(t("demo_pw_locked"), "err");
        return redirect(url_for("login"));
    }
    const std::string password = request().form().get("new1");
    if (password.empty() || password != request().form().get("new2"))
        return try_again(*user, "Passwords did not match.");
    if (const auto problem = accounts::password_policy_error(password))
        return try_again(*user, *problem);
    accounts::set_web_password(*user, password);
    Claim("", *user).succeeded();  // what he tried before he asked for it keeps him out no longer
    flash("Your password has been reset. Please sign in.");
    return redirect(url_for("login"));
}

}  // namespace zarn::web
