#include "host/disks.h"

#include "core/constants.h"
#include "platform/files.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr TextSet SYSTEM_MOUNTS{"/", "/boot", "/boot/efi", "/var", "/usr", "/home", "[SWAP]"};

// The devices that lsblk names: each an object, with `children` for partitions and what lies in
// them. Empty when it can't tell.
json_array block_devices(const std::vector<std::string>& command) {
    if (find_program(command[0]).empty()) return {};
    try {
        const auto result = run(command, {.timeout = std::chrono::seconds(10)});
        if (!result.ok()) return {};
        const json listing = parse_json(result.out);
        const json& devices = member(listing, "blockdevices");
        return devices.is_array() ? devices.get_array() : json_array();
    } catch (const ValueError&) {
        return {};
    } catch (const TimeoutError& error) {  // a dying drive: its datastore can still be detached
        log_warning("disks: %s", error);
        return {};
    }
}

void add_mount_points(const json& device, std::vector<std::string>& found) {
    if (const std::string mount = text_of(member(device, "mountpoint")); !mount.empty())
        found.push_back(mount);
    if (const json& children = member(device, "children"); children.is_array())
        for (const json& child : children.get_array()) add_mount_points(child, found);
}

void set_status(Disk& disk, const json& device) {
    std::vector<std::string> mounts;
    add_mount_points(device, mounts);
    const std::string content = text_of(member(device, "fstype"));
    bool system = content == "swap";
    for (const std::string& mount : mounts) {
        system |= SYSTEM_MOUNTS.contains(mount);
        if (disk.datastore.empty() && mount.starts_with(join_path(STORAGE_ROOT, "datastore")))
            disk.datastore = base_name(mount);
    }
    if (system) disk.datastore.clear();
    disk.status = system                                                   ? "system"
                  : !disk.datastore.empty()                                ? "datastore"
                  : !mounts.empty()                                        ? "busy"
                  : truthy(member(device, "children")) || !content.empty() ? "data"
                                                                           : "available";
}

}  // namespace

std::vector<Disk> list_block_disks() {
    std::vector<Disk> disks;
    for (const json& device : block_devices({"lsblk", "-J", "-b", "-o",
                                             "NAME,PATH,TYPE,SIZE,MODEL,MOUNTPOINT,FSTYPE,RM,RO,"
                                             "TRAN"})) {
        const std::string name = text_of(member(device, "name"));
        if (text_of(member(device, "type")) != "disk") continue;
        if (name.starts_with("loop") || name.starts_with("zram") || name.starts_with("sr") ||
            name.starts_with("ram"))
            continue;
        const json& size = member(device, "size");
        std::string tran = text_of(member(device, "tran"));
        for (char& c : tran) c = char(toupper(c));
        Disk disk{.path = text_of(member(device, "path")),
                  .size = uint64_t(size.is_string() ? parse_int(text_of(size)).value_or(0)
                                                    : int_of(size)),
                  .model = trim(text_of(member(device, "model"))),
                  .tran = tran,
                  .removable = truthy(member(device, "rm")),
                  .readonly = truthy(member(device, "ro"))};
        if (disk.path.empty()) disk.path = "/dev/" + name;
        set_status(disk, device);
        disks.push_back(std::move(disk));
    }
    return disks;
}

std::string first_partition(const std::string& device) {
    // Without names in it the listing is flat.
    for (const json& part : block_devices({"lsblk", "-J", "-b", "-o", "PATH,TYPE", device}))
        if (text_of(member(part, "type")) == "part") return text_of(member(part, "path"));
    const std::string guess = device + (isdigit(device.back()) ? "p1" : "1");
    return exists(guess) ? guess : "";
}

}  // namespace zarn::host
