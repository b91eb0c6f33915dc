#include "scheduler/outputs.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>

#include "core/constants.h"
#include "core/show.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/ownership.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/usage.h"

namespace zarn::scheduler {
namespace {

// Makes what is missing of a real path, for whom it belongs to. The storage of a deleted tenant
// isn't made anew.
void make_output_folder(const std::string& jail, const std::string& folder) {
    std::string top = folder;
    while (top != STORAGE_ROOT && parent_path(top) != STORAGE_ROOT) top = parent_path(top);
    if (!is_folder(top) && storage::is_datastore_name(base_name(top)))
        throw ValueError(format("output folder %r uses a reserved datastore name", base_name(top)));
    storage::require_disk(folder);
    if (!is_folder(jail)) throw ValueError("the owner has no storage folder");
    if (is_folder(folder)) return;
    storage::make_folder(storage::Owners(), folder);
}

struct Produced {
    std::string folder;  // below the run's output folder, "" for itself
    std::string name;
    uint64_t size = 0;
};

std::vector<Produced> files_in(const std::string& folder) {
    std::vector<Produced> files;
    walk_tree(folder, true, [&](const WalkEntry& entry) {
        // Links and pipes would lead whoever opens them elsewhere, or nowhere for ever.
        if (entry.type != DT_REG) return true;
        const size_t above = entry.path.size() - entry.name.size();
        files.push_back({std::string(entry.path.substr(0, above ? above - 1 : 0)),
                         std::string(entry.name), uint64_t(entry.status->st_size)});
        return true;
    });
    return files;
}

uint64_t size_of(const std::vector<Produced>& files) {
    uint64_t total = 0;
    for (const Produced& file : files) total += file.size;
    return total;
}

[[noreturn]] void refuse_for_quota(const std::string& owner, uint64_t total) {
    const int64_t free = std::max<int64_t>(0, storage::quota_remaining(owner).value_or(0));
    throw QuotaExceeded(format("storage quota exceeded — %s produced, %s free",
                               human(double(total)), human(double(free))));
}

Spool open_produced(const Folder& folder, const Produced& file) {
    const std::string path = file.folder.empty() ? file.name : join_path(file.folder, file.name);
    Spool spool{folder.open(path, O_RDONLY | O_NONBLOCK)};
    struct stat status {};
    if (::fstat(spool.fd.get(), &status) != 0) throw_errno(file.name);
    if (!S_ISREG(status.st_mode)) throw OsError(EINVAL, file.name);
    spool.size = uint64_t(status.st_size);
    return spool;
}

}  // namespace

std::string output_folder(const Job& job) {
    const std::string jail = storage::owner_jail(job.owner);
    const std::string folder = storage::safe_subpath(job.output, jail);
    make_output_folder(jail, folder);
    return folder;
}

std::vector<std::string> publish_outputs(const Job& job, const std::string& produced) {
    const std::string jail = storage::owner_jail(job.owner);
    const std::string target = storage::safe_subpath(job.output, jail);
    const auto files = files_in(produced);
    if (files.empty()) return {};

    // Held until all is in place: two jobs that end together can't fill the same room.
    storage::Reservation room = storage::room_for(job.owner);
    if (const uint64_t total = size_of(files); !room.reserve(total))
        refuse_for_quota(job.owner, total);
    const storage::Owners owners;
    const Folder source(produced);
    const auto place = job.replace_same ? publish_over : publish;
    std::vector<std::string> names;
    for (const Produced& file : files) {
        // Folders of that name may be there already, and lead elsewhere.
        const std::string below = join_path(target.substr(jail.size()), file.folder);
        const std::string folder = storage::safe_subpath(below, jail);
        make_output_folder(jail, folder);
        storage::refuse_private_area(join_path(folder, file.name));
        Spool spool = open_produced(source, file);
        const uint64_t size = spool.size;
        const Published published =
            place(std::move(spool), Folder(folder), file.name,
                  storage::ownership_of(owners, join_path(folder, file.name), storage::Kind::file));
        storage::count_stored(folder, size);
        names.push_back(file.folder.empty() ? published.name : file.folder + "/" + published.name);
    }
    return names;
}

}  // namespace zarn::scheduler
