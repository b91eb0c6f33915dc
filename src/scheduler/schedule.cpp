#include "scheduler/schedule.h"

#include <algorithm>
#include <cmath>

#include "core/db.h"
#include "core/texts.h"
#include "platform/errors.h"
#include "platform/text.h"

namespace zarn::scheduler {
namespace {

using namespace std::chrono;

std::optional<int> number(std::string_view text) {
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return {};
    return int(std::min<int64_t>(*parse_int(text), 1'000'000));
}

std::set<int> cron_field(std::string_view spec, int lo, int hi) {
    std::set<int> values;
    for (const std::string& part : split(spec, ",")) {
        std::string base = trim(part);
        if (base.empty()) throw ValueError("empty cron field");
        int step = 1;
        if (const size_t slash = base.find('/'); slash != base.npos) {
            step = number(base.substr(slash + 1)).value_or(0);
            if (step < 1) throw ValueError("bad cron step");
            base = trim(base.substr(0, slash));
        }
        int start = lo, end = hi;
        if (const size_t dash = base.find('-'); dash != base.npos) {
            const auto from = number(trim(base.substr(0, dash)));
            const auto to = number(trim(base.substr(dash + 1)));
            if (!from || !to) throw ValueError("bad cron range");
            start = *from, end = *to;
        } else if (!base.empty() && base != "*") {
            const auto only = number(base);
            if (!only) throw ValueError("bad cron value");
            start = end = *only;
        }
        if (start > end || start < lo || end > hi) throw ValueError("cron value out of range");
        for (int value = start; value <= end; value += step) values.insert(value);
    }
    return values;
}

bool cron_day_ok(const Cron& cron, local_days day) {
    const bool dom = cron.doms.contains(int(unsigned(year_month_day(day).day())));
    const bool dow = cron.dows.contains(int(weekday(day).c_encoding()));
    if (cron.dom_any) return cron.dow_any || dow;
    return cron.dow_any ? dom : dom || dow;
}

bool runs_every_hour(const Job& job) {
    return trim(job.sched_type) == "cron" && parse_cron(job.cron).hours.size() == 24;
}

std::optional<WallTime> next_monthly(int dom, seconds time, WallTime after) {
    const year_month_day today(floor<days>(after));
    for (int i = 0; i < 60; i++) {
        const year_month_day date = today.year() / today.month() / day(1) + months(i);
        const year_month_day wanted = date.year() / date.month() / day(unsigned(dom));
        if (!wanted.ok()) continue;  // this month is shorter
        if (const WallTime run = local_days(wanted) + time; run > after) return run;
    }
    return {};
}

// A line for that job at that time.
std::string turn_of(const Job& job) {
    return format("%s %.0f\n", job.id, job.next_run.value_or(0));
}

}  // namespace

Cron parse_cron(std::string_view expr) {
    const auto fields = split_words(expr);
    if (fields.size() != 5)
        throw ValueError("cron needs 5 fields: minute hour day-of-month month day-of-week");
    Cron cron;
    cron.dows = cron_field(fields[4], 0, 7);
    if (cron.dows.erase(7)) cron.dows.insert(0);
    cron.mins = cron_field(fields[0], 0, 59);
    cron.hours = cron_field(fields[1], 0, 23);
    cron.doms = cron_field(fields[2], 1, 31);
    cron.mons = cron_field(fields[3], 1, 12);
    cron.dom_any = fields[2] == "*";
    cron.dow_any = fields[4] == "*";
    return cron;
}

std::optional<WallTime> cron_next(std::string_view expr, WallTime after) {
    constexpr int MOST_DAYS = 3700;
    const Cron cron = parse_cron(expr);
    const local_days today = floor<days>(after);
    for (local_days date = today; date < today + days(MOST_DAYS); date += days(1)) {
        if (!cron.mons.contains(int(unsigned(year_month_day(date).month())))) continue;
        if (!cron_day_ok(cron, date)) continue;
        for (const int hour : cron.hours)
            for (const int minute : cron.mins)
                if (const WallTime run = date + hours(hour) + minutes(minute); run > after)
                    return run;
    }
    return {};
}

std::string HourMinute::text() const {
    return format("%02d:%02d", hour, minute);
}

HourMinute hhmm(std::string_view text) {
    const size_t colon = std::min(text.find(':'), text.size());
    const auto hour = parse_int(text.substr(0, colon));
    const auto minute = colon < text.size() ? parse_int(text.substr(colon + 1)) : std::nullopt;
    if (!hour || !minute || *hour < 0 || *hour > 23 || *minute < 0 || *minute > 59) return {};
    return {int(*hour), int(*minute)};
}

std::optional<std::chrono::local_days> parse_date(const std::string& text) {
    if (text.size() > std::string_view("2026-12-31").size()) return {};
    const auto parts = split(text, "-");
    if (parts.size() != 3 || parts[0].size() != 4) return {};
    const auto y = number(parts[0]), m = number(parts[1]), d = number(parts[2]);
    if (!y || !m || !d || *y < 1 || *m > 12 || *d > 31) return {};
    const year_month_day date{year(*y), month(unsigned(*m)), day(unsigned(*d))};
    if (!date.ok()) return {};
    return local_days(date);
}

std::optional<WallTime> job_next_run(const Job& job, WallTime after) {
    const std::string type = trim(job.sched_type);
    const auto [hour, minute] = hhmm(job.sched_time);
    const seconds time = hours(hour) + minutes(minute);
    const local_days today = floor<days>(after);
    if (type == "cron") {
        try {
            return cron_next(job.cron, after);
        } catch (const ValueError&) {
            return {};  // stored by somebody else than the form
        }
    }
    if (type == "once") {
        const auto date = parse_date(job.sched_date);
        if (!date || *date + time <= after) return {};
        return *date + time;
    }
    if (type == "daily") return today + time > after ? today + time : today + days(1) + time;
    if (type == "weekly") {
        const weekday wanted(unsigned(((job.sched_dow + 1) % 7 + 7) % 7));  // Monday is 0 there
        const WallTime run = today + (wanted - weekday(today)) + time;
        return run > after ? run : run + days(7);
    }
    if (type == "monthly")
        return next_monthly(job.sched_dom ? std::clamp(job.sched_dom, 1, 31) : 1, time, after);
    return {};
}

std::optional<double> next_run_after(const Job& job, double after) {
    const WallTime wall = wall_time(after);
    auto run = job_next_run(job, wall);
    // What runs every hour does so in both of those that the clocks show when they go back.
    if (run && *run - wall <= hours(1) && runs_every_hour(job))
        return std::floor(after) + double((*run - wall).count());
    // Where the clocks went back, the next time on the wall may have been already.
    for (; run; run = job_next_run(job, *run))
        if (const auto moment = moment_of(*run, after)) return moment;
    return {};
}

bool is_over(const Job& job) {
    return job.sched_type == "once" && !job.next_run;
}

void job_reschedule(const std::string& id, double after) {
    db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");  // nobody saves another schedule meanwhile
        const auto row = d.one("SELECT * FROM jobs WHERE id = ?", id);
        if (!row) return;
        const Job job = job_row(*row);
        const auto next = next_run_after(job, after);
        const bool enabled = job.enabled && (next || job.sched_type != "once");
        if (next == job.next_run && enabled == job.enabled) return;  // asked again and again
        d.run("UPDATE jobs SET next_run = ?, enabled = ? WHERE id = ?", next, enabled, id);
    });
}

