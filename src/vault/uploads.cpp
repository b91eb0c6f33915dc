#include "vault/uploads.h"

#include <algorithm>
#include <cerrno>
#include <exception>
#include <list>

#include "core/texts.h"
#include "files/url_fetch.h"
#include "platform/fetch.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "vault/keys.h"
#include "vault/store.h"
#include "web/answers.h"
#include "web/forms.h"

namespace zarn::vault {
namespace {

bool wants_json() {
    return !request().query.get("xhr").empty() || !request().form().get("xhr").empty();
}

Response answer(bool ok, const std::string& text, int status = 0) {
    if (wants_json()) return web::told(ok, text, status);
    flash(text, ok ? "ok" : "err");
    return redirect(url_for("vault_page"));
}

std::string why_not_stored(const OsError& error) {
    return error.code == ENOSPC || error.code == ENOMEDIUM ? error.reason() : "write failed";
}

// The path inside a dropped folder, or else the file's own name.
std::string shown_name(const std::string& filename) {
    std::string path = replace_all(trim(request().query.get("relpath")), "\\", "/");
    path.erase(0, path.find_first_not_of('/'));
    return path.empty() ? base_name(filename) : path;
}

struct Part {
    std::string field, filename;
    IncomingFile file;
    bool whole = false;
};

// The files of the form, each sealed while it arrives. `stopped` is why the rest didn't come.
std::list<Part> receive_files(std::exception_ptr& stopped) {
    std::list<Part> parts;
    const auto open = [&](const FilePart& part) -> PartWriter {
        if (part.filename.empty() || (part.field != "file" && part.field != "files")) return {};
        Part& own = parts.emplace_back(part.field, part.filename);
        return [&own](std::string_view piece) {
            if (!piece.empty()) return own.file.write(piece);
            own.file.finish();
            own.whole = true;
        };
    };
    try {
        request().receive(open);
    } catch (const ValueError&) {
        stopped = std::current_exception();
    } catch (const OsError&) {
        stopped = std::current_exception();
    }
    // One "file" counts alone.
    const auto single =
        std::ranges::find_if(parts, [](const Part& part) { return part.field == "file"; });
    std::erase_if(parts, [&, alone = single != parts.end()](const Part& part) {
        return !part.whole || (alone && &part != &*single);
    });
    return parts;
}

}  // namespace

Response vault_upload() {
    if (!vault_get_key()) {
        // The fields say how to answer; the files must not reach the disk as they came.
        if (request().query.get("xhr").empty())
            request().receive([](auto&) { return PartWriter(); });
        return answer(false, t("vault_locked"), 403);
    }
    size_t stored = 0;
    try {
        std::exception_ptr stopped;
        for (Part& part : receive_files(stopped)) {
            part.file.vault_store(shown_name(part.filename));
            stored++;
        }
        if (stopped) std::rethrow_exception(stopped);
    } catch (const ValueError& error) {
        return answer(false, error.what());
    } catch (const OsError& error) {
        log_warning("vault upload failed: %s", error);
        return answer(false, why_not_stored(error));
    }
    if (wants_json()) return answer(stored, stored ? "" : "no file");
    return answer(stored, fill(t("vault_uploaded"), {{"n", std::to_string(stored)}}));
}

Response vault_upload_url() {
    if (!vault_get_key()) return web::refused("Vault is locked.", 403);
    const auto address = files::web_address(web::sent("url"));
    if (!address) return web::refused("Only http/https links are supported.");
    if (!is_public_host(address->host)) return web::refused("That address is not allowed.");
    try {
        IncomingFile file;
        const std::string name =
            files::fetch_file(*address, [&](std::string_view piece) { file.write(piece); });
        file.finish();
        file.vault_store(name);
        return json_response({{"ok", true}});
    } catch (const ValueError& error) {
        return web::refused(error.what());
    } catch (const OsError& error) {
        log_warning("vault upload failed: %s", error);
        return web::refused(why_not_stored(error), 500);
    }
}

}  // namespace zarn::vault
