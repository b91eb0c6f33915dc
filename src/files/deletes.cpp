#include "files/deletes.h"

#include <algorithm>

#include "core/show.h"
#include "files/sent_paths.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/folders.h"
#include "storage/owners.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/usage.h"
#include "web/guards.h"

namespace zarn::files {
namespace {

// Where people deleted it: in a folder, or among what a search has found, where they go on.
std::string page_of_files() {
    const std::string before = web::page_before(), folder = storage::browse_href(sent_path("base"));
    return before.starts_with(url_for("browse")) ? before : folder;
}

// Why a folder has to stay, in words for its user.
std::string refusal(const std::string& folder, const std::string& reason) {
    if (reason == "datastore")
        return "This is a datastore (a mounted disk). Detach it from the Storage page instead — "
               "deleting it here would erase the disk.";
    if (reason == "tenant")
        return "This is a tenant's area. Manage it from the Tenants page (deleting the tenant can "
               "also remove its data).";
    if (reason == "account")
        return "This is an FTP account's main folder. Delete the FTP account instead (that option "
               "can also remove the folder).";
    if (reason == "nested")
        return format(
            "This folder holds the home of FTP account(s): %s. Delete or move those "
            "accounts first — otherwise their backups would be erased.",
            first_six(storage::Owners().accounts_under(folder)));
    if (reason == "going") return storage::IS_GOING;
    return "Folder not found.";
}

// Both tell how much room they make: pages show it at once and needn't count what stays.

bool remove_one(const std::string& file) {
    const Folder folder(parent_path(file));
    const std::string name = base_name(file);
    const auto status = folder.status(name);
    if (!status || !S_ISREG(status->st_mode) || !folder.remove(name)) return false;
    storage::count_removed(file, TreeSize::of_file(uint64_t(status->st_size)));
    return true;
}

Removed remove_all(const std::string& folder) {
    TreeSize gone;
    const Removed removed = remove_tree(folder, [&](const struct stat& status) {
        gone += S_ISDIR(status.st_mode) ? TreeSize::of_folder()
                                        : TreeSize::of_file(uint64_t(status.st_size));
        return true;
    });
    if (removed)
        storage::count_removed(folder, gone);
    else
        storage::count_again(folder);
    return removed;
}

// One entry of a selection. False when it is still there, or never was.
bool remove_entry(const std::string& token) {
    try {
        const std::string path = storage::safe_entry(storage::detok(token));
        const auto status = lstat_of(path);
        if (!status) return false;
        if (S_ISDIR(status->st_mode))
            return storage::FreeFolder(path).block.empty() && remove_all(path);
        return remove_one(path);
    } catch (const ValueError&) {
        return false;
    } catch (const OsError&) {
        return false;
    }
}

}  // namespace

Response del_file() {
    const std::string path = sent_place("path"), back = page_of_files();
    try {
        if (is_file(path) && remove_one(path))
            flash(format("File '%s' deleted.", disp(base_name(path))));
        else
            flash("File not found.", "err");
    } catch (const OsError& error) {
        flash("Delete failed: " + error.reason(), "err");
    }
    return redirect(back);
}

Response del_folder() {
    const std::string path = sent_place("path"), back = page_of_files();
    const storage::FreeFolder free(path);
    if (!free.block.empty())
        flash(refusal(path, free.block), "err");
    else if (const Removed removed = remove_all(path))
        flash(format("Folder '%s' and all its contents were deleted.", disp(base_name(path))));
    else
        flash("Delete failed: " + removed.reason(), "err");
    return redirect(back);
}

Response del_selected() {
    const std::string back = page_of_files();
    const auto tokens = request().form().all("srcs");
    const int64_t count = std::min<int64_t>(int64_t(tokens.size()), DELETE_SELECTED_MAX);
    const int64_t gone = std::count_if(tokens.begin(), tokens.begin() + count, remove_entry);
    const int64_t failed = count - gone;
    log_info("delete-selected user=%s deleted=%d failed=%d", session().text("user"), gone, failed);

    std::string text = gone ? format("%d item(s) deleted.", gone) : "No items were deleted.";
    if (failed) text += format(gone ? " %d could not be deleted." : " %d failed.", failed);
    flash(text, gone ? "ok" : "err");
    return redirect(back);
}

}  // namespace zarn::files
