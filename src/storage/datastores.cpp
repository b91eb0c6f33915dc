#include "storage/datastores.h"

#include <mntent.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <memory>

#include "core/constants.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::storage {
namespace {

std::map<std::string, std::string> mount_points() {  // and the device of each
    std::map<std::string, std::string> points;
    std::unique_ptr<FILE, int (*)(FILE*)> table(setmntent("/proc/self/mounts", "re"), endmntent);
    std::vector<char> buffer(8192);
    mntent entry{};
    while (table && getmntent_r(table.get(), &entry, buffer.data(), int(buffer.size())))
        points[entry.mnt_dir] = entry.mnt_fsname;
    return points;
}

int64_t number_of(const Datastore& store) {
    return parse_int(store.name.substr(std::string_view("datastore").size())).value_or(0);
}

}  // namespace

bool is_datastore_name(std::string_view name) {
    return DS_RE.matches(name);
}

bool is_datastore_path(std::string_view path) {
    return parent_path(path) == STORAGE_ROOT && is_datastore_name(base_name(path));
}

std::vector<Datastore> configured_datastores() {
    std::vector<Datastore> stores;
    if (!exists(FSTAB)) return stores;
    const auto mounted = mount_points();
    for (const auto& line : split(read_file(FSTAB), "\n")) {
        const auto fields = split_words(line);
        if (fields.size() < 2 || fields[0].starts_with('#')) continue;
        Datastore store{base_name(fields[1]), fields[1], fields[0]};
        if (!is_datastore_name(store.name)) continue;
        store.mount = real_path(store.mount);  // as the system lists it
        if (parent_path(store.mount) != STORAGE_ROOT) continue;
        const auto disk_there = mounted.find(store.mount);
        store.online = disk_there != mounted.end();
        if (store.online) store.device = disk_there->second;
        struct statvfs disk {};
        if (store.online && statvfs(store.mount.c_str(), &disk) == 0) {
            store.total = disk.f_blocks * disk.f_frsize;
            store.used = (disk.f_blocks - disk.f_bfree) * disk.f_frsize;
        }
        stores.push_back(std::move(store));
    }
    std::stable_sort(stores.begin(), stores.end(), [](const Datastore& a, const Datastore& b) {
        return number_of(a) < number_of(b);
    });
    return stores;
}

}  // namespace zarn::storage
