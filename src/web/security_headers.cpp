#include "web/security_headers.h"

namespace zarn::web {
namespace {

void allow_origins(Headers& headers, const char* methods, const char* request_headers) {
    headers.set("Access-Control-Allow-Origin", "*");
    headers.set("Access-Control-Allow-Methods", methods);
    headers.set("Access-Control-Allow-Headers", request_headers);
}

}  // namespace

void security_headers(Response& response) {
    Headers& headers = response.headers;
    headers.set_default("X-Frame-Options", "DENY");
    headers.set_default("X-Content-Type-Options", "nosniff");
    headers.set_default("Referrer-Policy", "strict-origin-when-cross-origin");
    headers.set_default("Content-Security-Policy", "frame-ancestors 'none'");
    headers.set_default("Strict-Transport-Security", "max-age=31536000; includeSubDomains");
    if (headers.media_type() == "text/html")
        headers.set_default("Cache-Control", "no-store, max-age=0");

    const std::string& path = request().path;
    // TV receivers play media from an origin of their own and seek by range.
    if (path.starts_with("/media/") || path.starts_with("/subtitle/") ||
        path.starts_with("/preview/")) {
        allow_origins(headers, "GET, HEAD, OPTIONS",
                      "Content-Type, Range, User-Agent, X-Requested-With");
        headers.set("Access-Control-Expose-Headers",
                    "Content-Length, Content-Range, Accept-Ranges, Date, Server");
    }
    // The browser extension calls from an origin of its own.
    if (path.starts_with("/api/pw/")) {
        allow_origins(headers, "GET, PUT, POST, OPTIONS", "Authorization, Content-Type");
        headers.set("Access-Control-Max-Age", "600");
    }
}

}  // namespace zarn::web
