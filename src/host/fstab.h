// The datastores' lines in the host's file-system table, their only register. All other lines keep
// their bytes. Whoever writes holds the disks' lock.
#pragma once

#include <string>
#include <vector>

namespace zarn::host {

constexpr const char* DS_MOUNT_OPTS = "defaults,nofail,x-systemd.device-timeout=5s";

// Empty where there is no table; any other failure throws, so that no table is ever replaced by one
// that couldn't be read.
std::vector<std::string> fstab_read();
std::string fstab_entry(const std::string& uuid, const std::string& mount);
void fstab_add(const std::string& uuid, const std::string& mount);  // in place of an older entry
void fstab_remove(const std::string& mount);

}  // namespace zarn::host
