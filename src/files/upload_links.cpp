#include "files/upload_links.h"

#include <algorithm>

#include "core/constants.h"
#include "core/settings.h"
#include "files/hours.h"

namespace zarn::files {

bool upload_links_enabled() {
    return CONFIG.on("upload_links_enabled");
}

json upload_link_hours_default() {
    const double hours = hours_setting("upload_link_hours", UPLOAD_HOURS_DEFAULT);
    return shown_hours(std::clamp<double>(hours, 1, UPLOAD_LINK_MAX_HOURS));
}

}  // namespace zarn::files
