#include "scheduler/switches.h"

#include <algorithm>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/text.h"

namespace zarn::scheduler {
namespace {

int limit(std::string_view key, int fallback, int lo, int hi) {
    const json value = CONFIG.get(key);
    if (!truthy(value)) return fallback;
    if (const auto text = value.if_string()) return int_in(*text, fallback, lo, hi);
    if (value.is_bool()) return std::clamp(1, lo, hi);
    if (!value.is_number()) return fallback;
    return int(std::clamp(real_of(value), double(lo), double(hi)));
}

}  // namespace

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
    return {
        limit("job_timeout_s", JOB_TIMEOUT_DEFAULT, JOB_TIMEOUT_MIN, JOB_TIMEOUT_MAX),
        limit("job_mem_mb", JOB_MEM_DEFAULT, JOB_MEM_MIN, JOB_MEM_MAX),
        limit("job_cpu_pct", JOB_CPU_DEFAULT, JOB_CPU_MIN, JOB_CPU_MAX),
        limit("job_runs_keep", JOB_RUNS_KEEP_DEFAULT, JOB_RUNS_KEEP_MIN, JOB_RUNS_KEEP_MAX),
    };
}

int int_in(std::string_view text, int fallback, int lo, int hi) {
    const auto number = parse_int(text);
    return number ? int(std::clamp<int64_t>(*number, lo, hi)) : fallback;
}

}  // namespace zarn::scheduler
