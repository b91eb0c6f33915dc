// Times are seconds since the epoch with a fraction, as they are stored.
#pragma once

#include <chrono>
#include <optional>
#include <string>

namespace zarn {

double now();
double steady_now();    // for measuring spans: never jumps, and begins anew when the machine does
double clock_set_by();  // seconds by which the wall clock has been set since the program started
const std::string& this_boot();  // names the start of the machine, for spans that outlive a program

// strftime in the host's time zone, which may change while the program runs; nothing for a time
// that the calendar can't express. `use_host_time_zone` comes first in main, before any thread.
void use_host_time_zone();
std::optional<std::string> local_time(double ts, const char* pattern);

// What the clocks on the wall show there, in whole seconds: schedules are made of such times.
using WallTime = std::chrono::local_seconds;
WallTime wall_time(double ts);
// When the clocks show that time for the first time after `after`; nothing if they did before. A
// time that they jump over comes as much later as they jump.
std::optional<double> moment_of(WallTime time, double after);

std::string http_date(double ts);  // "Tue, 22 Dec 2026 10:00:00 GMT"
std::optional<double> parse_http_date(std::string_view text);

}  // namespace zarn
