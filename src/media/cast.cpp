/*
 * Answers the requests of pages and TVs about a cast. A page's mint turns a path token into a
 * film, has cast tokens issued for it and its subtitles, and notes them in the user's record. The
 * TV then sends beats that carry the film's token, and these move the place in that record on;
 * pages report, stop or reset the same record. No state is held here: places live with the cast
 * records, access with the cast tokens, and the handlers change both where a cast begins or ends.
 */
#include "media/cast.h"

#include <algorithm>
#include <cmath>

#include "accounts/links.h"
#include "core/constants.h"
#include "core/settings.h"
#include "core/show.h"
#include "media/cast_records.h"
#include "media/cast_tokens.h"
#include "media/kinds.h"
#include "media/subtitles.h"
#include "media/tokens.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/forms.h"
#include "web/login_log.h"

namespace zarn::media {
namespace {

constexpr size_t MOST_SUBTITLES = 100;  // each has a token of its own

// Stands in for the page in `deploy`: it plays, and reports nothing.
constexpr const char* PLAIN_RECEIVER = R"(<!doctype html>
<html><body style="margin:0;background:#000"><cast-media-player></cast-media-player>
<script src="https://www.gstatic.com/cast/sdk/libs/caf_receiver/v3/cast_receiver_framework.js"></script>
<script>cast.framework.CastReceiverContext.getInstance().start();</script></body></html>
)";

// Only for requests from a signed-in page. A beat comes from the TV, so cast_beat goes by the
// owner of its token instead.
std::string me() {
    return session().text("user");
}

// The clamp comes before the conversion, since a double beyond the range of int64_t has no defined
// result. Hours aren't limited to two digits: 3725.9 gives 1:02:05, a negative number 0:00:00.
std::string hms(double seconds) {
    const auto whole = int64_t(std::clamp(seconds, 0.0, 1e15));
    return format("%d:%02d:%02d", whole / 3600, whole % 3600 / 60, whole % 60);
}

// A field that is missing or empty counts as 0; nothing comes back only for text that isn't a
// usable number.
std::optional<double> sent_number(std::string_view field) {
    return finite_number(json(request().form().get(field)));
}

std::string sent_film() {  // its id; "" from pages that don't say
    return cut(request().form().get("vid"), 32);
}

// What a TV's report says, at most that long.
std::string said(const json& report, std::string_view name, size_t most) {
    // Missing, null and empty values all become "", which cast_state_note takes as no news. A
    // number is turned into text.
    const json& value = member(report, name);
    return truthy(value) ? cut(format("%s", value), most) : "";
}

// A bad path token, a path that isn't a file and a file that can't be cast all end in the same
// 404, so callers get a usable path or don't go on.
std::string film_to_cast() {
    std::string path;
    try {
        path = storage::safe_entry(storage::detok(web::sent("subpath")));
    } catch (const ValueError&) {
        fail(404);
    }
    if (!is_file(path) || !is_castable(path)) fail(404);
    return path;
}

// The token of the film and those of its subtitles, which stand at the end of their addresses.
std::vector<std::string> tokens_of(const CastRecord& record) {
    // The film's token comes first, then the subtitles' in the order of the record. Freeing and
    // renewing go through this list, so that a film and its subtitles stay usable together.
    std::vector<std::string> tokens{record.mtok};
    for (const json& subtitle : record.subs)
        tokens.push_back(base_name(text_of(member(subtitle, "abs"))));
    return tokens;
}

CastNews new_cast(const std::string& film, const std::string& vid) {
    std::vector<Subtitle> subtitles = subtitles_beside(film, false);
    if (subtitles.size() > MOST_SUBTITLES) subtitles.resize(MOST_SUBTITLES);
    // The film is the first grant and subtitle i is grant i + 1. The tokens are read back by the
    // same positions below, so the order must not change on one side alone.
    std::vector<CastGrant> grants{{film, me(), "media"}};
    for (const Subtitle& subtitle : subtitles) grants.push_back({subtitle.path, me(), "sub"});
    const std::vector<std::string> tokens = issue_cast_tokens(grants);

    json_array subs;
    for (size_t i = 0; i < subtitles.size(); i++)
        subs.push_back({{"label", subtitles[i].label},
                        {"lang", subtitles[i].lang},
                        {"abs", accounts::ext_url("subtitle", {{"token", tokens[i + 1]}})}});
    // Neither place nor name is set: the place of a known film is left alone, and the name arrives
    // with the first beat.
    return {.vid = vid, .mtok = tokens[0], .subs = subs};
}

}  // namespace

