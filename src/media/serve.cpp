#include "media/serve.h"

#include <fcntl.h>

#include <algorithm>

#include "core/constants.h"
#include "core/show.h"
#include "media/cast_tokens.h"
#include "media/kinds.h"
#include "media/subtitles.h"
#include "media/tokens.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/large_answers.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::media {
namespace {

constexpr uint64_t LONGEST_SUBTITLE = 4 << 20;

// The file that a token opens for this request; 403 or 404, with a line in the log, where it
// doesn't, and 503 while its disk is away. `kind` is the first word of that line, and what a cast
// token has to be for.
std::string authorized_media_path(const std::string& token, const char* kind) {
    const std::string user = session().text("user"), ip = web::client_ip();
    const auto refuse = [&](const std::string& why) {
        log_info("%s DENIED %s ip=%s", kind, why, ip);
        fail(403);
    };
    const auto found = [&](const std::string& path, bool is_there) {
        if (is_there) return path;
        log_info("%s NOTFOUND %s ip=%s", kind, disp(path), ip);
        storage::require_disk(path);
        fail(404);
    };
    // A real path since it was minted. It isn't resolved again: whoever puts a link in its place could
    // lead the TV to files of other people.
    if (const auto cast = consume_cast_token(token, ip, kind))
        return found(cast->path, is_within(cast->path, STORAGE_ROOT) && is_file(cast->path));
    if (user.empty()) refuse("no-session-no-cast-token");
    const auto opened = read_media_token(token);
    if (!opened) refuse("bad-token user=" + user);
    if (opened->owner != user) refuse(format("owner-mismatch %s!=%s", opened->owner, user));
    try {
        const std::string path = storage::place_in(storage::jail_root(), opened->path);
        return found(path, is_file(path));
    } catch (const ValueError&) {
        log_warning("%s DENIED outside-owner-jail owner=%s path=%s ip=%s", kind, user,
                    disp(real_path(opened->path)), ip);
        fail(403);
    }
}

// Such as "00:01:02,2".
bool is_time(std::string_view text) {
    return std::ranges::equal(text, std::string_view("00:00:00,0"), [](char c, char form) {
        return form == '0' ? c >= '0' && c <= '9' : c == form;
    });
}

std::string media_url(const char* endpoint, const std::string& path) {
    return url_for(endpoint, {{"token", make_media_token(path, session().text("user"))}});
}

std::string film_at(const std::string& subpath) {
    try {
        const std::string path = storage::safe_subpath(subpath);
        if (is_file(path) && is_video(path)) return path;
    } catch (const ValueError&) {
    }
    fail(404);
}

}  // namespace

Response play(const std::string& subpath) {
    const std::string film = film_at(subpath), relative = storage::rel_path(film);
    json_array subs;
    for (const Subtitle& subtitle : subtitles_beside(film, true))
        subs.push_back({{"label", subtitle.label},
                        {"lang", subtitle.lang},
                        {"url", media_url("subtitle", subtitle.path)}});
    const std::string type = guess_type(base_name(film));
    return web::page("PLAYER", {{"name", disp(base_name(film))},
                                {"subpath", storage::path_token(relative)},
                                {"dl_href", storage::download_href(relative)},
                                {"mime", type.empty() ? "video/mp4" : type},
                                {"subs", subs},
                                {"media_url", media_url("media", film)},
                                {"back", storage::browse_href(parent_path(relative))}});
}

Response media(const std::string& token) {
    const std::string path = authorized_media_path(token, "media");
    const bool plays = is_video(path);
    std::string type = plays ? guess_type(base_name(path)) : "application/octet-stream";
    if (type.empty()) type = "video/mp4";
    return send_file(path,
                     {.name = disp(base_name(path)), .attachment = !plays, .content_type = type});
}

Response subtitle(const std::string& token) {
    const std::string path = authorized_media_path(token, "sub");
    const Turn turn = web::turn_for_much_memory();
    std::string text;
    try {
        const Fd file = open_real(path, O_RDONLY | O_NONBLOCK);
        struct stat status {};
        if (::fstat(file.get(), &status) != 0 || uint64_t(status.st_size) > LONGEST_SUBTITLE)
            fail(404);
        text = valid_utf8(read_some(file.get(), size_t(status.st_size)));
    } catch (const OsError&) {
        fail(404);
    }
    if (extension_of(path) != ".vtt") text = srt_to_vtt(text);
    return text_response(text, "text/vtt; charset=utf-8");
}

Response preview(const std::string& token) {
    const std::string path = authorized_media_path(token, "preview");
    const std::string_view kind = file_kind(path);
    if (kind == "video" || kind == "file") fail(404);

    Response response = send_file(path, {.name = disp(base_name(path))});
    // A document that somebody uploaded must not run scripts in the panel's name. The browser's PDF
    // viewer doesn't work in a sandbox; our own page shows it in a frame.
    if (kind == "pdf") {
        response.headers.set("X-Frame-Options", "SAMEORIGIN");
        response.headers.set(
            "Content-Security-Policy",
            "default-src 'none'; object-src 'self'; img-src 'self'; frame-ancestors 'self'");
    } else {
        response.headers.set("Content-Security-Policy",
                             "default-src 'none'; img-src 'self'; media-src 'self'; "
                             "style-src 'unsafe-inline'; sandbox");
    }
    return response;
}

std::string srt_to_vtt(std::string_view text) {
    const std::string lines = replace_all(replace_all(text, "\r\n", "\n"), "\r", "\n");
    std::string vtt = "WEBVTT\n\n" + lines;
    for (size_t comma = vtt.find(','); comma != vtt.npos; comma = vtt.find(',', comma + 1))
        if (comma >= 8 && is_time(std::string_view(vtt).substr(comma - 8, 10))) vtt[comma] = '.';
    return vtt;
}

}  // namespace zarn::media
