#include "scheduler/switches.h"

#include <algorithm>

#include "core/settings.h"
#include "platform/text.h"

namespace zarn::scheduler {
bool scheduler_enabled() {
    return CONFIG.on("scheduler_enabled");
}

std::optional<Response> scheduler_gate() {
    if (!scheduler_enabled()) fail(404);
    return {};
}

bool scheduler_suspended() {
    return CONFIG.on("scheduler_suspended");
}
bool jobs_net_blocked() {
    return CONFIG.on("jobs_net_blocked");
}
bool job_may_use_net(const Job& job) {
    return job.allow_net && !jobs_net_blocked();
}

Limits job_limits() {
    return {.timeout_s = int(CONFIG.bounded("job_timeout_s")),
            .mem_mb = int(CONFIG.bounded("job_mem_mb")),
            .cpu_pct = int(CONFIG.bounded("job_cpu_pct")),
            .runs_keep = int(CONFIG.bounded("job_runs_keep"))};
}

int int_in(std::string_view text, int fallback, int lo, int hi) {
    const auto number = parse_int(text);
    return number ? int(std::clamp<int64_t>(*number, lo, hi)) : fallback;
}

}  // namespace zarn::scheduler
