// Deleting from the file browser. Folders that others depend on stay: datastores, tenants' areas
// and whatever holds an FTP account's home.
#pragma once

#include "platform/http.h"

namespace zarn::files {

constexpr int DELETE_SELECTED_MAX = 1000;  // entries of one bulk delete or move

Response del_file();      // POST /files/delete
Response del_folder();    // POST /folders/delete
Response del_selected();  // POST /files/delete-selected

}  // namespace zarn::files
