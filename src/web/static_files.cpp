#include "web/static_files.h"

#include <climits>

#include "core/constants.h"

namespace zarn::web {

Response static_file(const std::string& filename) {
    if (filename.find('\0') != filename.npos || filename.size() >= PATH_MAX) fail(404);
    const std::string folder = real_path(join_path(INSTALL_DIR, "static"));
    const std::string path = real_path(join_path(folder, filename));
    if (!is_within(path, folder) || !is_file(path)) fail(404);
    // Kept by the browser but asked for again with its tag: a new version's scripts count at once.
    return send_file(path, {.max_age = 0});
}

}  // namespace zarn::web