// Both are needed after a restart: cast_mint gives out a recorded token again only while the token
// store still knows it.
void load_casts() {
    load_cast_tokens();
    load_cast_records();
}

// The tokens go first: a beat that arrives after that is turned down in cast_beat before it can
// write a new record for this user.
void delete_all_of(const std::string& user) {
    withdraw_cast_tokens_of(user);
    cast_state_clear(user);
}

std::string cast_app_id() {
    const std::string own = CONFIG.text("cast_app_id");
    return own.empty() ? DEFAULT_CAST_APP_ID : own;
}

// A film within its last seconds counts as no cast, as does a record that is too old. The place is
// the estimate for this moment, rounded to tenths: 83.46 becomes 83.5.
json cast_last() {
    const auto record = cast_record(me());
    if (!record || record->is_over()) return nullptr;
    return {{"vid", record->vid}, {"pos", std::round(record->place() * 10) / 10},
            {"dur", record->dur}, {"live", record->is_live()},
            {"sid", record->sid}, {"name", disp(record->name)}};
}

// The file is read for each request, so a changed page takes effect without a restart. If it can't
// be read, the plain receiver still lets a TV play.
Response cast_receiver() try {
    return Response(read_file(join_path(INSTALL_DIR, "deploy/cast-receiver.html")));
} catch (const OsError&) {
    return Response(PLAIN_RECEIVER);
}

Response cast_app_id_json() {
    return json_response({{"appId", cast_app_id()}});
}

Response cast_mint() {
    const std::string film = film_to_cast(), vid = media_id(film), name = base_name(film);
    const double pos = cast_resume_pos(me(), vid);
    const auto before = cast_record(me());
    // Three things must hold for reuse: there is a record, it is about this very film, and its
    // token is still valid for media. Otherwise new_cast issues a fresh set.
    const bool again = before && before->vid == vid && is_cast_token(before->mtok, "media");
    // The same addresses, so that a page that reconnects changes nothing for the TV. Unless a TV
    // still plays, another one may take them over.
    if (again && !before->is_live()) free_cast_tokens(tokens_of(*before));
    if (again) renew_cast_tokens(tokens_of(*before));
    const CastNews news = again ? CastNews{.vid = vid, .mtok = before->mtok, .subs = before->subs}
                                : new_cast(film, vid);
    log_info("cast mint user=%s ip=%s file=%s %spos=%s", me(), web::client_ip(), disp(name),
             again ? "REUSED token " : "", pos);
    // The news has no place, so the same film keeps its old one, and its stopped mark, until
    // somebody reports. Another film replaces the record, with all that it held.
    cast_state_note(me(), news);

    const std::string type = guess_type(name);
    return json_response({{"media", accounts::ext_url("media", {{"token", news.mtok}})},
                          {"mime", type.empty() ? "video/mp4" : type},
                          {"name", disp(name)},
                          {"subs", *news.subs},
                          {"vid", vid},
                          {"pos", pos}});
}

