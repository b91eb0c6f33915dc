#include "storage/quota_mail.h"

#include <cmath>

#include "accounts/links.h"
#include "accounts/mail.h"
#include "accounts/users.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace zarn::storage {

namespace {

constexpr double THROTTLE = 3600;

// Marks a mail as sent now, unless one of its kind went out within the hour.
bool take_turn(const std::string& key) {
    return save_config([&](json_object& settings) {
        json& times = settings["quota_mail_at"];
        if (!times.is_object()) times = json_object();
        // A clock that was set back leaves times in the future: those hold nothing up.
        if (std::abs(now() - real_of(member(times, key))) < THROTTLE) return false;
        times.get_object()[key] = now();
        return true;
    });
}

void forget_turn(const std::string& key) {
    save_config([&](json_object& settings) {
        if (json* times = settings.if_contains("quota_mail_at"); times && times->is_object())
            remove_member(times->get_object(), key);
    });
}

void send(const std::string& tenant, const std::string& email, bool suspended,
          const std::string& key) {
    const std::string lang = user_lang(tenant);
    const QuotaStatus status = tenant_quota_status(tenant);
    std::vector<std::string> paragraphs;
    if (suspended)
        paragraphs = {t_in("ftp_susp_backups", lang), quota_line(status, lang),
                      t_in("ftp_susp_howto", lang)};
    else
        paragraphs = {
            fill(t_in("ftp_rest_body", lang),
                 {{"used", status.used_h}, {"cap", status.cap_h.empty() ? "—" : status.cap_h}})};
    std::erase(paragraphs, "");  // there is no line without a quota
    const accounts::MailBody body = accounts::branded_email(
        t_in(suspended ? "ftp_susp_head" : "ftp_rest_head", lang), paragraphs,
        accounts::MailButton{"Sign in", accounts::mail_url("login")});
    const accounts::MailResult result = accounts::send_mail(
        email, t_in(suspended ? "ftp_susp_mail_subj" : "ftp_rest_mail_subj", lang), body);
    if (!result.ok) forget_turn(key);
    log_info("quota mail to %s (%s): %s", tenant, suspended ? "suspended" : "restored",
             result.detail);
}

}  // namespace

std::string quota_line(const QuotaStatus& status, const std::string& lang) {
    if (!status.cap) return "";
    return fill(t_in("ftp_susp_usage", lang), {{"used", status.used_h}, {"cap", status.cap_h}}) +
           (status.many ? " " + t_in("quota_many_note", lang) : "");
}

void forget_quota_mails(const std::string& tenant) {
    for (const char* kind : {"|susp", "|rest"}) forget_turn(tenant + kind);
}

void notify_quota(const std::string& tenant, bool suspended) {
    const std::string email = text_of(accounts::user_value(tenant, "email"));
    if (email.empty() || !accounts::mail_configured()) return;
    const std::string kind = suspended ? "susp" : "rest", key = tenant + "|" + kind;
    if (!take_turn(key)) {
        log_info("quota mail to %s (%s) suppressed: sent less than an hour ago", tenant, kind);
        return;
    }
    start_thread("quota-mail", [=] {
        try {
            send(tenant, email, suspended, key);
        } catch (const std::exception& error) {
            log_warning("quota mail to %s failed: %s", tenant, error);
        }
    });
}

}  // namespace zarn::storage
