// What the file browser shows of a folder: one row for each folder and file, never links, nor what
// belongs to the system or to a vault.
//
// A row: name is_dir tok href size mtime locked datastore video vid kind purl. Texts are as shown;
// `tok` and `href` lead to the real name. `vid` is what the player takes, `purl` what the viewer
// does.
#pragma once

#include <sys/stat.h>

#include <string>

#include "platform/json.h"

namespace zarn::files {

// No browser shows more in a bearable time.
constexpr size_t MOST_ROWS = 20'000;

// Folders first, then by name without regard to case. Nothing where there is no folder; an OsError
// (ENOMEDIUM) for one that can't be read. Of a large one the first MOST_ROWS, or fewer where paths are long;
// `left_out` says how many more it holds.
json_array list_entries(const std::string& folder, size_t* left_out = nullptr);
int64_t count_selectable(const json_array& entries);  // all but locked folders

std::string shown_size(const struct stat& status);   // "" for what is no file
std::string shown_mtime(const struct stat& status);  // "2026-12-22 10:00"

}  // namespace zarn::files
