// Folders that other things depend on, and the folders that a user can choose from.
#pragma once

#include <string>
#include <vector>

#include "platform/http.h"
#include "platform/json.h"
#include "storage/owners.h"

namespace zarn::admin {

// Why a folder may not be moved, renamed or deleted: "missing", "datastore", "tenant", "account" or
// "nested" (it holds homes of accounts); "" when it may. `path` as safe_subpath() gives it.
std::string folder_move_block(const storage::Owners& owners, const std::string& path);

// The folders below a root (by default the signed-in user's), for choosing one: tok, depth, name.
json_array dest_folders(const std::string& root = "");

Response make_folder();    // POST /folders/create
Response rename_folder();  // POST /folders/rename
Response move_folder();    // POST /folders/move
Response move_files();     // POST /move

}  // namespace zarn::admin
