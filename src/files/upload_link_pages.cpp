#include "files/upload_link_pages.h"

#include <map>

#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "files/guest_url.h"
#include "files/link_passwords.h"
#include "files/upload_links.h"
#include "platform/files.h"
#include "platform/router.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/answers.h"
#include "web/forms.h"
#include "web/large_answers.h"
#include "web/pages.h"

namespace zarn::files {
namespace {

using web::sent;

constexpr size_t LABEL_LENGTH = 80, PASSWORD_LENGTH = 128;

std::string me() {
    return session().text("user");
}

int64_t limit(std::string_view name) {
    return std::max<int64_t>(0, parse_int(sent(name)).value_or(0));
}

// Relative to the whole storage; "/" for all of it.
std::string shown_folder(const std::string& path) {
    if (path == STORAGE_ROOT) return "/";
    return disp(is_within(path, STORAGE_ROOT) ? path.substr(STORAGE_ROOT.size() + 1) : path);
}

json_object shown_file(const ReceivedFile& file) {
    return {{"filename", disp(file.filename)},
            {"size_disp", human(double(file.size))},
            {"ip", file.ip},
            {"ts_disp", fmt_ts(file.ts)}};
}

json_object shown_link(const UploadLink& link, json_array files) {
    return {{"id", link.id},
            {"name", shown_folder(link.target_dir)},
            {"url", link.secret.empty() ? "" : guest_url("up_page", {{"secret", link.secret}})},
            {"label", link.label},
            {"status", link.status()},
            {"has_pw", !link.pw_hash.empty()},
            {"created_disp", fmt_ts(link.created)},
            {"expires_disp", fmt_ts(link.expires)},
            {"max_files", link.max_files},
            {"max_bytes_disp", link.limit ? human(link.limit) : ""},
            {"used_files", link.used_files},
            {"used_bytes_disp", human(link.used)},
            {"files", std::move(files)}};
}

}  // namespace

Response uploads_page() {
    const Turn turn = web::turn_for_much_memory();
    std::map<std::string, json_array> files;  // by link
    for (const ReceivedFile& file : list_received_files(me()))
        files[file.link_id].push_back(shown_file(file));
    json_array links;
    for (const UploadLink& link : list_upload_links(me()))
        links.push_back(shown_link(link, std::move(files[link.id])));
    return web::page("UPLOADS_PAGE", {{"links", std::move(links)},
                                      {"folders", storage::dest_folders()},
                                      {"UL_DEFAULT_HOURS", upload_link_hours_default()}});
}

Response uplink_create() {
    if (!upload_links_enabled()) return web::refused("Upload links are disabled.", 403);
    std::string folder;
    try {
        folder = storage::safe_entry(storage::detok(request().form().get("dir")));
    } catch (const ValueError&) {
        return web::refused("bad folder");
    }
    if (!is_folder(folder)) return web::refused("not a folder", 404);
    NewUploadLink link{.emitter = me(),
                       .target_dir = folder,
                       .hours = sent("hours"),
                       .label = cut(sent("label"), LABEL_LENGTH),
                       .password = cut(sent("pw"), PASSWORD_LENGTH),
                       .max_bytes = std::min(limit("max_mb"), INT64_MAX >> 20) << 20,
                       .max_files = limit("max_files")};
    if (link.hours.empty()) link.hours = dump_json(upload_link_hours_default());
    if (!link.password.empty())
        if (const auto problem = uplink_pw_policy_error(link.password))
            return web::refused(*problem);
    const std::string secret = new_upload_link(link);
    if (secret.empty())
        return web::refused(fill(t("ul_limit_reached"), {{"n", std::to_string(UPLINKS_PER_USER)}}));
    return json_response({{"ok", true},
                          {"url", guest_url("up_page", {{"secret", secret}})},
                          {"has_pw", !link.password.empty()}});
}

Response uplink_setpass() {
    if (!upload_links_enabled()) return web::refused("disabled", 403);
    const std::string id = request().form().get("id"), password = cut(sent("pw"), PASSWORD_LENGTH);
    if (!upload_link_by_id(id, me())) return web::refused(t("ul_err"), 404);
    if (!password.empty())
        if (const auto problem = uplink_pw_policy_error(password)) return web::refused(*problem);
    set_upload_link_password(me(), id, password);
    return json_response({{"ok", true}, {"has_pw", !password.empty()}});
}

Response uplink_revoke() {
    revoke_upload_link(me(), request().form().get("id"));
    return redirect(url_for("uploads_page"));
}

Response uplink_delete() {
    const Values& form = request().form();
    const int deleted =
        form.get("all").empty() ? delete_upload_links(me(), form.all("ids")) : delete_all_of(me());
    if (deleted) flash(format("Deleted %d upload link%s.", deleted, deleted == 1 ? "" : "s"));
    return redirect(url_for("uploads_page"));
}

}  // namespace zarn::files
