#include "files/store.h"

#include "storage/groups.h"
#include "storage/owners.h"
#include "storage/paths.h"
#include "storage/usage.h"

namespace zarn::files {

Stored store(Spool spool, const Place& place) {
    const uint64_t size = spool.size;
    const std::string& owned = place.owner_folder.empty() ? place.folder : place.owner_folder;
    const storage::Owners owners;
    Published published = publish(std::move(spool), place.folder, place.name,
                                  storage::ownership_for(owners, owned, 0640));
    storage::count_stored(place.folder, size);
    return {published.name, owners.owning_account(owned), published.owner_error};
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
