#include "storage/datastores.h"

#include <mntent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <memory>
#include <set>
#include <thread>

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/silent_disks.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "storage/paths.h"
#include "storage/usage.h"

namespace zarn::storage {
namespace {

// Of a table in the form of "/etc/fstab"; empty when there is none. One that can't be read would say
// that no disk is missing.
std::vector<Mount> read_mounts(const char* table) {
    std::vector<Mount> mounts;
    std::unique_ptr<FILE, int (*)(FILE*)> file(setmntent(table, "re"), endmntent);
    if (!file && errno != ENOENT) throw_errno(table);
    std::vector<char> buffer(8192);
    mntent entry{};
    while (file && getmntent_r(file.get(), &entry, buffer.data(), int(buffer.size())))
        mounts.push_back({.device = entry.mnt_fsname,
                          .point = entry.mnt_dir,
                          .automatic = !hasmntopt(&entry, "noauto")});
    return mounts;
}

std::map<std::string, std::string> mount_points() {  // and the device of each
    std::map<std::string, std::string> points;
    for (const Mount& mount : read_mounts("/proc/self/mounts")) points[mount.point] = mount.device;
    return points;
}

// A drive that was pulled out stays mounted, and everything on it fails.
bool is_dead(const Mount& mounted) {
    if (is_on_silent_disk(mounted.point)) return true;
    if (!mounted.of_a_drive() || !is_folder("/sys/dev/block")) return false;
    struct stat status {};
    if (::stat(mounted.point.c_str(), &status) != 0) return true;
    const unsigned kind = major(status.st_dev);  // 0: it has no device of its own
    return kind && !exists(format("/sys/dev/block/%d:%d", kind, minor(status.st_dev)));
}

std::vector<std::string> watched_disks() {
    std::vector<std::string> points;
    for (const Mount& mount : read_mounts("/proc/self/mounts"))
        // The system's own disk can't count as missing: nothing would be left.
        if (is_within(mount.point, STORAGE_ROOT) ||
            (is_within(STORAGE_ROOT, mount.point) && !is_within(DATA_DIR, mount.point)))
            points.push_back(mount.point);
    return points;
}

int64_t number_of(const Datastore& store) {
    return parse_int(store.name.substr(std::string_view("datastore").size())).value_or(0);
}

// Those of the storage, and the system's own, each once.
std::vector<std::string> disks_that_answer() {
    std::vector<std::string> disks = watched_disks();
    disks.insert(disks.end(), {STORAGE_ROOT, DATA_DIR});
    std::set<dev_t> seen;
    std::erase_if(disks, [&](const std::string& disk) {
        struct stat top {};
        return is_on_silent_disk(disk) || ::stat(c_path(disk), &top) != 0 ||
               !seen.insert(top.st_dev).second;
    });
    return disks;
}

// Adds what isn't there and lies on none of the others.
void add_if_missing(std::vector<std::string>& missing, const std::string& place) {
    const auto holds_it = [&](const std::string& disk) { return is_within(place, disk); };
    if (std::ranges::none_of(missing, holds_it) && !is_folder(place)) missing.push_back(place);
}

bool is_link(const std::string& path) {
    const auto status = lstat_of(path);
    return status && S_ISLNK(status->st_mode);
}

}  // namespace

bool is_datastore_path(std::string_view path) {
    return parent_path(path) == STORAGE_ROOT && is_datastore_name(base_name(path));
}

std::vector<Mount> mount_table() {
    std::vector<Mount> table = read_mounts(FSTAB);
    const auto mounted = mount_points();
    for (Mount& entry : table) {
        entry.point = entry.point.starts_with('/') ? real_path(entry.point, leads_on) : "";
        entry.mounted = mounted.contains(entry.point) && !is_dead(entry);
    }
    return table;
}

bool is_mounted(const std::string& path) {
    return mount_points().contains(path);
}

std::vector<Datastore> configured_datastores() {
    std::vector<Datastore> stores;
    const auto mounted = mount_points();
    for (const Mount& entry : mount_table()) {
        if (!is_datastore_path(entry.point)) continue;
        Datastore store{base_name(entry.point), entry.point, entry.device};
        store.online = entry.mounted;
        const auto device = mounted.find(store.mount);
        if (store.online && device != mounted.end()) store.device = device->second;
        struct statvfs disk {};
        if (store.online && statvfs(store.mount.c_str(), &disk) == 0) {
            store.total = disk.f_blocks * disk.f_frsize;
            store.used = (disk.f_blocks - disk.f_bfree) * disk.f_frsize;
        }
        stores.push_back(std::move(store));
    }
    std::ranges::stable_sort(stores, {}, number_of);
    return stores;
}

std::vector<std::string> missing_disks() {
    std::vector<std::string> missing = silent_disks();
    for (const Mount& entry : mount_table())
        if (!entry.point.empty() && !entry.mounted && !is_on_silent_disk(entry.point) &&
            (is_within(entry.point, STORAGE_ROOT) || is_within(STORAGE_ROOT, entry.point)))
            missing.push_back(entry.point);
    // The storage can be a link to a disk that is in no table, since somebody mounts it by hand.
    add_if_missing(missing, STORAGE_ROOT);
    return missing;
}

std::vector<std::string> missing_places() {
    std::vector<std::string> missing = missing_disks();
    for (const std::string& tenant : accounts::tenant_names())
        add_if_missing(missing, join_path(STORAGE_ROOT, tenant));
    return missing;
}

std::vector<std::string> linked_homes() {
    std::vector<std::string> homes;
    for (const std::string& tenant : accounts::tenant_names()) {
        const std::string home = join_path(STORAGE_ROOT, tenant);
        if (is_folder(home) && is_link(home)) homes.push_back(home);
    }
    return homes;
}

std::vector<std::pair<std::string, double>> places_for_files() {
    std::vector<std::pair<std::string, double>> free;
    for (const std::string& place : disks_that_answer()) {
        struct statvfs disk {};
        if (::statvfs(c_path(place), &disk) != 0) continue;
        // Some file systems make room for files as they need it, and say that there are none.
        const bool counts = disk.f_files && !(disk.f_flag & ST_RDONLY);
        free.emplace_back(place, counts ? double(disk.f_favail) / double(disk.f_files) : 1);
    }
    return free;
}

std::vector<std::string> read_only_disks() {
    std::vector<std::string> disks = disks_that_answer();
    std::erase_if(disks, [](const std::string& disk) { return !is_on_read_only_disk(disk); });
    return disks;
}

std::vector<std::string> disks_without_places() {
    constexpr double FEW = 0.05;
    std::vector<std::string> full;
    for (const auto& [place, free] : places_for_files())
        if (free < FEW) full.push_back(place);
    return full;
}

void do_with_disks(const std::string& thread, std::vector<std::function<void()>> works) {
    const auto is_done = [thread](const std::function<void()>& work) {
        try {
            work();
        } catch (const OsError& error) {
            if (error.code == ENOMEDIUM) return false;
            log_warning("%s: %s", thread, error);
        } catch (const std::exception& error) {
            log_warning("%s: %s", thread, error);
        }
        return true;
    };
    start_thread(thread, [is_done, works = std::move(works)]() mutable {
        for (; std::erase_if(works, is_done), !works.empty();)
            std::this_thread::sleep_for(std::chrono::seconds(5));
    });
}

void watch_disks() {
    if (look_at_disks(watched_disks())) leave_counts_behind();
    look_at_counts();
}

void start_disk_watch() {
    // Without the one that holds all there is no way on. Nobody waits for a datastore here.
    std::vector<std::string> needed = watched_disks();
    std::erase_if(needed, [](const std::string& disk) { return !is_within(STORAGE_ROOT, disk); });
    wait_for_disks(needed);
    start_watch("disk-watch", std::chrono::seconds(5), watch_disks);
}

bool is_on_missing_disk(const std::string& path) {
    return std::ranges::any_of(missing_disks(),
                               [&](const std::string& disk) { return is_within(path, disk); });
}

bool is_away(const std::string& path) {
    if (is_on_missing_disk(path)) return true;
    // Whoever mounts his disk by hand has it in no table. But only his creation makes the home of a
    // tenant: without it the disk is away.
    const std::string top = top_of(path), home = join_path(STORAGE_ROOT, top);
    return accounts::is_tenant(top) && (!is_folder(home) || is_link(home));
}

bool comes_soon(const std::string& path) {
    static const double end = steady_now() + 600;
    const bool away = is_away(path);
    if (away && steady_now() < end) throw OsError(ENOMEDIUM, path);
    return !away;
}

void require_disk(const std::string& path) {
    // A datastore that nobody has added, or no more, is no folder to be made on the system's disk.
    const std::string top = top_of(path);
    if (is_away(path) || (is_datastore_name(top) && !is_folder(join_path(STORAGE_ROOT, top))))
        throw OsError(ENOMEDIUM, path);
    try {
        lstat_of(path);
    } catch (const OsError&) {  // a disk that fails is as good as away
        throw OsError(ENOMEDIUM, path);
    }
}

}  // namespace zarn::storage
