#include "scheduler/outputs.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <functional>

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
std::string make_output_folder(const std::string& jail, const std::string& relative) {
    const std::string top = storage::top_of(join_path(jail, relative));
    if (storage::is_datastore_name(top) && !is_folder(join_path(STORAGE_ROOT, top)))
        throw ValueError(format("output folder %r uses a reserved datastore name", top));
    const std::string folder = storage::safe_subpath(relative, jail);
    if (!is_folder(jail)) throw ValueError("the owner has no storage folder");
    if (!is_folder(folder)) storage::make_folder(storage::Owners(), folder);
    return folder;
}

void each_file(const std::string& folder, const std::function<void(const WalkEntry&)>& work) {
    walk_tree(folder, true, [&](const WalkEntry& entry) {
        // Links and pipes would lead whoever opens them elsewhere, or nowhere for ever.
        if (entry.type == DT_REG) work(entry);
        return true;
    });
}

[[noreturn]] void refuse_for_quota(const std::string& owner, uint64_t total) {
    const int64_t free = std::max<int64_t>(0, storage::quota_remaining(owner).value_or(0));
    throw QuotaExceeded(format("storage quota exceeded — %s produced, %s free",
                               human(double(total)), human(double(free))));
}

Spool open_produced(const WalkEntry& file) {
    const std::string name(file.name);
    Spool spool{file.folder.open(name, O_RDONLY | O_NONBLOCK)};
    struct stat status {};
    if (::fstat(spool.fd.get(), &status) != 0) throw_errno(name);
    if (!S_ISREG(status.st_mode)) throw OsError(EINVAL, name);
    spool.size = uint64_t(status.st_size);
    return spool;
}

}  // namespace

std::string output_folder(const Job& job) {
    return make_output_folder(storage::owner_jail(job.owner), job.output);
}

Delivered publish_outputs(const Job& job, const std::string& produced) {
    constexpr size_t MOST_NAMES = 20;
    std::optional<uint64_t> total;
    each_file(produced, [&](const WalkEntry& file) {
        total = total.value_or(0) + room_of(uint64_t(file.status->st_size));
    });
    if (!total) return {};

    // Held until all is in place: two jobs that end together can't fill the same room.
    storage::Reservation room = storage::room_for(job.owner);
    if (!room.reserve(*total)) refuse_for_quota(job.owner, *total);
    const std::string jail = storage::owner_jail(job.owner);
    Delivered delivered;
    each_file(produced, [&](const WalkEntry& file) {
        const std::string name(file.name), inside = parent_path(std::string(file.path));
        // Folders of that name may be there already, and lead elsewhere.
        const std::string folder = make_output_folder(jail, join_path(job.output, inside));
        storage::refuse_private_area(join_path(folder, name));
        const storage::Stored stored = storage::store(
            open_produced(file), {.folder = folder, .name = name, .replaces = job.replace_same});
        if (delivered.first.size() < MOST_NAMES)
            delivered.first.push_back(join_path(inside, stored.name));
        delivered.files++;
    });
    return delivered;
}

}  // namespace zarn::scheduler
