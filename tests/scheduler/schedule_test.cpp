#include "scheduler/schedule.h"

#include <gtest/gtest.h>

#include "platform/process.h"
#include "platform/text.h"

namespace zarn::scheduler {
namespace {

WallTime at(const std::string& text) {  // "2026-12-23 10:00:00"
    const auto parts = split_words(text);
    const HourMinute time = hhmm(parts[1].substr(0, 5));
    return *parse_date(parts[0]) + std::chrono::hours(time.hour) +
           std::chrono::minutes(time.minute) + std::chrono::seconds(*parse_int(parts[1].substr(6)));
}

std::string shown(std::optional<WallTime> time) {
    if (!time) return "never";
    const auto day = std::chrono::floor<std::chrono::days>(*time);
    const std::chrono::year_month_day date(day);
    const auto minutes = std::chrono::duration_cast<std::chrono::minutes>(*time - day).count();
    return format("%04d-%02d-%02d %02d:%02d", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()), minutes / 60, minutes % 60);
}

TEST(Schedule, FindsTheNextTimeOnTheWall) {
    struct Case {
        Job job;
        const char *after, *next;
    };
    const auto weekly = [](int day) { return Job{.sched_type = "weekly", .sched_dow = day}; };
    const auto monthly = [](int day) { return Job{.sched_type = "monthly", .sched_dom = day}; };
    const auto once = [](const char* date) {
        return Job{.sched_type = "once", .sched_date = date};
    };
    for (const auto& [job, after, next] : std::vector<Case>{
             {{}, "2026-12-23 01:59:59", "2026-12-23 02:00"},
             {{}, "2026-12-31 02:00:00", "2027-01-01 02:00"},
             {{.sched_type = " daily ", .sched_time = "24:00"},
              "2026-12-23 10:00:00",
              "2026-12-24 00:00"},
             {{.sched_type = "Daily"}, "2026-12-23 10:00:00", "never"},
             {weekly(2), "2026-12-23 01:00:00", "2026-12-23 02:00"},  // a Wednesday
             {weekly(2), "2026-12-23 02:00:00", "2026-12-30 02:00"},
             {weekly(-1), "2026-12-23 02:00:00", "2026-12-27 02:00"},
             {monthly(31), "2026-04-10 00:00:00", "2026-05-31 02:00"},
             {monthly(30), "2026-01-30 03:00:00", "2026-03-30 02:00"},
             {monthly(0), "2026-01-30 03:00:00", "2026-02-01 02:00"},
             {monthly(1), "2026-12-01 02:00:00", "2027-01-01 02:00"},
             {once("2026-12-24"), "2026-12-23 02:00:00", "2026-12-24 02:00"},
             {once("2026-12-23"), "2026-12-23 02:00:00", "never"},
             {once("2027-02-30"), "2026-12-23 02:00:00", "never"},
         })
        EXPECT_EQ(shown(job_next_run(job, at(after))), next) << job.sched_type << after;
}

TEST(Schedule, UnderstandsCronLines) {
    for (const auto& [expr, after, next] : std::vector<std::array<const char*, 3>>{
             {"0 10 * * *", "2026-12-23 09:59:30", "2026-12-23 10:00"},
             {"0 10 * * *", "2026-12-23 10:00:00", "2026-12-24 10:00"},
             {"*/15 * * * *", "2026-12-23 10:07:59", "2026-12-23 10:15"},
             {"  5/20   8-18/5  * * 1-5 ", "2026-12-25 19:00:00", "2026-12-28 08:05"},
             {"0 12 13 * 5", "2026-12-23 12:00:00", "2026-12-25 12:00"},  // either kind of day
             {"0 12 13 * *", "2026-12-23 12:00:00", "2027-01-13 12:00"},
             {"0 0 1-31 * 1", "2026-12-23 12:00:00", "2026-12-24 00:00"},
             {"0 0 * * 7", "2026-12-23 12:00:00", "2026-12-27 00:00"},
             {"0 0 29 2 *", "2026-12-23 12:00:00", "2028-02-29 00:00"},
             {"0 0 30 2 *", "2026-12-23 12:00:00", "never"},
         })
        EXPECT_EQ(shown(cron_next(expr, at(after))), next) << expr;
}

TEST(Schedule, SaysWhatIsWrongWithACronLine) {
    constexpr const char* FIVE = "cron needs 5 fields: minute hour day-of-month month day-of-week";
    for (const auto& [expr, error] : std::vector<std::array<const char*, 2>>{
             {"", FIVE},
             {"daily", FIVE},
             {"0 0 0 * * *", FIVE},
             {"1,,2 * * * *", "empty cron field"},
             {"*/0 * * * *", "bad cron step"},
             {"1-2-3 * * * *", "bad cron range"},
             {"* * * JAN *", "bad cron value"},
             {"22-2 * * * *", "cron value out of range"},
             {"* 99999999999999999999 * * *", "cron value out of range"},
             {"x * * * 9", "cron value out of range"}})  // the last field is read first
        try {
            parse_cron(expr);
            ADD_FAILURE() << expr;
        } catch (const ValueError& problem) {
            EXPECT_STREQ(problem.what(), error) << expr;
        }
}

// In Bucharest the clocks went from 03:00 to 04:00 on 29 March 2026, and from 04:00 back to 03:00
// on 25 October.
TEST(Schedule, ANextRunIsAlwaysLaterThanNow) {
    const auto zone = [](const char* name) {
        run({"ln", "-sf", std::string("/usr/share/zoneinfo/") + name, "/etc/localtime"});
    };
    const auto utc = [](const char* time) { return double(at(time).time_since_epoch().count()); };
    zone("Europe/Bucharest");
    const Job daily{.sched_time = "03:30"}, often{.sched_type = "cron", .cron = "*/30 * * * *"};
    for (const auto& [job, now, next] : std::vector<std::tuple<Job, const char*, const char*>>{
             {daily, "2026-03-28 23:00:00", "2026-03-29 01:30:00"},  // 03:30 isn't there: 04:30
             {daily, "2026-03-29 00:50:00", "2026-03-29 01:30:00"},
             {daily, "2026-03-29 01:30:00", "2026-03-30 00:30:00"},
             {daily, "2026-10-25 00:10:00", "2026-10-25 00:30:00"},
             {daily, "2026-10-25 00:30:00", "2026-10-26 01:30:00"},  // not at the second 03:30
             {often, "2026-10-25 00:40:00", "2026-10-25 01:00:00"},  // the second 03:00
             {often, "2026-10-25 01:10:00", "2026-10-25 01:30:00"},
             {often, "2026-03-29 00:40:00", "2026-03-29 01:00:00"},
         }) {
        EXPECT_EQ(next_run_after(job, utc(now)), utc(next)) << now;
    }
    for (double time = utc("2026-10-24 20:00:00"); time < utc("2026-10-25 05:00:00"); time += 61)
        for (const Job& job : {daily, often}) EXPECT_GT(next_run_after(job, time), time);
    zone("Etc/UTC");
}

}  // namespace
}  // namespace zarn::scheduler
