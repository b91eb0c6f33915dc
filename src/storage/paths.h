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

// Resolves links and "..", then refuses what lies outside the root or in a private area, and links
// of tenants that could lead into another's home. Slashes around `subpath` don't count; an empty one
// is the root itself.
std::string safe_subpath(std::string_view subpath, const std::string& root = "");
// The same for a path that may also be absolute.
std::string safe_storage_path(const std::string& folder, const std::string& root = "");

// Entries of a folder that no page shows, whoever asks: at the top of the storage the panel's own
// folders and the vaults.
bool is_hidden(const std::string& folder, std::string_view name);
// Refuses whatever lies in one of those.
void refuse_private_area(const std::string& path);
// The entry of the storage root in which a path lies, "alice" of ".../alice/docs/a"; "" for none.
std::string top_of(const std::string& path);
bool is_system_entry(std::string_view name);  // of the storage root

}  // namespace zarn::storage
