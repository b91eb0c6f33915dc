#include "files/hours.h"

#include <cmath>

#include "core/settings.h"
#include "platform/text.h"

namespace zarn::files {

double hours_setting(std::string_view key, double fallback) {
    const json stored = CONFIG.get(key);
    if (!truthy(stored)) return fallback;
    const double hours = stored.is_string() ? parse_real(stored.get_string()).value_or(fallback)
                                            : real_of(stored, fallback);
    return std::isfinite(hours) ? hours : fallback;
}

json shown_hours(double hours) {
    return hours == std::trunc(hours) ? json(int64_t(hours)) : json(hours);
}

}  // namespace zarn::files
