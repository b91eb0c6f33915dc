#include "reports/dashboard.h"

#include "accounts/quota.h"
#include "accounts/quota_mail.h"
#include "accounts/sizes.h"
#include "core/show.h"
#include "web/guards.h"
#include "web/language.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::reports {
namespace {

std::string or_dash(const json& text) {
    return text_of(text).empty() ? "—" : text_of(text);
}

// The user's own last sign-ins, newest first.
json_array my_sign_ins(const std::string& user) {
    constexpr size_t SHOWN = 8;
    const json_array log = web::load_login_log();
    json_array rows;
    for (auto event = log.rbegin(); event != log.rend() && rows.size() < SHOWN; ++event)
        if (text_of(event->at("user")) == user && !web::is_local_ip(text_of(event->at("ip"))))
            rows.push_back({{"ts", fmt_ts(event->at("ts"))},
                            {"ip", or_dash(event->at("ip"))},
                            {"device", or_dash(event->at("device"))}});
    return rows;
}

json_array names_of(const std::vector<std::string>& names) {
    json_array list;
    for (const auto& name : names) list.push_back(json(name));
    return list;
}

}  // namespace

Response index() {
    const std::string me = session().text("user");
    const bool admin = web::is_admin();
    // Whoever has just made room gets access back with this very view.
    const auto quota = admin ? std::nullopt : accounts::quota_on_view(me);
    const bool suspended = quota && quota->suspended;
    const accounts::Owners owners;
    return web::page(
        "DASH", {{"users", accounts::list_ftp_users(owners)},
                 {"folders", accounts::list_folders(owners)},
                 {"folder_tree", accounts::list_folder_tree()},
                 {"mount", accounts::storage_usage("", me)},
                 {"mylog", my_sign_ins(me)},
                 {"ftp_suspended", suspended},
                 {"quota_line", suspended ? accounts::quota_line(*quota, web::current_lang()) : ""},
                 {"vault_alert", admin ? names_of(accounts::quota_vault_alert()) : json_array()},
                 {"grace_days", accounts::quota_grace_days()}});
}

}  // namespace zarn::reports
