#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <mutex>
#include <set>
#include <thread>

#include "core/constants.h"
#include "core/show.h"
#include "host/disks.h"
#include "host/fstab.h"
#include "host/privileged.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/paths.h"

namespace zarn::host {
namespace {

using std::chrono::seconds;

std::string said(const RunResult& result, size_t characters) {
    return cut(trim(result.err), characters);
}

std::string next_datastore_name() {
    std::set<int64_t> taken;
    auto take = [&](const std::string& name) {
        if (storage::is_datastore_name(name)) taken.insert(parse_int(name.substr(9)).value_or(0));
    };
    for (const auto& store : storage::configured_datastores()) take(store.name);
    for (const Entry& entry : list_folder(STORAGE_ROOT)) take(entry.name);
    // Of one that was detached: they would find what others put on the new drive.
    const storage::Owners owners;
    for (const auto& account : owners.accounts()) take(storage::top_of(account.real_home));
    int64_t number = 1;
    while (taken.contains(number)) number++;
    return format("datastore%d", number);
}

// One partition over the whole drive; "" when none shows.
std::string new_partition(const std::string& device) {
    auto settle = [](seconds limit) { disk_priv({"udevadm", "settle"}, "", limit); };
    disk_priv({"wipefs", "-a", device}, "", seconds(30));
    const auto made = disk_priv({"sfdisk", device}, "label: gpt\n,,L\n", seconds(60));
    if (!made.ok()) throw ValueError("Partitioning failed: " + said(made, 200));
    settle(seconds(30));
    const std::string partition = first_partition(device);
    if (!partition.empty()) return partition;
    disk_priv({"partx", "-a", device}, "", seconds(15));
    settle(seconds(15));
    return first_partition(device);
}

// Whatever happens to the drive later, nothing can be written into the empty folder below it.
bool guard(const std::string& mount) {
    disk_priv({"chattr", "-i", mount});
    const auto guarded = disk_priv({"chattr", "+i", mount});
    if (!guarded.ok())
        log_warning(
            "datastore: immutable guard (chattr +i) FAILED on %s: %s — writes could reach the OS "
            "disk if this drive goes missing",
            mount, said(guarded, 120));
    return guarded.ok();
}

// Unlocks the folder, which guard() has closed, and deletes it in the same breath: in between, an upload
// that is still under way could store its files in it, on the system's disk.
void drop_mount_point(const std::string& mount) {
    const Fd folder(::open(mount.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    int flags = 0;
    if (::ioctl(folder.get(), FS_IOC_GETFLAGS, &flags) == 0) {
        flags &= ~FS_IMMUTABLE_FL;
        ::ioctl(folder.get(), FS_IOC_SETFLAGS, &flags);
    }
    ::rmdir(mount.c_str());  // files in there keep it
}

// Mounts and registers; a mount without its line in the table would be gone at the next start, and
// what people had put there out of reach.
bool mount_datastore(const std::string& uuid, const std::string& mount) {
    make_folders(mount);
    const bool guarded = guard(mount);
    try {
        const auto mounted =
            disk_priv({"mount", "-o", DS_MOUNT_OPTS, "UUID=" + uuid, mount}, "", seconds(60));
        if (!mounted.ok()) throw ValueError("Could not mount the new drive: " + said(mounted, 180));
        fstab_add(uuid, mount);
    } catch (...) {
        disk_priv({"umount", mount}, "", seconds(30));  // also when its mount came too late
        drop_mount_point(mount);
        throw;
    }
    return guarded;
}

void reload_units() {
    if (const auto why = failure_of({"systemctl", "daemon-reload"}, {.timeout = seconds(30)}))
        log_warning("datastore: %s", *why);  // the next start reads the table anyway
}

std::string format_and_mount(const Disk& disk) {
    fstab_read();  // before the drive is touched
    // The new one's mount point would end up below the absent disk's.
    if (storage::is_away(STORAGE_ROOT)) throw ValueError("The disk of the storage is missing.");
    const std::string name = next_datastore_name(), mount = join_path(STORAGE_ROOT, name);
    const std::string partition = new_partition(disk.path);
    if (partition.empty()) throw ValueError("Could not find the new partition after formatting.");
    const auto formatted =
        disk_priv({"mkfs.ext4", "-F", "-q", "-m", "0", "-L", name, partition}, "", seconds(600));
    if (!formatted.ok()) throw ValueError("Format failed: " + said(formatted, 200));
    const std::string uuid =
        trim(run({"blkid", "-s", "UUID", "-o", "value", partition}, {.timeout = seconds(30)}).out);
    if (uuid.empty()) throw ValueError("Could not read the new filesystem UUID.");
    const bool guarded = mount_datastore(uuid, mount);
    reload_units();
    log_info("datastore: added %s on %s (%s)", name, partition, uuid);
    return format("%s added: %s of new storage on %s.", name, human(disk.size), disk.path) +
           (guarded ? ""
                    : " WARNING: the write-protection guard could not be set — if this drive is "
                      "later removed, writes could reach the OS disk. Check the logs.");
}

// The drive, if it may be erased.
Disk free_disk(const std::string& device, const std::string& id) {
    for (const Disk& disk : list_block_disks()) {
        if (disk.path != device) continue;
        if (!id.empty() && id != disk.id)
            throw ValueError(format("%s has changed since. Look at it again.", device));
        if (disk.status != "data" && disk.status != "available")
            throw ValueError(format("That drive cannot be added (%s).", disk.status));
        if (disk.readonly) throw ValueError("That drive is read-only.");
        return disk;
    }
    throw ValueError("Drive not found.");
}

std::string detach(const std::string& name, const std::string& spec) {
    for (const auto& store : storage::configured_datastores())
        if (store.name == name && !spec.empty() && store.spec != spec)
            throw ValueError(format("%s is another drive by now. Look at it again.", name));
    const std::string mount = join_path(STORAGE_ROOT, name);
    fstab_read();  // before the drive is touched
    if (storage::is_mounted(mount)) {
        auto result = disk_priv({"umount", mount}, "", seconds(30));
        // Somebody who is just looking into a folder there holds it for a moment.
        for (int left = 20; left && !result.ok() && result.err.find("busy") != std::string::npos;
             left--) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            result = disk_priv({"umount", mount}, "", seconds(30));
        }
        if (!result.ok())
            throw ValueError(format("Could not unmount %s (in use?): %s", name, said(result, 160)));
    }
    fstab_remove(mount);
    reload_units();
    drop_mount_point(mount);
    log_info("datastore: removed %s", name);
    return name + " detached. The disk and its data were left untouched.";
}

// Where a drive that is there should be mounted, but for the places that were tried; "" for none. The
// outer ones come first: whatever is mounted below them goes when they go, and would be covered when
// they come.
std::string returned_place(const std::set<std::string>& tried) {
    std::string next;
    for (const Disk& disk : list_block_disks())
        if (disk.status == "unmounted" && !tried.contains(disk.place) &&
            real_path(disk.place) == disk.place &&  // else a tenant's link would choose the place
            !storage::is_on_missing_disk(parent_path(disk.place)) &&
            (next.empty() || disk.place < next))
            next = disk.place;
    return next;
}

// One drive at a time, and only on the appliance.
std::string alone(const char* what, const std::function<std::string()>& work) {
    if (!datastores_enabled())
        throw ValueError("Storage management is only available on the appliance.");
    static std::mutex lock;
    std::lock_guard hold(lock);
    try {
        return work();
    } catch (const ValueError&) {
        throw;
    } catch (const std::exception& error) {
        log_exception("datastore %s failed", what);
        throw ValueError(format("Unexpected error: %s", error));
    }
}

}  // namespace

bool datastores_enabled() {
    return geteuid() == 0 && STORAGE_ROOT == real_path("/storage");  // perhaps a link
}

std::string add_datastore(const std::string& device, const std::string& id) {
    return alone("add", [&] {
        for (const char* tool : {"sfdisk", "mkfs.ext4", "blkid", "wipefs", "chattr"})
            if (find_program(tool).empty())
                throw ValueError(format("Required tool missing: %s", tool));
        return format_and_mount(free_disk(device, id));
    });
}

std::string remove_datastore(const std::string& name, const std::string& spec) {
    return alone("remove", [&] {
        if (!storage::is_datastore_name(name)) throw ValueError("Invalid datastore name.");
        return detach(name, spec);
    });
}

void mount_returned_disks() {
    alone("mount", [] {
        std::string failures;
        std::set<std::string> tried;
        for (std::string place; !(place = returned_place(tried)).empty(); tried.insert(place)) {
            disk_priv({"umount", "-l", place}, "", seconds(30));  // as it was when it went
            const auto mounted =
                disk_priv({"mount", "-o", "X-mount.mkdir", place}, "", seconds(60));
            if (!mounted.ok())
                failures += format("Could not mount %s: %s\n", place, said(mounted, 180));
        }
        if (!failures.empty()) throw ValueError(trim(failures));
        return "";
    });
}

void reconcile_datastores_boot() {
    // With the storage's own disk away, their mount points are away with it.
    if (!datastores_enabled() || storage::is_away(STORAGE_ROOT)) return;
    for (const auto& store : storage::configured_datastores()) {
        try {
            make_folders(store.mount);
            if (store.online) continue;
            disk_priv({"chattr", "+i", store.mount});
            // Its drive may have come this very moment: then its own root is what got locked.
            if (storage::is_mounted(store.mount)) disk_priv({"chattr", "-i", store.mount});
            log_warning("datastore: %s OFFLINE — drive %s not present (mount point guarded)",
                        store.name, store.spec);
        } catch (const std::exception&) {  // the others need their guard all the same
            log_exception("datastore boot reconcile failed");
        }
    }
}

void guard_storage() {
    constexpr mode_t OPEN = 0755, CLOSED = 0700;
    // Opened first: its disk may come this very moment, and must stay open.
    const Fd folder(::open(STORAGE_ROOT.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status {};
    if (::fstat(folder.get(), &status) != 0) return;
    // One that is mounted and only fails stays as it is.
    const bool bare = std::ranges::any_of(storage::mount_table(), [](const storage::Mount& disk) {
        return !disk.point.empty() && is_within(STORAGE_ROOT, disk.point) &&
               !storage::is_mounted(disk.point);
    });
    const bool closed = (status.st_mode & 07777) == CLOSED;
    if (bare == closed || ::fchmod(folder.get(), bare ? CLOSED : OPEN) != 0) return;
    log_warning("storage: %s %s", STORAGE_ROOT,
                bare ? "is closed to FTP: its disk is missing" : "is open to FTP again");
}

void start_storage_guard() {
    if (datastores_enabled()) start_watch("storage-guard", seconds(5), guard_storage);
}

}  // namespace zarn::host
