#include "scheduler/outputs.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <map>

#include "core/constants.h"
#include "core/show.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/ownership.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/store.h"

namespace zarn::scheduler {
namespace {

// The real path. What is missing of it is made, for whom it belongs to; the storage of a deleted
// tenant isn't.
std::string make_output_folder(const std::string& jail, const std::string& relative,
                               const std::optional<Room>& room = {}) {
    const std::string top = storage::top_of(join_path(jail, relative));
    if (storage::is_datastore_name(top) && !is_folder(join_path(STORAGE_ROOT, top)))
        throw ValueError(format("output folder %r uses a reserved datastore name", top));
    const std::string folder = storage::safe_subpath(relative, jail);
    if (!is_folder(jail)) throw ValueError("the owner has no storage folder");
    if (room && *room < storage::room_for_folder(folder))
        throw QuotaExceeded("storage quota exceeded — job skipped");
    if (!is_folder(folder)) storage::make_folder(storage::Owners(), folder);
    return folder;
}

// What the files will take in that folder, with those folders of theirs that it hasn't got, by the tenants
// whose homes they reach: a job of an administrator's can bring many people theirs. Nothing where there are
// no files.
std::map<std::string, Room> rooms_in(const std::string& folder, const std::string& produced) {
    const storage::Owners owners;
    bool any = false;
    std::map<std::string, Room> totals;
    walk_tree(produced, true, [&](const WalkEntry& entry) {
        const std::string path = join_path(folder, entry.path);
        if (entry.type == DT_REG) {
            any = true;
            totals[owners.owning_tenant_of(path)] += Room::of_file(uint64_t(entry.status->st_size));
        } else if (entry.type == DT_DIR && !is_real_folder(path)) {
            totals[owners.owning_tenant_of(path)] += Room::of_folders(1);
        }
        return true;
    });
    if (!any) totals.clear();
    return totals;
}

[[noreturn]] void refuse_for_quota(const std::string& tenant, Room total) {
    const Room free = std::max(Room(), storage::quota_remaining(tenant).value_or(Room()));
    throw QuotaExceeded(
        format("storage quota exceeded — %s produced, %s free", human(total), human(free)));
}

// Nobody can change it any more.
Spool open_produced(const WalkEntry& file) {
    const std::string name(file.name);
    const struct stat& status = *file.status;
    Spool spool{file.folder.open(name, O_RDONLY | O_NONBLOCK), uint64_t(status.st_size)};
    // What a script has reserved beyond the end would take the disk, and no quota counts it. Some disks take
    // that for a change of the file.
    const timespec times[] = {status.st_atim, status.st_mtim};
    if (::truncate(path_of(spool.fd).c_str(), status.st_size) != 0 ||
        ::futimens(spool.fd.get(), times) != 0)
        throw_errno(name);
    return spool;
}

}  // namespace

void make_output_folder(const Job& job, const std::optional<Room>& room) {
    make_output_folder(storage::owner_jail(job.owner), job.output, room);
}

Delivered publish_outputs(const Job& job, const std::string& produced) {
    constexpr size_t MOST_NAMES = 20;
    const std::string jail = storage::owner_jail(job.owner);
    // Held until all is in place: two jobs that end together can't fill the same room.
    std::vector<storage::Reservation> rooms;
    for (const auto& [tenant, total] : rooms_in(storage::safe_subpath(job.output, jail), produced))
        if (!rooms.emplace_back(storage::room_for(tenant)).reserve(total))
            refuse_for_quota(tenant, total);
    Delivered delivered;
    walk_tree(produced, true, [&](const WalkEntry& file) {
        // Links and pipes would lead whoever opens them elsewhere, or nowhere for ever.
        if (file.type != DT_REG) return true;
        const std::string name(file.name), inside = parent_path(std::string(file.path));
        // Folders of that name may be there already, and lead elsewhere.
        const std::string folder = make_output_folder(jail, join_path(job.output, inside));
        storage::refuse_private_area(join_path(folder, name));
        const storage::Stored stored = storage::store(
            open_produced(file), {.folder = folder, .name = name, .replaces = job.replace_same});
        if (delivered.first.size() < MOST_NAMES)
            delivered.first.push_back(join_path(inside, stored.name));
        delivered.files++;
        return true;
    });
    return delivered;
}

}  // namespace zarn::scheduler
