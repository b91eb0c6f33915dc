// Uploads by signed-in users: one file a request, into a folder or into sub-folders made for it.
#pragma once

#include <string>
#include <vector>

#include "accounts/owners.h"
#include "platform/http.h"

namespace zarn::files {

Response upload();  // POST /upload

// "photos\2024/../a b.jpg", as a browser names a file of a dropped folder, is photos, 2024,
// a_b.jpg.
std::vector<std::string> clean_parts(const std::string& relative_path);

// Makes the missing ones of a chain of folders, each inside the one before, and gives them to the
// FTP account that owns `base`. OsError where one can't be made.
void make_owned_folders(const accounts::Owners& owners, const std::string& base,
                        const std::vector<std::string>& names);

}  // namespace zarn::files
