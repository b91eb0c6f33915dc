#include "host/disks.h"

#include <algorithm>
#include <set>

#include "core/constants.h"
#include "host/fstab.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/datastores.h"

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

// The drive itself, its partitions, and what lies in them.
void add_devices(const json& device, std::vector<const json*>& found) {
    found.push_back(&device);
    if (const json& children = member(device, "children"); children.is_array())
        for (const json& child : children.get_array()) add_devices(child, found);
}

std::vector<const json*> devices_of(const json& drive) {
    std::vector<const json*> found;
    add_devices(drive, found);
    return found;
}

// The path of what the host's table calls UUID=... or LABEL=...; unchanged when it isn't there.
std::string device_named(const std::string& name) {
    if (name.starts_with('/')) return real_path(name);
    if (name.find('=') == name.npos) return name;  // of the network, or of the system itself
    const auto found = run({"findfs", name}, {.timeout = std::chrono::seconds(10)});
    return found.ok() ? real_path(trim(found.out)) : name;
}

// Such as "/dev/sdb1 /media/usb0 auto noauto", which Debian's installer leaves: whatever is plugged in gets
// that letter. The names of RAID sets are their own.
bool is_for_any_drive(const storage::Mount& entry) {
    const std::string& name = entry.device;
    return !entry.automatic && is_within(entry.point, "/media") && parent_path(name) == "/dev" &&
           !name.starts_with("/dev/md");
}

bool is_on(const json& drive, const std::string& name) {
    return std::ranges::any_of(devices_of(drive), [&](const json* device) {
        return real_path(text_of(member(*device, "path"))) == name;
    });
}

// Holds a piece of something larger that isn't running, so that nobody sees what is on it.
bool is_idle_part(const json& drive) {
    return std::ranges::any_of(devices_of(drive), [](const json* device) {
        const std::string content = text_of(member(*device, "fstype"));
        return (content.ends_with("_member") || content == "crypto_LUKS") &&
               !truthy(member(*device, "children"));
    });
}

// What the host's table would mount from a drive that shows nowhere.
std::string missing_place(const json_array& drives, const std::vector<storage::Mount>& table) {
    for (const storage::Mount& entry : table) {
        if (entry.of_a_drive() && !entry.mounted && !entry.point.empty() &&
            std::ranges::none_of(drives,
                                 [&](const json& drive) { return is_on(drive, entry.device); }))
            return entry.point;
    }
    return "";
}

// The other drive that has a file system of the same identity; "" for none.
std::string twin_of(const json& device, const json_array& drives) {
    for (const json& drive : drives)
        for (const json* other : devices_of(drive))
            if (other != &device && member(*other, "uuid") == member(device, "uuid"))
                return text_of(member(drive, "path"));
    return "";
}

// Whoever may erase a drive reads what is on it. The datastores of a host that was set up anew are such
// drives, too.
void set_content(Disk& disk, const json& drive, const json_array& drives,
                 const std::vector<storage::Mount>& table) {
    std::vector<std::string> found;
    for (const json* device : devices_of(drive)) {
        const std::string kind = text_of(member(*device, "fstype")),
                          label = text_of(member(*device, "label"));
        if (!kind.empty()) found.push_back(trim(kind + " " + label));
        const std::string mount = join_path(STORAGE_ROOT, label);
        if (kind == "ext4" && disk.twin.empty()) disk.twin = twin_of(*device, drives);
        if (kind == "ext4" && storage::is_datastore_name(label) &&
            std::ranges::none_of(table, [&](auto& entry) { return entry.point == mount; }))
            disk.former_entry = fstab_entry(text_of(member(*device, "uuid")), mount);
    }
    disk.content = join(found, ", ");
}

