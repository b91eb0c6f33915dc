/*
 * Keeps one record per user in memory and writes all of them to a file after each change. News
 * from pages and TVs is merged into the record, and the place of a running film is worked out from
 * its last report and the time since. Ages follow the steady clock; only the file holds wall-clock
 * times, converted on the way out and in. One lock covers the map and the writing, so the file
 * follows the order of the changes.
 */
#include "media/cast_records.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"

namespace zarn::media {
namespace {

constexpr int CAST_STATE_TTL = 21600;
constexpr int CAST_BEAT_EVERY = 15;
// 45 seconds: a TV may miss two beats in a row and still count as playing.
constexpr int CAST_BEAT_STALE = CAST_BEAT_EVERY * 3;

// A film of 3600 seconds is over from 3590 on, and then starts at the beginning again.
constexpr double END_MARGIN = 10;
constexpr double MOST_SECONDS = 1e12;  // of a place, and of a time

struct {
    std::mutex lock;
    std::map<std::string, CastRecord> records;
} state;

double tenths(double seconds) {
    return std::round(std::max(0.0, seconds) * 10) / 10;
}

json_object stored(const std::string& user, const CastRecord& record) {
    json_object entry{{"vid", record.vid}};
    // Left out while unknown, so that restored() can tell that from a place of 0.
    if (record.pos) entry["pos"] = *record.pos;
    if (record.dur > 0) entry["dur"] = record.dur;
    if (!record.mtok.empty()) {
        entry["mtok"] = record.mtok;
        entry["subs"] = record.subs;
    }
    if (!record.name.empty()) entry["name"] = record.name;
    if (!record.sid.empty()) entry["sid"] = record.sid;
    entry["user"] = user;
    // The steady clock means nothing after a reboot, so the age becomes a wall-clock time: 30
    // seconds old at 1000 is stored as 970, and read at 1600 it is 630 seconds old.
    entry["ts"] = now() - record.age();
    if (record.stopped) entry["stopped"] = true;
    return entry;
}

// Nothing for a damaged entry.
std::optional<CastRecord> restored(const json& entry) {
    const auto pos = finite_number(member(entry, "pos")), dur = finite_number(member(entry, "dur")),
               ts = finite_number(member(entry, "ts"));
    CastRecord record{.vid = text_of(member(entry, "vid"))};
    // Missing numbers read as 0 and pass; damaged means no film or a value that isn't a number.
    if (record.vid.empty() || !pos || !dur || !ts) return {};
    if (!member(entry, "pos").is_null()) record.pos = *pos;
    record.dur = *dur;
    // A box without a battery may begin in the past.
    record.changed = steady_now() - std::max(0.0, now() - *ts);
    record.mtok = text_of(member(entry, "mtok"));
    if (const auto* subs = member(entry, "subs").if_array()) record.subs = *subs;
    record.name = text_of(member(entry, "name"));
    record.sid = text_of(member(entry, "sid"));
    record.stopped = truthy(member(entry, "stopped"));
    return record;
}

// With the lock held. The file holds valid tokens: it is for the panel alone.
void save_records() {
    // The file is replaced as a whole. If that fails, the records in memory still hold and the
    // next change tries again.
    json_object all;
    for (const auto& [user, record] : state.records) all[user] = stored(user, record);
    try {
        replace_file(CAST_STATE_FILE, dump_json(all), 0600);
    } catch (const OsError& error) {
        log_warning("cast records not saved: %s", error);
    }
}

// With the lock held.
auto record_of(const std::string& user, const std::string& vid) {
    // Doesn't look at the age: a record that cast_record() no longer shows can still be found, and
    // cleared, here.
    const auto found = state.records.find(user);
    const bool meant = found != state.records.end() && (vid.empty() || found->second.vid == vid);
    return meant ? found : state.records.end();
}

}  // namespace

double CastRecord::age() const {
    return steady_now() - changed;
}

bool CastRecord::is_live() const {
    return !stopped && age() <= CAST_BEAT_STALE;
}

// A place of 600 reported 20 seconds ago gives 620. After 45 seconds without news it falls back to
// 600, the last that is known.
double CastRecord::place() const {
    // While the TV plays, the film has gone on since its last report.
    return pos ? *pos + (is_live() ? age() : 0) : 0;
}

bool CastRecord::is_over() const {
    // With an unknown length, 0, a film is never over.
    return dur > 0 && place() >= dur - END_MARGIN;
}

void load_cast_records() {
    json all;
    try {
        all = parse_json(read_file(CAST_STATE_FILE));
    } catch (const OsError&) {  // nobody has cast anything yet
    } catch (const ValueError& error) {
        log_warning("cast records not loaded: %s", error);
    }
    // After either error `all` is still null, and the panel starts without records. One damaged
    // entry below costs only itself.
    if (!all.is_object()) return;
    for (const auto& [user, entry] : all.get_object())
        if (auto record = restored(entry)) state.records[std::string(user)] = std::move(*record);
}

void cast_state_note(const std::string& user, const CastNews& news) {
    std::lock_guard lock(state.lock);
    CastRecord& record = state.records[user];
    // A user's first record has just been made with an empty id, so it takes this way too. Place,
    // token and stopped mark of the earlier film all go.
    if (record.vid != news.vid) record = {.vid = news.vid};
    if (news.pos) {
        record.pos = std::max(0.0, *news.pos);
        record.stopped = false;
    }
    if (news.dur > 0) record.dur = news.dur;
    if (!news.mtok.empty()) record.mtok = news.mtok;
    if (news.subs) record.subs = *news.subs;
    if (!news.name.empty()) record.name = news.name;
    if (!news.sid.empty()) record.sid = news.sid;
    // The time belongs to the place: a film that is only asked for again hasn't moved since.
    if (news.pos || !record.pos) record.changed = steady_now();
    save_records();
}

std::optional<CastRecord> cast_state_stop(const std::string& user, const std::string& vid,
                                          double pos) {
    // This refuses records that are too old. It takes the lock itself, so it must come before the
    // guard; the record is then looked up again, as it may have gone in between.
    if (!cast_record(user)) return {};
    std::lock_guard lock(state.lock);
    const auto found = record_of(user, vid);
    if (found == state.records.end()) return {};
    CastRecord& record = found->second;
    // What the page saw wins. Otherwise the estimate is fixed now, before `stopped` is set: after
    // that, place() would no longer add the time since the last report.
    if (pos > 0)
        record.pos = pos;
    else if (record.pos)
        record.pos = record.place();
    record.stopped = true;
    // There is no session left to join. Token and subtitles stay, so that a later mint can give
    // out the same addresses.
    record.sid.clear();
    record.changed = steady_now();
    save_records();
    return record;
}

std::optional<CastRecord> cast_state_clear(const std::string& user, const std::string& vid) {
    std::lock_guard lock(state.lock);
    const auto found = record_of(user, vid);
    if (found == state.records.end()) return {};
    // Moved out before erase() destroys it; the caller still needs its token and name.
    CastRecord gone = std::move(found->second);
    state.records.erase(found);
    save_records();
    return gone;
}

// Returns a copy, which stays valid without the lock but doesn't follow later changes.
std::optional<CastRecord> cast_record(const std::string& user) {
    std::lock_guard lock(state.lock);
    const auto found = state.records.find(user);
    if (found == state.records.end() || found->second.age() > CAST_STATE_TTL) return {};
    return found->second;
}

double cast_resume_pos(const std::string& user, const std::string& vid) {
    const auto record = cast_record(user);
    // Another film, a record that is too old and a film at its end all start at 0.
    return record && record->vid == vid && !record->is_over() ? tenths(record->place()) : 0;
}

std::optional<double> finite_number(const json& value) {
    if (!truthy(value)) return 0;
    const auto number = value.is_string()   ? parse_real(text_of(value))
                        : value.is_number() ? std::optional(value.to_number<double>())
                                            : std::nullopt;
    // NaN fails this comparison too, so it is turned down along with infinity and 2e12.
    return number && std::abs(*number) <= MOST_SECONDS ? number : std::nullopt;
}

}  // namespace zarn::media
