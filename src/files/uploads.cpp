#include "files/uploads.h"

#include "core/constants.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/ownership.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/store.h"
#include "web/answers.h"

namespace zarn::files {
namespace {

// What the answer says. A warning is a success that people should read.
struct Outcome {
    bool ok;
    std::string text;
    int status = 0;  // 0: 200 or 400
    bool warning = false;
};

// Where a file goes. In the query this can be judged before gigabytes of body are read; else it is
// known when the body is there.
struct Target {
    std::string base, relative_path;
    bool wants_json = false;

    Target() {
        const Values& fields = in_query() ? request().query : request().form();
        relative_path = trim(fields.get("relpath"));
        wants_json = !fields.get("xhr").empty();
        try {
            base = storage::detok(trim(fields.get("base")));
        } catch (const ValueError&) {
            // The user's top folder.
        }
    }
    static bool in_query() { return request().query.has("base"); }
};

Response answer(const Outcome& outcome) {
    const Target target;
    if (target.wants_json) return web::told(outcome.ok, outcome.text, outcome.status);
    flash(replace_all(outcome.text, "&mdash;", "—"), outcome.ok && !outcome.warning ? "ok" : "err");
    return redirect(storage::browse_href(target.base));
}

struct OverQuota {};

Outcome outcome_of(const storage::Stored& stored) {
    if (stored.account.empty())
        return {
            .ok = true,
            .text = format("Uploaded '%s'. Note: this folder isn't tied to an FTP account, so no "
                           "FTP owner was set.",
                           stored.name),
            .warning = true};
    if (!stored.owner_error.empty())
        return {false, format("Uploaded '%s', but setting owner failed: %s", stored.name,
                              stored.owner_error)};
    return {true, format("Uploaded '%s' &mdash; owned by FTP account '%s'.", stored.name,
                         stored.account)};
}

// The way of a file inside a dropped folder, "photos/2024/a.jpg". What climbs is left out.
std::vector<std::string> parts_of(const std::string& relative_path) {
    std::vector<std::string> parts = split(replace_all(relative_path, "\\", "/"), "/");
    std::erase_if(parts,
                  [](const auto& part) { return part.empty() || part == "." || part == ".."; });
    return parts;
}

Outcome place(FilePart part, storage::Reservation& room) {
    const Target target;
    std::string base;
    try {
        base = storage::safe_subpath(target.base);
    } catch (const ValueError&) {
        return {false, "Invalid target folder."};
    }
    if (!is_folder(base)) return {false, "Target folder does not exist."};

    std::vector<std::string> parts = parts_of(target.relative_path);
    const std::string name = storage::upload_name(parts.empty() ? part.filename : parts.back());
    if (!parts.empty()) parts.pop_back();
    std::vector<std::string> folders;
    for (const std::string& each : parts)
        if (std::string clean = storage::upload_name(each); !clean.empty())
            folders.push_back(clean);

    if (!folders.empty() && base == STORAGE_ROOT && storage::is_datastore_name(folders[0]))
        return {false, "That name is reserved for storage datastores."};
    const std::string folder = storage::safe_subpath(join(folders, "/"), base);
    if (name.empty()) return {false, "Invalid file name."};
    if (!storage::stays_in(folder, name)) fail(400);
    if (!room.reserve(Room::of_file(part.spool.size) + storage::room_for_folder(folder)))
        throw OverQuota();
    try {
        if (folder != base) storage::make_folder(storage::Owners(), folder);
    } catch (const OsError& error) {
        return {false, "Could not create folder: " + error.reason()};
    }

    return outcome_of(storage::store(std::move(part.spool), {.folder = folder, .name = name}));
}

Outcome receive() {
    const std::string folder = storage::safe_subpath(Target::in_query() ? Target().base : "");
    if (!is_folder(folder)) return {false, "Target folder does not exist."};
    // It would be deleted with the others, or left behind.
    if (storage::is_leaving(folder)) return {false, storage::IS_GOING};
    // A dropped folder can lead into somebody's home.
    const std::string way = join(parts_of(Target::in_query() ? Target().relative_path : ""), "/");
    storage::Reservation room = storage::room_in(parent_path(join_path(folder, way)));
    const auto admit = [&](uint64_t size) {
        if (!room.reserve(Room::of_file(size))) throw OverQuota();
    };
    if (const uint64_t declared = request().content_length(); Target::in_query() && declared)
        if (!room.reserve(Room::of_file(declared))) return {false, storage::quota_refusal(), 413};
    auto part = request().file("file", admit, folder);
    if (!part || part->filename.empty()) return {false, "No file selected."};
    return place(std::move(*part), room);
}

}  // namespace

Response upload() {
    try {
        return answer(receive());
    } catch (const OverQuota&) {
        return answer({false, storage::quota_refusal()});
    } catch (const ValueError&) {  // longer than any path, or elsewhere
        return answer({false, "Invalid target folder."});
    } catch (const OsError& error) {  // a full disk, most of all
        if (error.code == ENOENT)     // somebody renamed it meanwhile
            return answer({false, "Target folder does not exist."});
        log_error("upload: %s", error);
        return answer({false, error.reason(), 500});
    }
}

}  // namespace zarn::files