// There is no session here: the token says which film this is and whose. Reports that can't be
// used get the same empty answer as good ones.
Response cast_beat() {
    const json report = request().body_json(64 << 10);
    const std::string token = said(report, "tok", 128), ip = web::client_ip();
    const auto film = consume_cast_token(token, ip, "media");
    // A missing number is 0 and passes; one like "abc" makes the whole report void.
    const auto pos = finite_number(member(report, "pos")),
               dur = finite_number(member(report, "dur"));
    if (!film || !pos || !dur) return empty_response();

    // The name that the TV heard from a page is a label for the log: whose record it is follows
    // from the token.
    const std::string claim = said(report, "user", 64), cid = said(report, "cid", 32);
    // With owner a and claim b the log shows a(claims:b); without a claim, or with the right one,
    // just a.
    const std::string who = claim.empty() || claim == film->owner
                                ? film->owner
                                : format("%s(claims:%s)", film->owner, claim);
    const std::string name = base_name(film->path);
    if (said(report, "ev", 8) == "stop") {
        cast_state_clear(film->owner);
        log_info("cast beat user=%r cid=%r ip=%s file=%r STOP", who, cid, ip, disp(name));
        return empty_response();
    }
    // A place in the news also marks the film as running again. A length of 0 and an empty session
    // id leave what was known, and the subtitles aren't touched.
    cast_state_note(film->owner, {.vid = media_id(film->path),
                                  .pos = *pos,
                                  .dur = *dur,
                                  .mtok = token,
                                  .name = name,
                                  .sid = said(report, "sid", 128)});
    log_info("cast beat user=%r cid=%r ip=%s file=%r at=%s/%s", who, cid, ip, disp(name), hms(*pos),
             hms(*dur));
    return empty_response();
}

Response cast_state() {
    const std::string vid = sent_film();
    const auto pos = sent_number("pos"), dur = sent_number("dur");
    // The length must be above 0, which also keeps out a form without numbers: its missing fields
    // read as 0 and would set the place back to the beginning.
    if (!vid.empty() && pos && dur && *dur > 0)
        cast_state_note(
            me(),
            {.vid = vid, .pos = *pos, .dur = *dur, .sid = cut(request().form().get("sid"), 128)});
    return empty_response();
}

Response cast_stop() {
    // A place that is missing or unreadable goes on as 0, and cast_state_stop then works it out
    // from the last report.
    const auto stopped = cast_state_stop(me(), sent_film(), sent_number("pos").value_or(0));
    if (!stopped) return empty_response();
    free_cast_tokens(tokens_of(*stopped));  // the film may go on at another TV
    log_info("cast stop user=%s ip=%s file=%s at=%s (by user)", me(), web::client_ip(),
             stopped->name.empty() ? "?" : disp(stopped->name), hms(stopped->pos.value_or(0)));
    return empty_response();
}

Response cast_reset() {
    // The record is taken out first because it is what names the token to withdraw. Without a
    // film's id, whichever record the user has is cleared.
    const auto gone = cast_state_clear(me(), sent_film());
    // A TV that still plays can't bring the old place back.
    if (gone) withdraw_cast_token(gone->mtok);
    const std::string why = cut(request().form().get("why"), 64);
    log_info("cast reset user=%s ip=%s file=%s reason=%s (next play starts at 0)", me(),
             web::client_ip(), gone && !gone->name.empty() ? disp(gone->name) : "?",
             why.empty() ? "?" : why);
    return empty_response();
}

Response cast_log() {
    // Serialising as JSON escapes quotes and line breaks, so what a page sends can't begin a log
    // line of its own.
    const auto quoted = [](const std::string& text) {
        return boost::json::serialize(json(valid_utf8(text)));
    };
    std::string fields;
    std::set<std::string> seen;
    // Only the first value of a repeated name is kept. Each value is cut at 200 and the whole at
    // 500, so the closing brace may be lost.
    for (const auto& [name, value] : request().query.items())
        if (seen.insert(name).second)
            fields += (fields.empty() ? "" : ", ") + quoted(name) + ": " + quoted(cut(value, 200));
    log_info("cast diag user=%s ip=%s %s", me(), web::client_ip(), cut("{" + fields + "}", 500));
    return empty_response();
}

}  // namespace zarn::media
