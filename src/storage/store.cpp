#include "storage/store.h"

#include "storage/datastores.h"
#include "storage/ownership.h"
#include "storage/paths.h"
#include "storage/usage.h"

namespace zarn::storage {

Stored store(Spool spool, const Place& place) {
    require_disk(place.folder);  // it may have taken hours to arrive
    const uint64_t size = spool.size;
    const Owners owners;
    const auto put = place.replaces ? publish_over : publish;
    const Published published =
        put(std::move(spool), Folder(place.folder), place.name,
            ownership_of(owners, join_path(place.folder, place.name), Kind::file));
    count_stored(place.folder, TreeSize::of_file(size));
    return {published.name, owners.owning_account(place.folder), published.owner_error};
}

bool stays_in(const std::string& folder, const std::string& name) {
    const std::string path = real_path(join_path(folder, name));
    try {
        refuse_private_area(path);
    } catch (const ValueError&) {
        return false;
    }
    return parent_path(path) == real_path(folder);
}

}  // namespace zarn::storage
