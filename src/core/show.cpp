#include "core/show.h"

#include <algorithm>
#include <cmath>

#include "platform/clock.h"
#include "platform/text.h"

namespace zarn {

std::string fmt_ts(const json& ts) {
    auto time = ts.is_string()   ? parse_real(ts.get_string())
                : ts.is_number() ? std::optional(real_of(ts))
                                 : std::nullopt;
    auto text = time ? local_time(*time, "%Y-%m-%d %H:%M") : std::nullopt;
    return text.value_or("—");
}

std::string human(double bytes) {
    for (auto unit : {"B", "KB", "MB", "GB", "TB", "PB"}) {
        if (bytes < 1024) return format(*unit == 'B' ? "%.0f %s" : "%.1f %s", bytes, unit);
        bytes /= 1024;
    }
    return format("%.1f EB", bytes);
}

std::string human(Room room) {
    return human(double(room.bytes()));
}

json shown_number(double number) {
    return number == std::trunc(number) ? json(int64_t(number)) : json(number);
}

std::string disp(std::string_view path) {
    return valid_utf8(path);
}

std::string first_six(std::vector<std::string> names) {
    names.resize(std::min<size_t>(names.size(), 6));
    return join(names, ", ");
}

}  // namespace zarn
