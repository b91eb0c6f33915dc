// The gate between a path that somebody sent and the file system. Only what these functions return
// may be opened. They refuse with a ValueError whose text isn't for the user, and with an OsError
// (ENOMEDIUM) while the disk is missing: "not found" would read as if all on it were lost.
#pragma once

#include <string>
#include <string_view>

namespace zarn::storage {

// What the signed-in user may touch: the whole storage for an administrator, the home for a tenant.
// Without a user it is a path that no file can have.
std::string jail_root();
// The same for a user who may not be signed in: the owner of a job or a link.
std::string owner_jail(const std::string& owner);

// Whether a link leads root on: never one that lies in a tenant's home (storage/root_links.h). Others
// stand for themselves, in each real_path() of what people can move.
bool leads_on(const std::string& link);
// Where a path leads for whoever is kept in `root`. Only a tenant in his own home follows his links. Its
// disk may be missing.
std::string place_in(const std::string& root, const std::string& path);

// Resolves links as place_in() does, and "..", then refuses what lies outside the root or in a private
// area. Slashes around `subpath` don't count; an empty one is the root itself.
std::string safe_subpath(std::string_view subpath, const std::string& root = jail_root());
// The same for a path that may also be absolute.
std::string safe_storage_path(const std::string& folder, const std::string& root = jail_root());
// The same for what is deleted, moved, given away or shared: never what a link at its end leads to.
std::string safe_entry(std::string path, const std::string& root = jail_root());

// Entries of a folder that no page shows, whoever asks: at the top of the storage the panel's own
// folders and the vaults.
bool is_hidden(const std::string& folder, std::string_view name);
// Refuses whatever lies in one of those.
void refuse_private_area(const std::string& path);
// The entry of the storage root in which a path lies, "alice" of ".../alice/docs/a"; "" for none.
std::string top_of(const std::string& path);

}  // namespace zarn::storage
