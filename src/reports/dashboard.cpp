#include "reports/dashboard.h"
#include "accounts/ftp_service.h"
#include "accounts/users.h"

#include "core/constants.h"
#include "core/texts.h"
#include "host/certificates.h"
#include "reports/figures.h"
#include "storage/datastores.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/quota_mail.h"
#include "storage/sizes.h"
#include "web/pages.h"

namespace zarn::reports {

Response index() {
    const std::string me = session().text("user");
    const bool admin = accounts::is_admin();
    // Whoever has just made room gets access back with this very view.
    const auto quota =
        admin ? std::nullopt : storage::apply_quota_enforcement(me, storage::A_MOMENT);
    const bool suspended = quota && quota->suspended;
    const storage::Owners owners;
    const auto for_admin = [&](std::vector<std::string> (*names)()) {
        return admin ? boost::json::value_from(names()) : json_array();
    };
    return web::page("DASH",
                     {{"users", storage::list_ftp_users(owners)},
                      {"folders", storage::list_folders(owners)},
                      {"MOST_FOLDERS", storage::MOST_FOLDERS},
                      {"folder_tree", storage::list_folder_tree()},
                      {"mount", storage::storage_usage(storage::jail_root(), me)},
                      {"missing_disks", for_admin(storage::missing_places)},
                      {"linked_homes", for_admin(storage::linked_homes)},
                      {"closed_disks", for_admin(storage::read_only_disks)},
                      {"full_disks", for_admin(storage::disks_without_places)},
                      {"ftp_down", admin && !accounts::ftp_is_running()},
                      {"old_cert", admin && !host::visitors_get_stored_cert()},
                      {"away", !admin && storage::is_away(storage::jail_root())},
                      {"mylog", newest_visits(LOGIN_LOG_MAX, me, 8)},
                      {"ftp_suspended", suspended},
                      {"quota_line", suspended ? storage::quota_line(*quota, current_lang()) : ""},
                      {"vault_alert", for_admin(storage::quota_vault_alert)},
                      {"grace_days", storage::quota_grace_days()}});
}

}  // namespace zarn::reports
