#include "scheduler/switches.h"

#include "core/settings.h"

namespace zarn::scheduler {

bool scheduler_enabled() {
    return CONFIG.on("scheduler_enabled");
}

std::optional<Response> scheduler_gate() {
    if (!scheduler_enabled()) fail(404);
    return {};
}

}  // namespace zarn::scheduler
