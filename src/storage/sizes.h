// What lies in the storage and how much room it takes, for the pages that list it. Links aren't
// followed.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/json.h"
#include "platform/room.h"
#include "storage/owners.h"
#include "storage/paths.h"

namespace zarn::storage {

// The folders whose sizes a home page shows: what lies in `root`, and the accounts' homes below it.
std::vector<std::string> folders_on_pages(const Owners& owners, const std::string& root);

// Rows for the pages, of what lies below `root`: by default what the signed-in user may touch. The
// first listing measures for all of them.

// {name home folder size exists tok href}
json_array list_ftp_users(const Owners& owners, const std::string& root = jail_root());
// No home page shows more in a bearable time, or without filling the memory.
constexpr size_t MOST_FOLDERS = 2000;
// {name size datastore locked tok href}, of a tenant's no more than that
json_array list_folders(const Owners& owners, const std::string& root = jail_root());
// Below the storage root, without the datastores; nothing while nobody knows.
std::optional<Room> storage_used_bytes();

// The folders that an account can be given: {path depth name}
json_array list_folder_tree(const std::string& root = jail_root());

}  // namespace zarn::storage
