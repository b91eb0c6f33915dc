// Upload links: guests who know one can leave files in one folder.
#pragma once

namespace zarn::files {

bool upload_links_enabled();

}  // namespace zarn::files
