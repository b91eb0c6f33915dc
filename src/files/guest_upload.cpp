#include "files/guest_upload.h"

#include "core/show.h"
#include "files/link_passwords.h"
#include "files/upload_links.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/router.h"
#include "scheduler/jobs.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/store.h"
#include "web/answers.h"
#include "web/login_log.h"
#include "web/pages.h"

namespace zarn::files {
namespace {

constexpr uint64_t FRAMING = 65536;  // what a multipart body may add to its file

Response answer(const std::string& message, int status) {
    return web::told(message == "ok", message, status);
}

std::optional<UploadLink> open_link(const std::string& secret) {
    if (!upload_links_enabled()) return {};
    return upload_link_by_secret(secret);
}

// The link's folder; "" when it is gone. A link reaches no further than its maker, whatever has
// taken the folder's place since.
std::string target_of(const UploadLink& link) {
    try {
        const std::string folder =
            storage::safe_entry(link.target_dir, storage::owner_jail(link.emitter));
        return is_folder(folder) ? folder : "";
    } catch (const ValueError&) {
        return "";
    }
}

// What can be judged before the body, which may be gigabytes, is received.
std::optional<Response> refuse_early(const UploadLink& link, const std::string& folder) {
    if (const std::string refusal = link.refusal(); !refusal.empty()) return answer(refusal, 400);
    if (auto refusal = refuse_guest(link)) return refusal;
    const uint64_t declared = request().content_length();
    if (declared == 0) return answer("length required", 411);
    if (declared <= FRAMING) return {};
    const Room least = Room::of_file(declared - FRAMING);
    if (const std::string refusal = link.refusal(least); !refusal.empty())
        return answer(refusal, 413);
    if (!storage::room_in(folder).reserve(least)) return answer("quota", 413);
    return {};
}

// Counts a stored file, or takes it away again and says why.
std::string admit_or_remove(const UploadLink& link, const std::string& folder,
                            const ReceivedFile& file) {
    const auto remove = [&] {
        try {
            if (Folder(folder).remove(file.filename))
                storage::count_removed(join_path(folder, file.filename),
                                       TreeSize::of_file(uint64_t(file.size)));
        } catch (const OsError& error) {
            log_warning("upload-link %s: a refused file stays: %s", link.id.substr(0, 12), error);
        }
    };
    try {
        const std::string refusal = admit_upload(file);
        if (!refusal.empty()) remove();
        return refusal;
    } catch (...) {
        remove();
        throw;
    }
}

Response receive(const UploadLink& link, const std::string& first_folder) {
    storage::Reservation behind_link = room_behind(link), room = storage::room_in(first_folder);
    // No more than has arrived: a guest who announces a terabyte takes nobody's room with that.
    const auto admit = [&](uint64_t size) {
        if (!behind_link.reserve(Room::of_file(size))) throw Answered{answer("toobig", 400)};
        if (!room.reserve(Room::of_file(size))) throw Answered{answer("quota", 400)};
    };
    auto part = request().file("file", admit, first_folder);
    if (!part || part->filename.empty()) return answer("No file.", 400);
    const std::string name = storage::upload_name(part->filename);
    if (name.empty()) return answer("Bad file name.", 400);
    if (is_program(name)) return answer("blocked", 400);

    // A large file takes hours: the link may have ended, or followed its folder to another place.
    const auto now = upload_link_by_id(link.id, link.emitter);
    if (!now) return answer("invalid", 400);
    const uint64_t size = part->spool.size;
    if (const std::string refusal = now->refusal(Room::of_file(size)); !refusal.empty())
        return answer(refusal, 400);
    const std::string folder = target_of(*now);
    if (folder.empty() || !storage::stays_in(folder, name)) return answer("invalid", 400);
    const storage::Stored stored =
        storage::store(std::move(part->spool), {.folder = folder, .name = name});
    const ReceivedFile file{link.id, stored.name, int64_t(size), web::client_ip()};
    if (const std::string refusal = admit_or_remove(link, folder, file); !refusal.empty())
        return answer(refusal, 400);
    log_info("upload-link %s: %s (%s) from %s", link.id.substr(0, 12), file.filename,
             human(double(size)), file.ip);
    return answer("ok", 200);
}

}  // namespace

bool is_program(std::string_view name) {
    static constexpr TextSet EXTENSIONS{
        ".vb",  ".com", ".application", ".psm1", ".jar", ".apk", ".scr", ".scf",   ".chm", ".cmd",
        ".sct", ".isp", ".appx",        ".cpl",  ".msi", ".jse", ".bat", ".shb",   ".ps1", ".wsf",
        ".pif", ".adp", ".lnk",         ".reg",  ".wsh", ".dll", ".ins", ".vbs",   ".mst", ".mjs",
        ".js",  ".ade", ".ws",          ".msc",  ".exe", ".vbe", ".hta", ".gadget"};
    return EXTENSIONS.contains(lower(split_extension(name).second));
}

Response up_page(const std::string& secret) {
    const auto link = open_link(secret);
    if (!link) return web::guest_page("UPLOAD_PAGE", {{"ok", false}, {"reason", "invalid"}}, 404);
    if (const std::string status = link->status(); status != "active")
        return web::guest_page("UPLOAD_PAGE", {{"ok", false}, {"reason", status}});
    const bool capped(link->limit);
    return web::guest_page(
        "UPLOAD_PAGE",
        {{"ok", true},
         {"post_url", url_for("up_receive", {{"secret", secret}})},
         {"check_url", url_for("up_check", {{"secret", secret}})},
         {"has_pw", !link->pw_hash.empty()},
         {"room", capped ? json((link->limit - link->used).bytes()) : json()},
         {"max_size_disp", capped ? human(link->limit) : ""},
         {"max_files_disp", link->max_files ? std::to_string(link->max_files) : ""}});
}

Response up_check(const std::string& secret) {
    const auto link = open_link(secret);
    if (!link) return answer("invalid", 404);
    if (link->status() != "active") return answer("inactive", 400);
    if (auto refusal = refuse_guest(*link)) return std::move(*refusal);
    return json_response({{"ok", true}});
}

Response up_receive(const std::string& secret) {
    const auto link = open_link(secret);
    if (link && (storage::is_away(link->target_dir) || storage::is_leaving(link->target_dir)))
        return answer("busy", 503);
    const std::string folder = link ? target_of(*link) : "";
    if (folder.empty()) return answer("invalid", 404);
    if (auto refusal = refuse_early(*link, folder)) return std::move(*refusal);
    try {
        return receive(*link, folder);
    } catch (const OsError& error) {  // a full disk, most of all
        log_error("upload-link %s: %s", link->id.substr(0, 12), error);
        return answer(error.reason(), 500);
    }
}

}  // namespace zarn::files
