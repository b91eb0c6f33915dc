// When jobs run. Schedules are times on the wall: a job at 02:00 stays at 02:00 when the clocks
// change.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "scheduler/jobs.h"

namespace zarn::scheduler {

// "minute hour day-of-month month day-of-week", each a list of "*", numbers and ranges, with steps:
// "*/15 8-18 * * 1-5". Where both kinds of days are given, either is enough. Sunday is 0.
struct Cron {
    std::set<int> mins, hours, doms, mons, dows;
    bool dom_any = false, dow_any = false;
};
Cron parse_cron(std::string_view expr);  // ValueError with a text for people
constexpr size_t CRON_MAX = 500;         // characters: enough to list every value
// The first whole minute later than `after`; nothing within ten years for "0 0 30 2 *".
std::optional<WallTime> cron_next(std::string_view expr, WallTime after);

struct HourMinute {
    int hour = 0, minute = 0;
    std::string text() const;  // "07:05"
};
HourMinute hhmm(std::string_view text);  // midnight for what is no time of day

std::optional<std::chrono::local_days> parse_date(const std::string& text);  // "2026-12-31"

std::optional<WallTime> job_next_run(const Job& job, WallTime after);
// The same as a time that can be stored, always later than `after`.
std::optional<double> next_run_after(const Job& job, double after = now());
// It was to run once, and that time has passed: it never would.
bool is_over(const Job& job);

// Stores when a job runs next, by its schedule as it is stored now. A one-time job without a next
// run is switched off.
void job_reschedule(const std::string& id, double after = now());
// Nobody makes up for runs that were missed while none could begin: jobs that were due until then wait for
// their next one. But those in `waiting`, which jobs_due() gave, still wait for a slot. Older settings that
// were put back can't know who has run since: by the time alone, those jobs would run again.
std::string jobs_due(double until);
void skip_missed_runs(double until = now(), const std::string& waiting = "");

// After the host's time zone has changed: 02:00 is at another time now.
void follow_time_zone();

std::string schedule_describe(const Job& job);  // "Every day at 02:00", in the user's language

}  // namespace zarn::scheduler
