// Folders that other things depend on, and the folders that a user can choose from.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/json.h"
#include "storage/ftp_accounts.h"
#include "storage/owners.h"
#include "storage/paths.h"

namespace zarn::storage {

// Why a folder may not be moved, renamed or deleted: "missing", "datastore", "tenant", "account",
// "nested" (it holds homes of accounts) or "going"; "" when it may. `path` as safe_subpath() gives it.
//
// "going": something in it is being moved or deleted. To another disk that takes hours, and whoever
// deletes the rest meanwhile would lose what hasn't been copied yet.
std::string folder_move_block(const Owners& owners, const std::string& path);
constexpr const char* IS_GOING =
    "Something in this folder is being moved or deleted right now. Wait until that is done.";

// A folder that is about to be deleted, or moved to `target`. While this exists no account gets its home
// in there: its first backup would be gone. Nor does anything move on from the target: what uses the
// folder must have followed before.
struct FreeFolder {
    explicit FreeFolder(const std::string& path, const std::string& target = "");
    std::string block;  // as folder_move_block(); only with "" it is free, and stays so

  private:
    std::optional<ClosedFolder> closed_, arriving_;
};

// The first folders in a folder that a page could show, by name; nothing for what can't be read.
std::optional<std::vector<std::string>> subfolders(const std::string& real_path);
// The folders below a root (by default the signed-in user's), for choosing one: tok, depth, name.
json_array dest_folders(const std::string& root = jail_root());

}  // namespace zarn::storage
