#include "files/url_fetch.h"

#include <exception>

#include "files/guest_upload.h"
#include "platform/crypto.h"
#include "platform/fetch.h"
#include "platform/router.h"
#include "platform/text.h"
#include "platform/turns.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/store.h"
#include "web/answers.h"
#include "web/forms.h"

namespace zarn::files {
namespace {

constexpr int FETCHES_AT_ONCE = 6;      // as many as a browser has connections
constexpr double LEAST_SPEED = 10'000;  // 300 MB in nine hours

std::string name_for(const WebAddress& address, const Headers& headers) {
    const std::string name = storage::upload_name(address.name);
    if (name.find('.') != name.npos) return name;

    std::string type = headers.media_type();
    if (type.find('/') == type.npos) type = "text/plain";
    std::string extension = usual_extension(type);
    if (extension.empty()) extension = type == "image/x-icon" ? ".ico" : ".bin";
    return "file_" + hex(random_bytes(4)) + extension;
}

std::string target_folder() {
    std::string relative;
    try {
        relative = storage::detok(web::sent("base"));
    } catch (const ValueError&) {
        // The user's top folder.
    }
    try {
        return storage::safe_subpath(relative);
    } catch (const ValueError&) {
        throw ValueError("Invalid folder.");
    }
}

// Returns the name under which the file was stored.
std::string fetch_into_folder(const std::string& url) {
    const auto address = web_address(url);
    if (!address) throw ValueError("Only http/https image links are supported.");
    if (!is_public_host(address->host)) throw ValueError("That address is not allowed.");
    const char* const FORBIDDEN_TYPE = "That file type isn't allowed for security reasons.";
    if (is_program(address->name)) throw ValueError(FORBIDDEN_TYPE);
    const std::string folder = target_folder();
    if (!is_folder(folder)) throw ValueError("Target folder does not exist.");
    if (storage::is_leaving(folder)) throw ValueError(storage::IS_GOING);

    storage::Reservation room = storage::room_in(folder);
    const auto need = [&](uint64_t size) {
        if (!room.reserve(Room::of_file(size))) throw ValueError(storage::quota_refusal());
    };
    need(0);  // an empty file has no pieces
    Spool spool = new_spool(Folder(folder));
    const std::string name = fetch_file(*address, [&](std::string_view piece) {
        need(spool.size + piece.size());
        spool.write(piece);
    });
    if (is_program(name)) throw ValueError(FORBIDDEN_TYPE);
    if (!storage::stays_in(folder, name)) throw ValueError("Invalid file name.");
    return storage::store(std::move(spool), {.folder = folder, .name = name}).name;
}

}  // namespace

std::optional<WebAddress> web_address(const std::string& url) {
    const auto parts = parse_url(url);
    if (!parts) return {};
    if (parts->scheme != "http" && parts->scheme != "https") return {};
    return WebAddress{url, parts->host, valid_utf8(percent_decode(base_name(parts->path)))};
}

std::string fetch_file(const WebAddress& address,
                       const std::function<void(std::string_view)>& write) {
    // Each holds a connection, and all of them together would close the panel for everybody.
    static auto& going_on = *new Turns{.most = FETCHES_AT_ONCE, .patience = 0};
    const Turn turn(going_on, session().text("user"));
    if (!turn)
        throw ValueError("Too many links are being fetched at once. Wait until one is done.");
    int64_t size = 0;
    bool too_large = false, hung_up = false;
    std::exception_ptr write_error;
    FetchOptions options{.headers = {{"User-Agent", "ZarnStorage"}},
                         .least_speed = LEAST_SPEED,
                         .public_only = true};
    options.on_headers = [&](int status, const Headers& headers) {
        too_large = parse_int(headers.get("Content-Length")).value_or(0) > MEDIA_URL_MAX;
        return status / 100 == 2 && !too_large;
    };
    options.on_body = [&](std::string_view piece) {
        size += int64_t(piece.size());
        too_large = size > MEDIA_URL_MAX;
        hung_up = request().has_hung_up();
        if (too_large || hung_up) return false;
        try {
            write(piece);
            return true;
        } catch (...) {
            write_error = std::current_exception();
            return false;
        }
    };

    FetchResult answer;
    try {
        answer = fetch(address.url, options);
    } catch (const std::exception& error) {
        throw ValueError(format("Could not fetch: %s", error));
    }
    if (write_error) std::rethrow_exception(write_error);
    if (hung_up) throw ValueError("Cancelled.");
    if (answer.status / 100 != 2)
        throw ValueError(
            format("Could not fetch: HTTP Error %d: %s", answer.status, answer.reason));
    if (too_large) throw ValueError("File is too large (max 300 MB).");
    check_session_again();
    return name_for(address, answer.headers);
}

Response upload_url() {
    try {
        const std::string name = fetch_into_folder(web::sent("url"));
        return json_response({{"ok", true}, {"name", name}});
    } catch (const ValueError& error) {
        return web::refused(error.what());
    } catch (const OsError& error) {
        return web::refused(error.reason());
    }
}

}  // namespace zarn::files
