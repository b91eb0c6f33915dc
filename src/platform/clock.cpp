#include "platform/clock.h"

#include <time.h>

#include <cmath>
#include <cstdlib>
#include <mutex>

#include "platform/files.h"

namespace zarn {
namespace {

double read_clock(clockid_t id) {
    timespec t{};
    clock_gettime(id, &t);
    return double(t.tv_sec) + double(t.tv_nsec) / 1e9;
}

double ahead_of_uptime() {
    return read_clock(CLOCK_REALTIME) - read_clock(CLOCK_BOOTTIME);
}
const double AHEAD_AT_START = ahead_of_uptime();

std::mutex zone_lock;

// Seconds that the host's clocks are ahead of UTC.
double zone_offset(double ts) {
    std::lock_guard lock(zone_lock);
    tzset();
    const time_t seconds = time_t(std::floor(ts));
    tm parts{};
    return localtime_r(&seconds, &parts) ? double(parts.tm_gmtoff) : 0;
}

}  // namespace

double now() {
    return read_clock(CLOCK_REALTIME);
}
double steady_now() {
    return read_clock(CLOCK_MONOTONIC);
}
double clock_set_by() {
    return ahead_of_uptime() - AHEAD_AT_START;
}
const std::string& this_boot() {
    static const std::string& id =
        *new std::string(read_file("/proc/sys/kernel/random/boot_id").substr(0, 8));
    return id;
}

void use_host_time_zone() {
    unsetenv("TZ");
    tzset();
}

std::optional<std::string> local_time(double ts, const char* pattern) {
    if (!(std::fabs(ts) < 1e17)) return {};
    std::lock_guard lock(zone_lock);
    tzset();  // with no TZ set, this looks whether /etc/localtime has changed
    time_t seconds = time_t(std::floor(ts));
    tm parts{};
    if (!localtime_r(&seconds, &parts) || parts.tm_year > 9999 - 1900 || parts.tm_year < 1 - 1900)
        return {};
    char text[200];
    return std::string(text, strftime(text, sizeof text, pattern, &parts));
}

WallTime wall_time(double ts) {
    return WallTime(std::chrono::seconds(int64_t(std::floor(ts) + zone_offset(ts))));
}

std::optional<double> moment_of(WallTime time, double after) {
    constexpr double DAY = 86400;
    const double as_utc = double(time.time_since_epoch().count());
    const double before = as_utc - zone_offset(as_utc - DAY);
    const double behind = as_utc - zone_offset(as_utc + DAY);
    // When the clocks go back they show it twice, first by the offset from before.
    const bool jumped_over = wall_time(before) != time && wall_time(behind) != time;
    if (before > after && (jumped_over || wall_time(before) == time)) return before;
    if (behind > after && !jumped_over && wall_time(behind) == time) return behind;
    return {};
}

std::string http_date(double ts) {
    time_t seconds = time_t(ts);
    tm parts{};
    gmtime_r(&seconds, &parts);
    char text[40];
    return std::string(text, strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts));
}

std::optional<double> parse_http_date(std::string_view text) {
    tm parts{};
    std::string whole(text);
    const char* end = strptime(whole.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &parts);
    if (!end || *end) return {};
    return double(timegm(&parts));
}

}  // namespace zarn
