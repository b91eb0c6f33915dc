#include "files/upload_links.h"

#include "core/settings.h"

namespace zarn::files {

bool upload_links_enabled() {
    return CONFIG.on("upload_links_enabled");
}

}  // namespace zarn::files
