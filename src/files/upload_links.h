// Upload links: guests who know one can leave files in one folder.
#pragma once

#include "platform/json.h"

namespace zarn::files {

bool upload_links_enabled();
json upload_link_hours_default();  // how long a new one lives unless its maker says otherwise

}  // namespace zarn::files
