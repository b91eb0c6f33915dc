// How long links live is set in hours, which may have a fraction.
#pragma once

#include <string_view>

#include "platform/json.h"

namespace zarn::files {

double hours_setting(std::string_view key, double fallback);  // also for what is no number, or 0
json shown_hours(double hours);                               // 24, not 24.0

}  // namespace zarn::files
