#include "files/folder_pages.h"

#include <map>

#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/show.h"
#include "core/texts.h"
#include "files/deletes.h"
#include "files/job_paths.h"
#include "files/move_notes.h"
#include "files/sent_paths.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/publish.h"
#include "platform/router.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/ownership.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/usage.h"
#include "web/forms.h"

namespace zarn::files {
namespace {

using web::back;
using web::sent;

using storage::Owners;

constexpr const char* AWAY = "The disk with the destination folder is missing.";
constexpr const char* RESERVED = "That name is reserved for storage datastores.";

bool is_private_place(const std::string& path) {
    try {
        storage::refuse_private_area(path);
        return false;
    } catch (const ValueError&) {
        return true;
    }
}

void refuse_reserved(const std::string& target) {
    if (storage::is_datastore_path(target)) throw ValueError(RESERVED);
    if (is_private_place(target))
        throw ValueError("That destination would hide the folder from the web UI.");
}

// Why the folder must stay as it is, in words for its user.
std::string refusal(const std::string& block, const std::string& path) {
    if (block == "datastore")
        return "This is a datastore (a mounted disk) — manage it from the Storage page.";
    if (block == "tenant") return "This is a tenant's area — manage it from the Tenants page.";
    if (block == "account")
        return "This is an FTP account's main folder — rename it by editing the account.";
    if (block == "nested")
        return format(
            "This folder holds the home of FTP account(s): %s. Move those accounts first "
            "(otherwise their access would break).",
            first_six(Owners().accounts_under(path)));
    if (block == "going") return storage::IS_GOING;
    return "Folder not found.";
}

// A tenant's home that isn't there counts as away with its disk. An administrator who makes it says
// that it won't come back.
bool is_lost_home(const Owners& owners, const std::string& path) {
    return accounts::is_admin() && owners.is_tenant_home(path) && !exists(path) &&
           !storage::is_on_missing_disk(path);
}

std::string jobs_note(int jobs) {
    return jobs ? format(" %d scheduled job(s) updated.", jobs) : "";
}

// A move to another disk leaves behind what somebody is writing to, and what a failing disk keeps.
std::string rest_note(bool left) {
    return left ? " What is in use or can't be moved is still in the old place." : "";
}

// What an administrator brings to a tenant needs room in his quota, held until it is there: else his
// backups would be suspended for it.
class Arrival {
  public:
    Arrival(const std::string& path, const std::string& folder) : path_(path), folder_(folder) {
        const Owners owners;
        const std::string tenant = owners.owning_tenant_of(folder);
        if (tenant.empty() || tenant == owners.owning_tenant_of(path)) return;
        room_.emplace(storage::room_for(tenant));
        if (is_real_folder(path))
            size_ += storage::usage_of(path);
        else
            size_ = TreeSize::of_file(uint64_t(lstat_of(path).value_or((struct stat){}).st_size));
        if (!room_->reserve(size_.room)) throw ValueError(storage::quota_refusal());
    }
    // From here on it counts as stored, and no more as on its way.
    void ends_as(const std::string& name) {
        target_ = join_path(folder_, name);
        storage::count_moved(path_, target_, room_ ? &size_ : nullptr);
        room_.reset();
    }
    ~Arrival() {  // the old place may have been counted while it was cleared
        constexpr TreeSize NOTHING;
        if (!target_.empty()) storage::count_moved(path_, target_, &NOTHING);
    }

