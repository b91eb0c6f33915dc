#include "scheduler/outputs.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "core/constants.h"
#include "core/show.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/groups.h"
#include "storage/owners.h"
#include "storage/paths.h"
#include "storage/quota.h"

namespace zarn::scheduler {
namespace {

// Two jobs of one owner that end together must not fill the same room.
std::mutex& lock_of(const std::string& owner) {
    static std::mutex lock;
    static auto& locks = *new std::map<std::string, std::mutex>;
    std::lock_guard guard(lock);
    return locks[owner];
}

// Makes what is missing of a real path, for whom it belongs to. The storage of a deleted tenant
// isn't made anew.
void make_output_folder(const std::string& jail, const std::string& folder) {
    if (!is_folder(jail)) throw ValueError("the owner has no storage folder");
    for (size_t end = jail.size(); end < folder.size();) {
        end = std::min(folder.find('/', end + 1), folder.size());
        const std::string next = folder.substr(0, end);
        if (is_folder(next)) continue;
        if (parent_path(next) == STORAGE_ROOT && storage::is_datastore_name(base_name(next)))
            throw ValueError(
                format("output folder %r uses a reserved datastore name", base_name(next)));
        make_folders(next);
        storage::give_to(next, storage::ownership_for(storage::Owners(), next, 0750));
    }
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

void check_room(const std::string& owner, const std::vector<Produced>& files) {
    const auto room = storage::quota_remaining(owner);
    if (!room) return;
    uint64_t total = 0;
    for (const Produced& file : files) total += file.size;
    const uint64_t free = uint64_t(std::max<int64_t>(0, *room));
    if (total > free)
        throw QuotaExceeded(format("storage quota exceeded — %s produced, %s free",
                                   human(double(total)), human(double(free))));
}

Spool open_produced(const Fd& folder, const Produced& file) {
    Spool spool{open_below(folder, join_path(file.folder, file.name), O_RDONLY | O_NONBLOCK)};
    struct stat status {};
    if (::fstat(spool.fd.get(), &status) != 0) throw_errno(file.name);
    if (!S_ISREG(status.st_mode)) throw OsError(EINVAL, file.name);
    spool.size = uint64_t(status.st_size);
    return spool;
}

}  // namespace

std::string output_folder(const Job& job) {
    const std::string jail = owner_jail(job.owner);
    const std::string folder = storage::safe_subpath(job.output, jail);
    make_output_folder(jail, folder);
    return folder;
}

std::vector<std::string> publish_outputs(const Job& job, const std::string& produced) {
    const std::string jail = owner_jail(job.owner);
    const std::string target = storage::safe_subpath(job.output, jail);
    const auto files = files_in(produced);
    if (files.empty()) return {};

    std::lock_guard lock(lock_of(job.owner));
    check_room(job.owner, files);
    const storage::Owners owners;
    const Fd source = open_real(produced, O_PATH | O_DIRECTORY);
    using Publish = Published (*)(Spool, const std::string&, const std::string&, const Ownership&);
    const Publish place = job.replace_same ? publish_over : static_cast<Publish>(publish);
    std::vector<std::string> names;
    for (const Produced& file : files) {
        // Folders of that name may be there already, and lead elsewhere.
        const std::string below = join_path(target.substr(jail.size()), file.folder);
        const std::string folder = storage::safe_subpath(below, jail);
        make_output_folder(jail, folder);
        storage::refuse_private_area(join_path(folder, file.name));
        Spool spool = open_produced(source, file);
        const uint64_t size = spool.size;
        const Published published = place(std::move(spool), folder, file.name,
                                          storage::ownership_for(owners, folder, 0640));
        storage::quota_stored(job.owner, size);
        names.push_back(file.folder.empty() ? published.name : file.folder + "/" + published.name);
    }
    return names;
}

}  // namespace zarn::scheduler
