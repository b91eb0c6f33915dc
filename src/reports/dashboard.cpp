#include "reports/dashboard.h"
#include "accounts/ftp_service.h"
#include "accounts/users.h"

#include "core/show.h"
#include "core/texts.h"
#include "host/certificates.h"
#include "reports/figures.h"
#include "storage/datastores.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/quota_mail.h"
#include "storage/sizes.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::reports {
namespace {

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

using Names = std::vector<std::string>;

json_array names_of(const Names& names) {
    json_array list;
    for (const auto& name : names) list.push_back(json(name));
    return list;
}

}  // namespace

Response index() {
    const std::string me = session().text("user");
    const bool admin = accounts::is_admin();
    // Whoever has just made room gets access back with this very view.
    const auto quota =
        admin ? std::nullopt : storage::apply_quota_enforcement(me, storage::A_MOMENT);
    const bool suspended = quota && quota->suspended;
    const storage::Owners owners;
    return web::page(
        "DASH", {{"users", storage::list_ftp_users(owners)},
                 {"folders", storage::list_folders(owners)},
                 {"MOST_FOLDERS", storage::MOST_FOLDERS},
                 {"folder_tree", storage::list_folder_tree()},
                 {"mount", storage::storage_usage(storage::jail_root(), me)},
                 {"missing_disks", names_of(admin ? storage::missing_places() : Names())},
                 {"linked_homes", names_of(admin ? storage::linked_homes() : Names())},
                 {"closed_disks", names_of(admin ? storage::read_only_disks() : Names())},
                 {"full_disks", names_of(admin ? storage::disks_without_places() : Names())},
                 {"ftp_down", admin && !accounts::ftp_is_running()},
                 {"old_cert", admin && !host::visitors_get_stored_cert()},
                 {"away", !admin && storage::is_away(storage::jail_root())},
                 {"mylog", my_sign_ins(me)},
                 {"ftp_suspended", suspended},
                 {"quota_line", suspended ? storage::quota_line(*quota, current_lang()) : ""},
                 {"vault_alert", admin ? names_of(storage::quota_vault_alert()) : json_array()},
                 {"grace_days", storage::quota_grace_days()}});
}

}  // namespace zarn::reports