  private:
    const std::string path_, folder_;
    std::string target_;
    std::optional<storage::Reservation> room_;
    TreeSize size_ = TreeSize::of_folder();
};

struct Moved {
    int jobs = 0;       // that followed
    bool left = false;  // something in the old place
};

// A folder's one way to another place or name: nothing depends on where it is, and all that uses it
// follows. A ValueError says why it stays, in words for its user.
Moved move_whole(const MoveNotes& notes, const std::string& path, const std::string& target) {
    const storage::FreeFolder free(path, target);
    if (!free.block.empty()) throw ValueError(refusal(free.block, path));
    if (is_within(target, path)) throw ValueError("You can't move a folder into itself.");
    refuse_reserved(target);
    Arrival arrival(path, parent_path(target));
    notes.begin(path);
    if (!move_to(path, target, [&](auto& name) { arrival.ends_as(name); }))
        throw ValueError(
            format("A folder named '%s' already exists there.", disp(base_name(target))));
    // The move took hours, and somebody may live there since.
    if (parent_path(path) != parent_path(target)) storage::hand_over(storage::Owners(), target);
    const int jobs = repoint_saved_paths({path, target});
    notes.end(target);
    return {jobs, exists(path)};
}

// --- Moving a selection ---

struct Selection {
    const std::string destination;
    const MoveNotes notes;
    int moved = 0, failed = 0;
    std::string reason = {};  // of the first that couldn't be moved
    bool left = false;        // something in the old place
    int jobs = 0;             // that followed
    // Where they come from, and where they arrive. Who deletes such a folder meanwhile would take what
    // still waits there, or has just come.
    std::map<std::string, storage::ClosedFolder> left_folders = {};
    const storage::ClosedFolder arriving{join_path(destination, "."), storage::Closed::stays};

    void take(const std::string& token) {
        std::string path;  // "" is one that is closed to the user
        try {
            path = storage::safe_entry(storage::detok(token));
            take_path(path);
        } catch (const ValueError& error) {
            refuse(path, path.empty() ? "" : error.what());
        } catch (const OsError& error) {
            log_warning("move to %r failed: %s", destination, error);
            refuse(path, error.reason());
        }
    }

