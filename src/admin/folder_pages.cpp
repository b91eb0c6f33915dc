// The folder actions of the home page and the file browser: create, rename, move.
#include "accounts/groups.h"
#include "admin/folders.h"
#include "admin/job_paths.h"
#include "core/constants.h"
#include "files/paths.h"
#include "host/datastores.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/router.h"
#include "web/paths.h"
#include "web/validate.h"

namespace zarn::admin {
namespace {

using accounts::Owners;

constexpr const char* RESERVED = "That name is reserved for storage datastores.";

std::string field(std::string_view name) { return trim(request().form().get(name)); }

Response back(const std::string& to, const std::string& text, const std::string& category = "err") {
    flash(text, category);
    return redirect(to);
}

// Paths that a form names by token; what can't be read or may not be touched is a bad request.
std::string sent_path(std::string_view name) {
    try {
        return files::detok(field(name));
    } catch (const ValueError&) {
        fail(400);
    }
}
std::string sent_place(std::string_view name) {
    const std::string path = sent_path(name);
    try {
        return web::safe_subpath(path);
    } catch (const ValueError&) {
        fail(400);
    }
}

bool is_datastore_place(const std::string& path) {
    return parent_path(path) == STORAGE_ROOT && host::is_datastore_name(base_name(path));
}

bool is_private_place(const std::string& path) {
    try {
        web::refuse_private_area(path);
        return false;
    } catch (const ValueError&) {
        return true;
    }
}

std::string first_six(std::vector<std::string> names) {
    names.resize(std::min<size_t>(names.size(), 6));
    return join(names, ", ");
}

// Why the folder must stay as it is; "" when it needn't.
std::string refusal(const Owners& owners, const std::string& path) {
    const std::string block = folder_move_block(owners, path);
    if (block == "missing") return "Folder not found.";
    if (block == "datastore") return "This is a datastore (a mounted disk) — manage it from the Storage page.";
    if (block == "tenant") return "This is a tenant's area — manage it from the Tenants page.";
    if (block == "account") return "This is an FTP account's main folder — rename it by editing the account.";
    if (block == "nested")
        return format("This folder holds the home of FTP account(s): %s. Move those accounts first (otherwise their "
                      "access would break).",
                      first_six(owners.accounts_under(path)));
    return "";
}

std::string jobs_note(int jobs) { return jobs ? format(" %d scheduled job(s) updated.", jobs) : ""; }

void new_folder(const std::string& path) {
    make_folders(path);
    const Owners owners;
    if (owners.owning_account(path).empty()) return;
    accounts::give_to(path, accounts::ownership_for(owners, path, 0750));
}

// --- Moving a selection ---

struct Selection {
    const Owners owners;
    const std::string destination, owner;
    int moved = 0, failed = 0;
    std::vector<MovedFolder> folders = {};

    explicit Selection(const std::string& to) : destination(to), owner(owners.owning_account(to)) {}

    void take(const std::string& token) {
        try {
            take_path(web::safe_subpath(files::detok(token)));
        } catch (const std::runtime_error&) {  // a bad token, a refused path, a system error
            failed++;
        }
    }

