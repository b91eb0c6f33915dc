// The drives of the host, and turning them into datastores. Only on the appliance itself, as root
// and with the storage at its own place; elsewhere drives are only looked at.
#pragma once

#include <string>
#include <vector>

#include "platform/http.h"

namespace zarn::host {

struct Disk {
    std::string path;  // "/dev/sdb", which can be another drive tomorrow
    std::string id;    // another one as soon as anything about the drive or on it has changed
    uint64_t size = 0;
    std::string model, tran;  // "" when unknown; "SATA"
    bool removable = false, readonly = false;
    // "system"
    // "datastore"
    // "busy": in use elsewhere
    // "unmounted": the host's file-system table has a `place` for it
    // "part": of a RAID or the like that isn't running, perhaps of the one missing at `place`
    // "data": holds something else
    // "available"
    std::string status;
    std::string datastore;  // its name, where it is one
    std::string place;
    std::string content;       // "ext4 datastore1, swap": kinds and labels; "" when unknown
    std::string twin;          // the drive that holds a copy of this one, or the original
    std::string former_entry;  // of a datastore that the host doesn't know: its line of the table
};
std::vector<Disk> list_block_disks();                    // whole drives
std::string first_partition(const std::string& device);  // "/dev/sdb1"; "" when none shows

bool datastores_enabled();
// These refuse with a ValueError. The first two return what to tell the user.
//
// Erases a drive and mounts it as the next datastore. With `id` only if it is still that one.
std::string add_datastore(const std::string& device, const std::string& id = "");
// Its data stays. With `spec`, as the host's table has it, only if it is still that drive.
std::string remove_datastore(const std::string& name, const std::string& spec = "");
void mount_returned_disks();  // those that the host should have mounted by itself
// Guards the mount points of missing drives, so that nothing is written to the system's own disk.
void reconcile_datastores_boot();
// FTP knows of no missing disk. Where the storage has moved to one of its own, backups would go to the
// older copy below its mount point, and be hidden as soon as it is back. So meanwhile only root gets in
// there.
void guard_storage();
void start_storage_guard();  // a look every few seconds

Response disks();         // GET /disks
Response disks_rescan();  // POST /disks/rescan
Response disks_add();     // POST /disks/add
Response disks_remove();  // POST /disks/remove

}  // namespace zarn::host