std::string jobs_due(double until) {
    std::string due;
    for (const Job& job : jobs_for())
        if (job.enabled && job.next_run <= until) due += turn_of(job);
    return due;
}

void skip_missed_runs(double until, const std::string& waiting) {
    // Others keep their time. It can't always be found again: 03:30 was put off to 04:30 when the
    // clocks jumped to 04:00.
    for (const Job& job : jobs_for())
        if (job.enabled && job.next_run <= until && waiting.find(turn_of(job)) == waiting.npos)
            job_reschedule(job.id);
}

void follow_time_zone() {
    const double time = now();
    for (const Job& job : jobs_for())
        // What is due runs, and so does what would be over by the new time without having run.
        if (job.next_run.value_or(0) > time && next_run_after(job, time)) job_reschedule(job.id);
}

std::string schedule_describe(const Job& job) {
    const std::string type = trim(job.sched_type);
    const std::string time = job.sched_time.empty() ? "00:00" : job.sched_time;
    if (type == "daily") return fill(t("sch_every_day"), {{"time", time}});
    if (type == "weekly") {
        static constexpr const char* DAYS[] = {"dow_mon", "dow_tue", "dow_wed", "dow_thu",
                                               "dow_fri", "dow_sat", "dow_sun"};
        return fill(t("sch_every_week"),
                    {{"day", t(DAYS[(job.sched_dow % 7 + 7) % 7])}, {"time", time}});
    }
    if (type == "monthly")
        return fill(t("sch_every_month"),
                    {{"day", std::to_string(job.sched_dom ? job.sched_dom : 1)}, {"time", time}});
    if (type == "once")
        return fill(t("sch_once_on"),
                    {{"date", job.sched_date.empty() ? "?" : job.sched_date}, {"time", time}});
    if (type == "cron") return "cron: " + job.cron;
    return "—";
}

}  // namespace zarn::scheduler
