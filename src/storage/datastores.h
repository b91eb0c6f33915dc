// Datastores: further disks, mounted at the top of the storage as "datastore1", "datastore2" and so
// on. The host's file-system table is their only register.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zarn::storage {

struct Datastore {
    std::string name;
    std::string mount;
    std::string spec;     // "UUID=..."
    bool online = false;  // its disk is mounted right now
    std::string device;   // "/dev/sdb1" then
    uint64_t total = 0, used = 0;
};
std::vector<Datastore> configured_datastores();  // by number
bool is_datastore_name(std::string_view name);
bool is_datastore_path(std::string_view path);  // where one is mounted, or could be

}  // namespace zarn::storage
