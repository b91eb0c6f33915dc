#include "web/errors.h"

#include <algorithm>
#include <cerrno>

#include "accounts/users.h"
#include "core/db.h"
#include "core/texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "web/hooks.h"
#include "web/pages.h"

namespace zarn::web {
namespace {

// "t" for the title, "m" for the message.
std::string error_text(int code, const char* part) {
    const std::string own = format("err_%d_%s", code, part);
    return t(has_text(own) ? own : format("err_gen_%s", part));
}

// How much an "Accept" header wants a type, 0 to 1. The most exact range decides: "text/html"
// before "text/*" before "*/*".
double quality_of(std::string_view type, const std::string& accept) {
    const std::string ranges[] = {"*/*", std::string(type.substr(0, type.find('/'))) + "/*",
                                  std::string(type)};
    double quality = 0;
    int exactness = -1;
    for (const std::string& item : split(accept, ",")) {
        const std::vector<std::string> parts = split(item, ";");
        const auto* range = std::find(std::begin(ranges), std::end(ranges), lower(trim(parts[0])));
        const int exact = int(range - std::begin(ranges));
        if (range == std::end(ranges) || exact < exactness) continue;

        double wanted = 1;
        for (size_t i = 1; i < parts.size(); i++)
            if (const std::string part = lower(trim(parts[i])); part.starts_with("q="))
                wanted = parse_real(part.substr(2)).value_or(0);
        quality = exact == exactness ? std::max(quality, wanted) : wanted;
        exactness = exact;
    }
    return quality;
}

// What people can do something about has a page of its own.
Response explain_crash() {
    constexpr int FULL_DISK = 507, MISSING_DISK = 503;
    try {
        throw;
    } catch (const OsError& error) {
        if (error.code == ENOSPC || error.code == EDQUOT) return render_error(FULL_DISK);
        if (error.code == ENOMEDIUM)
            return show_error(MISSING_DISK, t("disk_away_head"),
                              t(waives(request(), FOR_GUESTS) ? "disk_away_guest"
                                : accounts::is_admin()        ? "disk_away_body"
                                                              : "disk_away_mine"));
    } catch (const DbError& error) {
        if (error.is_full_disk()) return render_error(FULL_DISK);
    } catch (...) {
        // Only whoever reads the log can help.
    }
    return render_error(500);
}

}  // namespace

bool wants_json() {
    const std::string& path = request().path;
    if (path.starts_with("/cast/") || path.starts_with("/api/")) return true;
    if (request().headers.get("X-Requested-With") == "XMLHttpRequest") return true;
    const std::string accept = request().headers.get("Accept");
    return quality_of("application/json", accept) > quality_of("text/html", accept);
}

Response show_error(int code, const std::string& title, const std::string& message) {
    if (wants_json()) return json_response({{"ok", false}, {"error", title}, {"code", code}}, code);
    try {
        if (waives(request(), FOR_GUESTS))
            return guest_page("GUEST_ERROR", {{"title", title}, {"msg", message}}, code);
        return plain_page("ERRORPAGE", {{"code", code}, {"title", title}, {"msg", message}}, code);
    } catch (const std::exception&) {
        log_exception("error page render failed for %s", code);
        return Response(escape_html(format("%s — %s", code, title)), code);
    }
}

Response render_error(int code) {
    return show_error(code, error_text(code, "t"), error_text(code, "m"));
}

Response error_page(const HttpError& error) {
    Response response = render_error(error.status);
    for (const auto& [name, value] : error.headers.fields())
        if (const std::string plain = lower(name);
            plain != "content-type" && plain != "content-length")
            response.headers.set_default(name, value);
    return response;
}

Response crash_page() {
    // The rule, not the path: paths hold reset tokens and the secrets of links.
    log_exception("unhandled error on %s %s", request().method, rule_of(request()));
    return explain_crash();
}

}  // namespace zarn::web
