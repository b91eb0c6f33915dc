// The folder actions of the home page and the file browser.
#pragma once

#include "platform/http.h"

namespace zarn::files {

Response make_folder();    // POST /folders/create
Response rename_folder();  // POST /folders/rename
Response move_folder();    // POST /folders/move
Response move_files();     // POST /move

// Boot step. A power cut can leave a folder in its new place with its former owner, and scheduled jobs
// that still look for it in the old one.
void finish_moves();

}  // namespace zarn::files
