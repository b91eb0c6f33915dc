#include "media/player.h"

#include "core/show.h"
#include "media/kinds.h"
#include "media/subtitles.h"
#include "media/tokens.h"
#include "platform/files.h"
#include "platform/router.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/pages.h"

namespace zarn::media {
namespace {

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

}  // namespace zarn::media
