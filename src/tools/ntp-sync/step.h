// How far the clock may be moved without being told to.
#pragma once

#include <cmath>
#include <cstdint>

namespace zarn {

// 0 when it may go from `clock` to `time`, else the whole days between them. A clock from before
// September 2020 was never set and may go anywhere.
inline int days_too_far(int64_t time, double clock) {
    constexpr double DAY = 86400, MAX_STEP = 400 * DAY, SET_SINCE = 1600000000;
    const double step = std::fabs(double(time) - clock);
    return step > MAX_STEP && clock >= SET_SINCE ? int(step / DAY) : 0;
}

}  // namespace zarn
