// The folder actions of the home page and the file browser.
#pragma once

#include "platform/http.h"

namespace zarn::files {

Response make_folder();    // POST /folders/create
Response rename_folder();  // POST /folders/rename
Response move_folder();    // POST /folders/move
Response move_files();     // POST /move

}  // namespace zarn::files