  private:
    void take_path(const std::string& path) {
        if (parent_path(path) == destination) return;
        const auto status = lstat_of(path);
        if (!status || !(S_ISDIR(status->st_mode) ? take_folder(path) : S_ISREG(status->st_mode) && take_file(path)))
            failed++;
        else
            moved++;
    }
    bool take_folder(const std::string& path) {
        const std::string target = join_path(destination, base_name(path));
        if (!folder_move_block(owners, path).empty() || is_within(destination, path) || is_datastore_place(target) ||
            is_private_place(target) || !move_to(path, target))
            return false;
        own_folder_tree(owners, target, owner);
        folders.push_back({path, target});
        return true;
    }
    bool take_file(const std::string& path) {
        const std::string name = publish(path, destination, base_name(path));
        if (!owner.empty())
            accounts::give_to(join_path(destination, name), accounts::ownership_for(owners, destination));
        return true;
    }
};

std::string outcome(const Selection& selection, int jobs) {
    if (selection.moved == 0 && selection.failed == 0) return "Everything selected is already in that folder.";
    if (selection.moved == 0) return format("Nothing moved — %d item(s) could not be moved.", selection.failed);
    return format("Moved %d item(s).", selection.moved) +
           (selection.failed ? format(" %d could not be moved.", selection.failed) : "") + jobs_note(jobs);
}

}  // namespace

Response make_folder() {
    std::string base;
    try {
        base = files::detok(field("base"));
    } catch (const ValueError&) {  // then at the top
    }
    const std::string name = field("folder"), here = base.empty() ? url_for("index") : files::browse_href(base);
    if (!web::valid_folder(name)) return back(here, "Invalid folder name.");
    std::string path;
    try {
        path = web::safe_subpath(base.empty() ? name : base + "/" + name);
    } catch (const ValueError&) {
        return back(here, "Invalid folder path.");
    }
    if (is_datastore_place(path)) return back(here, RESERVED);
    try {
        new_folder(path);
    } catch (const OsError& error) {
        return back(here, "Could not create folder: " + error.reason());
    }
    return back(here, "Folder '" + name + "' created.", "ok");
}

Response rename_folder() {
    const std::string here = files::browse_href(sent_path("base")), path = sent_place("path");
    const std::string name = field("newname"), target = join_path(parent_path(path), name);
    if (const std::string reason = refusal(Owners(), path); !reason.empty()) return back(here, reason);
    if (!web::valid_folder(name)) return back(here, "Invalid folder name.");
    if (is_datastore_place(target)) return back(here, RESERVED);
    if (is_private_place(target)) return back(here, "Invalid folder name.");
    if (target == path) return redirect(here);
    try {
        if (!move_to(path, target)) return back(here, "A file or folder with that name already exists here.");
    } catch (const OsError& error) {
        return back(here, "Rename failed: " + error.reason());
    }
    const int jobs = repoint_saved_paths({{path, target}});
    log_info("folder rename user=%s %r -> %r jobs_repointed=%d", session().text("user"), path, target, jobs);
    return back(here, format("Folder renamed to '%s'.%s", name, jobs_note(jobs)), "ok");
}

Response move_folder() {
    const std::string here = files::browse_href(sent_path("current"));
    const std::string path = sent_place("path"), destination = sent_place("dest"), name = base_name(path);
    const std::string target = join_path(destination, name);
    if (const std::string reason = refusal(Owners(), path); !reason.empty()) return back(here, reason);
    if (!is_folder(destination)) return back(here, "Destination folder does not exist.");
    if (is_within(destination, path)) return back(here, "You can't move a folder into itself.");
    if (parent_path(path) == destination) return redirect(here);
    if (is_datastore_place(target)) return back(here, RESERVED);
    if (is_private_place(target)) return back(here, "That destination would hide the folder from the web UI.");
    try {
        if (!move_to(path, target)) return back(here, format("A folder named '%s' already exists there.", name));
    } catch (const OsError& error) {
        return back(here, "Move failed: " + error.reason());
    }
    const Owners owners;
    own_folder_tree(owners, target, owners.owning_account(target));
    const int jobs = repoint_saved_paths({{path, target}});
    log_info("folder move user=%s %r -> %r jobs_repointed=%d", session().text("user"), path, target, jobs);
    return back(here, format("Folder '%s' moved.%s", name, jobs_note(jobs)), "ok");
}

Response move_files() {
    const std::string chosen = sent_path("dest"), here = files::browse_href(sent_path("current"));
    std::string destination;
    try {
        destination = web::safe_subpath(chosen);
    } catch (const ValueError&) {
        return back(here, "Invalid destination folder.");
    }
    if (!is_folder(destination)) return back(here, "Destination folder does not exist.");

    auto sources = request().form().all("srcs");
    sources.resize(std::min<size_t>(sources.size(), DELETE_SELECTED_MAX));
    Selection selection(destination);
    for (const std::string& source : sources) selection.take(source);
    const int jobs = repoint_saved_paths(selection.folders);
    log_info("move user=%s dest=%r moved=%d failed=%d repointed=%d", session().text("user"), chosen, selection.moved,
             selection.failed, jobs);
    return back(here, outcome(selection, jobs), selection.moved || !selection.failed ? "ok" : "err");
}

}  // namespace zarn::admin