void set_status(Disk& disk, const json& drive, const json_array& drives,
                const std::vector<storage::Mount>& table) {
    const std::string content = text_of(member(drive, "fstype"));
    bool system = content == "swap", mounted = false;
    for (const json* device : devices_of(drive)) {
        const std::string mount = text_of(member(*device, "mountpoint"));
        system |= SYSTEM_MOUNTS.contains(mount);
        mounted |= !mount.empty();
        if (disk.datastore.empty() && mount.starts_with(join_path(STORAGE_ROOT, "datastore")))
            disk.datastore = base_name(mount);
    }
    const auto named = std::ranges::find_if(
        table, [&](const storage::Mount& entry) { return is_on(drive, entry.device); });
    if (named != table.end()) {
        system |= named->point.empty();
        mounted |= named->mounted || !named->automatic;  // somebody mounts it when he needs it
    }
    const std::string missing = is_idle_part(drive) ? missing_place(drives, table) : "";
    disk.place = named != table.end() ? named->point : missing;
    disk.status = system                                                  ? "system"
                  : !disk.datastore.empty()                               ? "datastore"
                  : mounted                                               ? "busy"
                  : named != table.end()                                  ? "unmounted"
                  : !missing.empty()                                      ? "part"
                  : truthy(member(drive, "children")) || !content.empty() ? "data"
                                                                          : "available";
    if (system) disk.datastore.clear();
}

// File systems, RAIDs and the like that lie on several drives, by what they are called on each of them.
std::set<std::string> sets_on(const json& drive, const std::vector<std::string>& volumes) {
    std::set<std::string> sets;
    for (const json* device : devices_of(drive)) {
        const std::string kind = text_of(member(*device, "fstype"));
        if (kind == "btrfs" || kind == "bcachefs" || kind.ends_with("_member"))
            sets.insert(text_of(member(*device, "uuid")));
        for (const std::string& volume : volumes)  // "/dev/sdb1 group", or without a group
            if (const auto words = split_words(volume);
                words.size() == 2 && words[0] == text_of(member(*device, "path")))
                sets.insert(words[1]);
    }
    sets.erase("");
    return sets;
}

// A drive with all others that hold a part of the same: only one of them may show what that is for.
json with_its_sets(json drive, const json_array& drives, const std::vector<std::string>& volumes) {
    const auto sets = sets_on(drive, volumes);
    json_array parts;
    if (const auto children = member(drive, "children").if_array()) parts = *children;
    for (const json& other : drives)
        if (std::ranges::any_of(sets_on(other, volumes),
                                [&](const std::string& set) { return sets.contains(set); }))
            parts.push_back(other);
    if (!parts.empty()) drive.as_object()["children"] = parts;
    return drive;
}

}  // namespace

std::vector<Disk> list_block_disks() {
    std::vector<Disk> disks;
    const json_array devices =
        block_devices({"lsblk", "-J", "-b", "-o",
                       "NAME,PATH,TYPE,SIZE,MODEL,MOUNTPOINT,FSTYPE,RM,RO,TRAN,SERIAL,UUID,LABEL,"
                       "PARTUUID,PARTLABEL"});
    auto table = storage::mount_table();
    std::vector<std::string> volumes;
    try {
        std::erase_if(table, is_for_any_drive);
        if (!devices.empty())
            for (storage::Mount& entry : table) entry.device = device_named(entry.device);
        if (!find_program("pvs").empty()) {
            const auto listing = run({"pvs", "--noheadings", "-o", "pv_name,vg_name"},
                                     {.timeout = std::chrono::seconds(10)});
            if (!listing.ok()) throw ValueError(listing.err);
            volumes = split(listing.out, "\n");
        }
    } catch (const std::exception& error) {  // then none is shown: it could be the customers'
        log_warning("disks: %s", error);
        return {};
    }
    for (const json& device : devices) {
        const std::string name = text_of(member(device, "name"));
        if (text_of(member(device, "type")) != "disk") continue;
        if (name.starts_with("loop") || name.starts_with("zram") || name.starts_with("sr") ||
            name.starts_with("ram"))
            continue;
        const json& size = member(device, "size");
        std::string tran = text_of(member(device, "tran"));
        for (char& c : tran) c = char(toupper(c));
        Disk disk{.path = text_of(member(device, "path")),
                  .id = hex(sha256(dump_json(device))).substr(0, 16),
                  .size = uint64_t(size.is_string() ? parse_int(text_of(size)).value_or(0)
                                                    : int_of(size)),
                  .model = trim(text_of(member(device, "model"))),
                  .tran = tran,
                  .removable = truthy(member(device, "rm")),
                  .readonly = truthy(member(device, "ro"))};
        if (disk.path.empty()) disk.path = "/dev/" + name;
        set_status(disk, with_its_sets(device, devices, volumes), devices, table);
        if (disk.status == "data") set_content(disk, device, devices, table);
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
