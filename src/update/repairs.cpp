/*
 * Works through a fixed table of repairs on a background job and stores the id of each one that
 * returns without throwing. finalize_update() comes after the whole table, even when some repairs
 * have failed.
 */
#include "update/repairs.h"

#include <algorithm>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/log.h"
#include "storage/datastores.h"
#include "update/rollback_point.h"

namespace zarn::update {
namespace {

const std::vector<Repair>& all_repairs() {  // in the order in which they run
    static const std::vector<Repair> repairs = {
        {"2.43-vault-quota-notice", repair_vault_quota_notice},
        {"2.43-tenant-groups", repair_tenant_groups},
        {"2.55-small-files", repair_small_files},
    };
    return repairs;
}

void remember(const std::string& id) {
    save_config([&](json_object& all) {
        json& done = all["repairs_done"];
        // A setting that is missing or is no list begins as an empty one.
        if (!done.is_array()) done = json_array();
        done.get_array().push_back(json(id));
    });
}

}  // namespace

void run_pending_repairs(const std::vector<Repair>& repairs) {
    for (const Repair& repair : repairs) {
        if (std::ranges::count(texts_in(CONFIG.get("repairs_done")), repair.id)) continue;
        try {
            repair.run();
        } catch (const std::exception& error) {
            log_warning("repair %s failed (will retry next boot): %s", repair.id, error);
            // The later repairs still run, so none may count on an earlier one having succeeded.
            continue;
        }
        log_warning("repair %s: done", repair.id);
        // Stored after each repair and not at the end, so a power cut costs at most the one under
        // way.
        remember(repair.id);
    }
}

void start_boot_repairs() {
    storage::do_with_disks("boot-repairs", {[] {
                               storage::require_disk(STORAGE_ROOT);
                               run_pending_repairs(all_repairs());
                               finalize_update();
                           }});
}

}  // namespace zarn::update
