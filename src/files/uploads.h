// Uploads by signed-in users: one file a request, into a folder or into sub-folders made for it.
#pragma once

#include "platform/http.h"

namespace zarn::files {

Response upload();  // POST /upload

}  // namespace zarn::files
