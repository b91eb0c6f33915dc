// Runs as the service manager sees them: one transient unit each, whose name begins "vovirud-".
#pragma once

#include <string>
#include <vector>

namespace zarn::scheduler {

std::string unit_name(const std::string& job_id, double started);
// Ends everything in it at once. Never fails: there may be no such unit.
void unit_stop(const std::string& unit);
// The manager's verdict on a unit that has ended: "success", "exit-code", "timeout", "oom-kill" and
// so on, "" when it gives none. Forgets the unit.
std::string unit_result(const std::string& unit);
std::vector<std::string> running_units();  // also those that an earlier panel started

}  // namespace zarn::scheduler