  private:
    void take_path(const std::string& path) {
        const std::string folder = parent_path(path);
        left_folders.try_emplace(folder, join_path(folder, "."), storage::Closed::stays);
        const auto status = lstat_of(path);
        if (!status) throw OsError(ENOENT, path);
        if (folder == destination) return;
        if (S_ISDIR(status->st_mode))
            jobs += move_whole(notes, path, join_path(destination, base_name(path))).jobs;
        else
            take_file(path, status->st_mode);
        moved++;
        left |= exists(path);
    }
    void take_file(const std::string& path, mode_t mode) {
        refuse_reserved(join_path(destination, base_name(path)));
        if (!S_ISREG(mode)) throw ValueError("Only files and folders can be moved.");
        if (storage::is_leaving(path) || storage::is_leaving(destination))
            throw ValueError(storage::IS_GOING);
        // Who asks again would get a second copy.
        const storage::ClosedFolder going(path, storage::Closed::goes);
        Arrival arrival(path, destination);
        notes.begin(path);
        const std::string name =
            move_into(path, Folder(destination), [&](auto& used) { arrival.ends_as(used); });
        storage::hand_over(storage::Owners(), join_path(destination, name));
    }
    void refuse(const std::string& path, const std::string& why) {
        failed++;
        if (reason.empty() && !why.empty())
            reason = path.empty() ? why + "." : disp(base_name(path)) + ": " + why;
    }
};

std::vector<MoveNote> moves_of(const std::vector<std::string>& tokens,
                               const std::string& destination) {
    std::vector<MoveNote> moves;
    for (const std::string& token : tokens) try {
            const std::string path = storage::safe_entry(storage::detok(token));
            moves.push_back({path, join_path(destination, base_name(path))});
        } catch (const std::exception&) {  // it doesn't move
        }
    return moves;
}

std::string outcome(const Selection& selection) {
    if (selection.moved == 0 && selection.failed == 0)
        return "Everything selected is already in that folder.";
    if (selection.moved == 0)
        return format("Nothing moved — %d item(s) could not be moved.", selection.failed);
    return format("Moved %d item(s).", selection.moved) +
           (selection.failed ? format(" %d could not be moved.", selection.failed) : "") +
           rest_note(selection.left) + jobs_note(selection.jobs);
}

}  // namespace

Response make_folder() {
    std::string base, here = url_for("index");
    try {
        base = storage::detok(sent("base"));
        // The file browser names the folder that it shows, at the top too: people stay there.
        if (request().form().has("base")) here = storage::browse_href(base);
    } catch (const ValueError&) {  // then at the top
    }
    const std::string name = sent("folder");
    if (!accounts::valid_folder(name)) return back(here, "Invalid folder name.");
    if (storage::quota_would_exceed(session().text("user"), Room::of_folders(1)))
        return back(here, t("quota_full"));
    try {
        const std::string parent = storage::safe_subpath(base), path = join_path(parent, name);
        if (storage::is_datastore_path(path)) return back(here, RESERVED);
        const Owners owners;
        const bool made = is_lost_home(owners, path)
                              ? Folder(parent).make(name)
                              : storage::make_folder(owners, storage::safe_storage_path(path));
        if (!made) return back(here, "A file or folder with that name already exists here.");
    } catch (const ValueError&) {
        return back(here, "Invalid folder path.");
    } catch (const OsError& error) {
        return back(here, "Could not create folder: " + error.reason());
    }
    return back(here, "Folder '" + name + "' created.", "ok");
}

Response rename_folder() {
    const std::string here = storage::browse_href(sent_path("base")), path = sent_place("path");
    const std::string name = sent("newname"), target = join_path(parent_path(path), name);
    // First: a tenant mustn't learn from the others what lies beside his home.
    if (const auto block = storage::folder_move_block(Owners(), path); !block.empty())
        return back(here, refusal(block, path));
    if (!accounts::valid_folder(name) || is_private_place(target))
        return back(here, "Invalid folder name.");
    if (target == path) return redirect(here);
    if (exists(target)) return back(here, "A file or folder with that name already exists here.");
    try {
        const int jobs = move_whole(MoveNotes({{path, target}}), path, target).jobs;
        log_info("folder rename user=%s %r -> %r jobs_repointed=%d", session().text("user"), path,
                 target, jobs);
        return back(here, format("Folder renamed to '%s'.%s", name, jobs_note(jobs)), "ok");
    } catch (const ValueError& refusal) {
        return back(here, refusal.what());
    } catch (const OsError& error) {
        return back(here, "Rename failed: " + error.reason());
    }
}

Response move_folder() {
    const std::string here = storage::browse_href(sent_path("current"));
    const std::string path = sent_place("path"), destination = sent_place("dest");
    const std::string target = join_path(destination, base_name(path));
    if (!is_folder(destination)) return back(here, "Destination folder does not exist.");
    if (target == path) return redirect(here);
    try {
        const Moved moved = move_whole(MoveNotes({{path, target}}), path, target);
        log_info("folder move user=%s %r -> %r jobs_repointed=%d", session().text("user"), path,
                 target, moved.jobs);
        return back(here,
                    format("Folder '%s' moved.%s%s", disp(base_name(path)), rest_note(moved.left),
                           jobs_note(moved.jobs)),
                    "ok");
    } catch (const ValueError& refusal) {
        return back(here, refusal.what());
    } catch (const OsError& error) {
        log_warning("move to %r failed: %s", destination, error);
        return back(here, "Move failed: " + error.reason());
    }
}

Response move_files() {
    const std::string chosen = sent_path("dest"), here = storage::browse_href(sent_path("current"));
    std::string destination;
    try {
        destination = storage::safe_entry(chosen);
    } catch (const ValueError&) {
        return back(here, "Invalid destination folder.");
    } catch (const OsError&) {
        return back(here, AWAY);
    }
    if (!is_folder(destination)) return back(here, "Destination folder does not exist.");
    if (storage::is_leaving(destination)) return back(here, storage::IS_GOING);

    auto sources = request().form().all("srcs");
    sources.resize(std::min<size_t>(sources.size(), DELETE_SELECTED_MAX));
    Selection selection{destination, MoveNotes(moves_of(sources, destination))};
    for (const std::string& source : sources) selection.take(source);
    log_info("move user=%s dest=%r moved=%d failed=%d repointed=%d", session().text("user"), chosen,
             selection.moved, selection.failed, selection.jobs);
    flash(outcome(selection), selection.moved || !selection.failed ? "ok" : "err");
    if (!selection.reason.empty()) flash(selection.reason, "err");
    return redirect(here);
}

}  // namespace zarn::files
