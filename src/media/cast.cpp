#include "media/cast.h"

#include "core/constants.h"
#include "core/settings.h"

namespace zarn::media {

std::string cast_app_id() {
    const std::string own = CONFIG.text("cast_app_id");
    return own.empty() ? DEFAULT_CAST_APP_ID : own;
}

json cast_last() {
    return nullptr;
}  // no route records casts yet

}  // namespace zarn::media
