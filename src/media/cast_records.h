// What each user cast last, and how far the TV got: with that, any browser of the same user joins
// the film that runs, or goes on where it stopped. Kept in "cast_state.json".
#pragma once

#include <optional>
#include <string>

#include "platform/json.h"

namespace zarn::media {

struct CastRecord {
    std::string vid;            // media_id() of the film
    std::optional<double> pos;  // seconds; nothing until a TV or a page has told
    double dur = 0;             // 0: unknown
    std::string mtok;           // the cast token through which the TV plays it
    json_array subs;            // its subtitles as /cast/mint gave them
    std::string name;
    std::string sid;     // of the session that a page can join
    double changed = 0;  // by the steady clock: setting the other one loses no place
    bool stopped = false;

    double age() const;    // seconds since then
    bool is_live() const;  // a TV still reports it
    double place() const;  // where the film is by now
    bool is_over() const;  // at its end, or nearly
};

void load_cast_records();  // once, before the first request

// News about a cast: what is missing or empty leaves the record as it is. Another film begins a new
// record.
struct CastNews {
    std::string vid;
    std::optional<double> pos;
    double dur = 0;
    std::string mtok;
    std::optional<json_array> subs;
    std::string name;
    std::string sid;
};
void cast_state_note(const std::string& user, const CastNews& news);
// The place stays: the film can go on from there. Returns the record as it is now, nothing when
// there was none to stop. `pos` is what the page saw, 0 when it doesn't know.
// `vid` is the film that is meant: another one's record stays as it is. "": whichever there is.
std::optional<CastRecord> cast_state_stop(const std::string& user, const std::string& vid,
                                          double pos);
std::optional<CastRecord> cast_state_clear(const std::string& user,
                                           const std::string& vid = "");  // what it was

std::optional<CastRecord> cast_record(const std::string& user);  // nothing when older than 6 hours
double cast_resume_pos(const std::string& user, const std::string& vid);  // 0: from the beginning

// A number, or a text that reads as one; what is missing or empty is 0. Nothing for all else, nor
// for what is infinite or would become so: browsers can't read that.
std::optional<double> finite_number(const json& value);

}  // namespace zarn::media
