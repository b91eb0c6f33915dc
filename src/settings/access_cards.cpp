#include "accounts/ftp_service.h"
#include "accounts/users.h"
#include "core/app_log.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"
#include "settings/settings_page.h"
#include "storage/quota.h"
#include "web/sessions.h"

namespace zarn::settings {
namespace {

json_object sign_out_values() {
    return {{"on", web::session_timeout_enabled()}, {"minutes", web::session_timeout_min()}};
}

void save_sign_out() {
    const bool on = ticked("session_timeout_enable");
    const auto minutes = int64_t(sent_number("session_timeout_min"));
    save_config({{"session_timeout_enabled", on}, {"session_timeout_min", minutes}});
    log_warning("session idle timeout %s (%d min) by %s", on ? "ENABLED" : "DISABLED", minutes,
                session().text("user"));
    flash(t("sesto_saved"));
}

json_object ftp_encryption_values() {
    return {{"plain", CONFIG.on("allow_plain_ftp")}};
}

void save_ftp_encryption() {
    const bool plain = ticked("allow_plain_ftp");
    const json former = CONFIG.get("allow_plain_ftp");
    save_config({{"allow_plain_ftp", plain}});
    const auto change = accounts::set_ftp_tls_required(!plain);
    if (!change.written) save_config({{"allow_plain_ftp", former}});
    flash(change.message, change.in_force ? "ok" : "err");
}

json_object quota_grace_values() {
    return {{"days", storage::quota_grace_days()}};
}

void save_quota_grace() {
    const auto days = int64_t(sent_number("quota_grace_days"));
    const json listed = CONFIG.get("quota_vault_notice");
    std::vector<std::string> affected;  // over their quota only since vaults count
    save_config([&](json_object& all) {
        all["quota_grace_days"] = days;
        if (days == 0 || !listed.is_array()) return;
        for (const json& name : listed.get_array()) {
            json_object* record = accounts::record_in(all, text_of(name));
            if (!record) continue;
            (*record)["quota_grace_until"] = now() + double(days) * 86400;
            affected.push_back(text_of(name));
        }
    });
    for (const std::string& name : affected)
        storage::apply_quota_enforcement(name, storage::A_MOMENT);
    flash(t("qgrace_saved") +
          (affected.empty() ? ""
                            : fill(t("qgrace_applied"), {{"n", std::to_string(affected.size())}})));
}

json_object logging_values() {
    return {{"on", CONFIG.on("logging_enabled")}};
}

void save_logging() {
    const bool on = ticked("logging_enable");
    save_config({{"logging_enabled", on}});
    apply_logging_state();
    flash(t(on ? "log_saved_on" : "log_saved_off"));
}

}  // namespace

const Card cards::sign_out{
    .icon = "shield",
    .title = "sesto_title",
    .values = sign_out_values,
    .forms = {{"session_timeout", save_sign_out}},
};
const Card cards::ftp{
    .icon = "key",
    .title = "ftp_tls_title",
    .values = ftp_encryption_values,
    .forms = {{"ftptls", save_ftp_encryption}},
};
const Card cards::quotagrace{
    .icon = "cpu",
    .title = "qgrace_title",
    .values = quota_grace_values,
    .forms = {{"quotagrace", save_quota_grace}},
};
const Card cards::logging{
    .icon = "terminal",
    .title = "log_title",
    .values = logging_values,
    .forms = {{"logging", save_logging}},
};

}  // namespace zarn::settings
