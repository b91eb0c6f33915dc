#include "web/errors.h"

#include "platform/log.h"
#include "platform/router.h"
#include "web/catalogue.h"
#include "web/language.h"

namespace zarn::web {
namespace {

// "t" for the title, "m" for the message.
std::string error_text(int code, const char* part) {
    const std::string own = format("err_%d_%s", code, part);
    return t(has_text(own) ? own : format("err_gen_%s", part));
}

}  // namespace

Response render_error(int code) {
    const std::string title = escape_html(error_text(code, "t"));
    return Response("<!doctype html><meta charset=\"utf-8\"><title>ZarnStorage</title><h1>" +
                        title + "</h1><p>" + escape_html(error_text(code, "m")) + "</p>",
                    code);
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
    return render_error(500);
}

}  // namespace zarn::web
