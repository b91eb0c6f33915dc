// How busy the host is at this moment, read from the kernel; nothing is kept between calls.
#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "platform/json.h"

namespace zarn::reports {

// {mem {total avail used pct total_h used_h avail_h} cores ncpu load load_pct time tz}. Watches the
// processors for a quarter of a second.
json_object system_stats();

// --- Its parts, on the text of "/proc/stat" and "/proc/meminfo" ---

struct CoreTimes {
    int64_t total = 0, idle = 0;  // ticks since the start
};
std::map<int, CoreTimes> read_cpu_stat(std::string_view text);  // by the core's number
std::vector<double> cpu_per_core(const std::map<int, CoreTimes>& before,
                                 const std::map<int, CoreTimes>& after);  // busy per cent
json_object mem_info(std::string_view text);

}  // namespace zarn::reports
