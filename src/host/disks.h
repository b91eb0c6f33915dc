// The drives of the host, and turning them into datastores. Only on the appliance itself, as root
// and with the storage at its own place; elsewhere drives are only looked at.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/http.h"

namespace zarn::host {

struct Disk {
    std::string path;  // "/dev/sdb"
    uint64_t size = 0;
    std::string model, tran;  // "" when unknown; "SATA"
    bool removable = false, readonly = false;
    // "system", "datastore", "busy" (mounted elsewhere), "data" (holds something), "available"
    std::string status;
    std::string datastore;  // its name, where it is one
};
std::vector<Disk> list_block_disks();                    // whole drives
std::string first_partition(const std::string& device);  // "/dev/sdb1"; "" when none shows

bool datastores_enabled();
// Erases a drive and mounts it as the next datastore. True or false, and what to tell the user.
std::pair<bool, std::string> add_datastore(const std::string& device);
std::pair<bool, std::string> remove_datastore(const std::string& name);  // its data stays
// Guards the mount points of missing drives, so that nothing is written to the system's own disk.
void reconcile_datastores_boot();

Response disks();         // GET /disks
Response disks_rescan();  // POST /disks/rescan
Response disks_add();     // POST /disks/add
Response disks_remove();  // POST /disks/remove

}  // namespace zarn::host
