// What lies in the storage and how much room it takes, for the pages that list it. Sizes are those of
// the entries themselves, links not followed.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "accounts/owners.h"
#include "platform/json.h"

namespace zarn::accounts {

// Bytes below a folder; 0 for what isn't one. Callers that ask for the same tree at the same moment
// share one walk.
uint64_t dir_size(const std::string& path);
uint64_t storage_used_bytes();  // below the storage root, without the datastores

// Rows for the pages; `root` defaults to what the signed-in user may touch. One walk measures all
// rows of a listing.
json_array list_ftp_users(const Owners& owners, const std::string& root = "");  // name home folder size exists tok href
json_array list_folders(const Owners& owners, const std::string& root = "");    // name size datastore locked tok href
struct TreeLimits {
    int depth = 4;
    int per_folder = 5;
    int rows = 500;
};
json_array list_folder_tree(const std::string& root = "", const TreeLimits& limits = {});  // path depth name

}  // namespace zarn::accounts
