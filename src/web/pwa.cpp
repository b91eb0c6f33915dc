#include "web/pwa.h"

#include <climits>

#include "core/constants.h"
#include "web/globals.h"

namespace zarn::web {
namespace {

json icon_of_size(const std::string& pixels) {
    return {{"src", "/static/icon-" + pixels + ".png"},
            {"sizes", pixels + "x" + pixels},
            {"type", "image/png"},
            {"purpose", "any maskable"}};
}

}  // namespace

Response healthz() {
    return json_response({{"ok", true}, {"version", APP_VERSION}});
}

Response manifest() {
    const json manifest = {{"name", "ZarnStorage"},
                           {"short_name", "ZarnStorage"},
                           {"description", "ZarnStorage backup admin"},
                           {"start_url", "/"},
                           {"scope", "/"},
                           {"display", "standalone"},
                           {"orientation", "portrait-primary"},
                           {"background_color", "#F3F4F6"},
                           {"theme_color", "#43B02A"},
                           {"icons", {icon_of_size("192"), icon_of_size("512")}}};
    return text_response(dump_json(manifest), "application/manifest+json");
}

Response service_worker() {
    Response response = text_response(render("sw.js"), "application/javascript");
    response.headers.set("Service-Worker-Allowed", "/");
    response.headers.set("Cache-Control",
                         "no-cache");  // a new version is noticed at the next check
    return response;
}

Response static_file(const std::string& filename) {
    if (filename.find('\0') != filename.npos || filename.size() >= PATH_MAX) fail(404);
    const std::string folder = real_path(join_path(INSTALL_DIR, "static"));
    const std::string path = real_path(join_path(folder, filename));
    if (!is_within(path, folder) || !is_file(path)) fail(404);
    // Kept by the browser but asked for again with its tag: a new version's scripts count at once.
    return send_file(path, {.max_age = 0});
}

}  // namespace zarn::web
