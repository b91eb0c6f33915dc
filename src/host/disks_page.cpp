#include <functional>
#include <set>

#include "core/show.h"
#include "core/texts.h"
#include "host/disks.h"
#include "host/privileged.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::host {
namespace {

using web::sent;

using std::chrono::seconds;

// Makes a drive that was plugged in show up; returns how many adapters were asked.
size_t rescan_disk_buses() {
    std::string script;
    size_t adapters = 0;
    const std::string all = "/sys/class/scsi_host";
    if (is_folder(all))
        for (const Entry& host : list_folder(real_path(all))) {
            script += format("echo '- - -' > '%s/%s/scan' 2>/dev/null; ", all, host.name);
            adapters++;
        }
    if (adapters)
        disk_priv({"sh", "-c", script + "udevadm settle"}, "", seconds(30));
    else
        run({"udevadm", "settle"}, {.timeout = seconds(15)});
    return adapters;
}

Response back_with(const std::function<std::string()>& work) {
    try {
        flash(work());
    } catch (const ValueError& refusal) {
        flash(refusal.what(), "err");
    }
    return redirect(url_for("disks"));
}

}  // namespace

Response disks() {
    json_array drives, stores;
    std::set<std::string> unmounted;
    for (const Disk& disk : list_block_disks()) {
        if (disk.status == "unmounted") unmounted.insert(disk.place);
        drives.push_back({{"path", disk.path},
                          {"id", disk.id},
                          {"size_h", human(disk.size)},
                          {"model", disk.model.empty() ? "—" : disk.model},
                          {"tran", disk.tran},
                          {"removable", disk.removable},
                          {"readonly", disk.readonly},
                          {"status", disk.status},
                          {"datastore", disk.datastore},
                          {"place", disk.place},
                          {"content", disk.content},
                          {"twin", disk.twin},
                          {"former_entry", disk.former_entry}});
    }
    for (const auto& store : storage::configured_datastores())
        stores.push_back(
            {{"name", store.name},
             {"accounts", join(storage::Owners().accounts_under(store.mount), ", ")},
             {"mount", store.mount},
             {"spec", store.spec},
             {"device", store.device.empty() ? store.spec : store.device},
             {"online", store.online},
             {"readonly", store.online && is_on_read_only_disk(store.mount)},
             {"there", unmounted.contains(store.mount)},
             {"used_h", human(store.used)},
             {"total_h", human(store.total)},
             {"pct", store.total ? 100.0 * double(store.used) / double(store.total) : 0.0}});
    return web::page(
        "DISKS", {{"disks", drives}, {"datastores", stores}, {"enabled", datastores_enabled()}});
}

Response disks_rescan() {
    if (!datastores_enabled()) return redirect(url_for("disks"));
    return back_with([] {
        log_info("disks: rescanned %d bus(es)", rescan_disk_buses());
        mount_returned_disks();
        return t("disks_rescanned");
    });
}

Response disks_add() {
    return back_with([] { return add_datastore(sent("dev"), sent("id")); });
}

Response disks_remove() {
    return back_with([] { return remove_datastore(sent("name"), sent("spec")); });
}

}  // namespace zarn::host
