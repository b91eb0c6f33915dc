#include "media/streaming.h"

#include "core/settings.h"

namespace zarn::media {

bool streaming_enabled() {
    return CONFIG.on("streaming_enabled");
}

std::optional<Response> streaming_gate() {
    if (!streaming_enabled()) fail(404);
    return {};
}

}  // namespace zarn::media
