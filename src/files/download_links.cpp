#include "files/download_links.h"

#include <algorithm>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/settings.h"
#include "core/show.h"
#include "files/guest_url.h"
#include "files/sent_paths.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/answers.h"

namespace zarn::files {
namespace {

constexpr int64_t CLOCK_SKEW = 60;  // seconds that a link may seem to come from the future

double link_hours() {
    return CONFIG.number("dl_link_hours");
}

std::string link_key() {
    return sha256("zarn-dl:" + CONFIG.text("secret_key"));
}

std::string tenant_of(const std::string& path) {
    return accounts::tenant_id(storage::top_of(path));
}

// Behind the path and a NUL stands whose it was: the link ends with him, and opens nothing of the next
// one of his name.
std::string sealed(const std::string& path) {
    return fernet_seal(link_key(), path + '\0' + tenant_of(path));
}

bool is_of_former_tenant(const std::string& path, const FernetText& link) {
    if (path.size() < link.text.size()) return link.text.substr(path.size() + 1) != tenant_of(path);
    // Older links hold the path alone.
    const json created = accounts::user_value(storage::top_of(path), "created");
    return created.is_number() && link.made <= int_of(created);
}

Response send_download(const std::string& path) {
    if (!is_file(path)) {
        storage::require_disk(
            path);  // "moved or deleted" would be a lie, and people would believe it
        fail(404);
    }
    return send_file(path, {.name = disp(base_name(path)), .attachment = true});
}

}  // namespace

int64_t dl_link_ttl() {
    return int64_t(std::clamp(link_hours() * 3600, 3600.0, 1e15));
}

json dl_hours_display() {
    return shown_number(link_hours());
}

Response download(const std::string& subpath) {
    return send_download(linked_place(subpath));
}

Response make_link() {
    std::string path;
    try {
        path = storage::safe_entry(storage::detok(request().form().get("path")));
    } catch (const ValueError&) {
        return web::refused("bad path");
    }
    if (!is_file(path)) return web::refused("not a file", 404);
    // Other installations of the panel read links as UTF-8: they stay that.
    if (valid_utf8(path) != path) return web::refused("bad path");

    const double hours = double(dl_link_ttl()) / 3600;
    return json_response({{"ok", true},
                          {"url", guest_url("dl", {{"token", sealed(path)}})},
                          {"name", disp(base_name(path))},
                          {"hours", shown_number(*parse_real(format("%.1f", hours)))}});
}

Response dl(const std::string& token) {
    const auto link = fernet_open(link_key(), token);
    if (!link) fail(404);
    const int64_t age = int64_t(now()) - link->made;
    if (age > dl_link_ttl() || age < -CLOCK_SKEW) fail(410);

    // A real path when it was sealed. It isn't resolved again: a link that has taken the place of
    // the file, or of a folder above it, could lead to files that nobody gave away.
    const std::string path = link->text.substr(0, link->text.find('\0'));
    try {
        storage::refuse_private_area(path);
    } catch (const ValueError&) {
        fail(404);
    }
    if (!is_within(path, STORAGE_ROOT) || is_of_former_tenant(path, *link)) fail(404);
    return send_download(path);
}

}  // namespace zarn::files
