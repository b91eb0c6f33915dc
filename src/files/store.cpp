#include "files/store.h"

#include "storage/datastores.h"
#include "storage/ownership.h"
#include "storage/paths.h"
#include "storage/usage.h"

namespace zarn::files {

Stored store(Spool spool, const Place& place) {
    storage::require_disk(place.folder);  // it may have taken hours to arrive
    const uint64_t size = spool.size;
    const storage::Owners owners;
    Published published =
        publish(std::move(spool), Folder(place.folder), place.name,
                ownership_of(owners, join_path(place.folder, place.name), storage::Kind::file));
    storage::count_stored(place.folder, size);
    return {published.name, owners.owning_account(place.folder), published.owner_error};
}

bool stays_in(const std::string& folder, const std::string& name) {
    const std::string path = real_path(join_path(folder, name));
    try {
        storage::refuse_private_area(path);
    } catch (const ValueError&) {
        return false;
    }
    return parent_path(path) == real_path(folder);
}

}  // namespace zarn::files
