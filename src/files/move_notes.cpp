#include "files/move_notes.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <deque>
#include <functional>
#include <memory>

#include "core/db.h"
#include "core/show.h"
#include "files/job_paths.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/publish.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/ownership.h"
#include "storage/usage.h"

namespace zarn::files {
namespace {

// Containers allow no marks of root's own, as former releases made them.
constexpr const char *MARK = "user.zarn.move", *FORMER_MARK = "trusted.zarn.move";

bool bears(const std::string& path, const std::string& mark) try {
    const Fd entry = open_real(path, O_PATH);
    return std::ranges::any_of(std::array{MARK, FORMER_MARK}, [&](const char* name) {
        char found[64];
        const ssize_t size = ::getxattr(path_of(entry).c_str(), name, found, sizeof found);
        return size > 0 && mark == std::string_view(found, size_t(size));
    });
} catch (const OsError&) {
    return false;
}

void set_mark(const std::string& path, const std::string& mark) try {
    const Fd entry = open_real(path, O_PATH);
    ::setxattr(path_of(entry).c_str(), MARK, mark.data(), mark.size(), 0);
} catch (const OsError&) {  // it doesn't move
}

void change_notes(const std::vector<MoveNote>& notes, const char* sql) {
    db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");
        for (const MoveNote& note : notes) d.run(sql, note.source, note.target, note.mark);
    });
}

void forget(const std::vector<MoveNote>& notes) {
    // What has stayed there moves no more, also while the note stays.
    for (const MoveNote& note : notes)
        if (bears(note.source, note.mark)) set_mark(note.source, "");
    const auto remove = [notes] {
        change_notes(notes, "DELETE FROM folder_moves WHERE IFNULL(mark, '') = ?3");
    };
    try {
        remove();
    } catch (const DbError&) {  // what comes to the old place later has nothing to do with it
        save_later(remove);
    }
}

// Ends a move that was cut short, if it had come to its new place. To another disk it comes whole, and then
// goes from the old one.
void finish(const MoveNote& note) {
    const std::string folder = parent_path(note.target);
    const auto is_it = [&](const std::string& name) {
        const std::string path = join_path(folder, name);
        return bears(path, note.mark) || !exists(path);
    };
    const std::string target = join_path(folder, first_free(base_name(note.target), is_it));
    const auto left = lstat_of(note.source), moved = lstat_of(target);
    if (!moved || !bears(target, note.mark)) return;
    const bool one_disk = left && left->st_dev == moved->st_dev;
    if (one_disk && left->st_ino == moved->st_ino) return;  // it has two names, or hasn't moved
    log_warning("%s had just moved to %s: what was cut short follows", disp(note.source),
                disp(target));
    repoint_saved_paths({note.source, target});
    if (parent_path(note.source) != folder) storage::hand_over(storage::Owners(), target);
    // What is left looks like the whole. A device may also have made its folder again.
    if (left && !one_disk && bears(note.source, note.mark)) finish_move(note.source, target);
    storage::count_again(note.source);
}

}  // namespace

MoveNotes::MoveNotes(std::vector<MoveNote> notes) : notes_(std::move(notes)) {
    try {
        change_notes(notes_, "INSERT INTO folder_moves(source, target, mark) VALUES(?, ?, ?)");
    } catch (const DbError& error) {  // with a full disk people must still be able to move things
        log_warning("folder move: %s", error);
    }
}

void MoveNotes::begin(const std::string& path) const try {
    const auto note = std::ranges::find(notes_, path, &MoveNote::source);
    if (note == notes_.end()) return;
    set_mark(path, note->mark);
    // A copy on another disk mustn't outlast a power cut that the mark of its source doesn't.
    const auto source = lstat_of(path), folder = lstat_of(parent_path(note->target));
    if (source && folder && source->st_dev != folder->st_dev)
        ::fsync(open_real(path, O_RDONLY | O_NONBLOCK).get());
} catch (const OsError&) {  // it doesn't move
}

void MoveNotes::end(const std::string& target) {
    set_mark(target, "");
}

MoveNotes::~MoveNotes() {
    forget(notes_);
}

void finish_moves() {
    std::vector<std::function<void()>> works;
    for (const Row& row :
         db([](Db& d) { return d.all("SELECT * FROM folder_moves ORDER BY id"); })) {
        const MoveNote note{row["source"].text(), row["target"].text(), row["mark"].text()};
        // Now, and not when its turn comes: people may be back sooner.
        const auto closed = std::make_shared<std::deque<storage::ClosedFolder>>();
        closed->emplace_back(note.source, storage::Closed::goes);
        closed->emplace_back(note.target, storage::Closed::stays);
        works.push_back([note, closed] {
            if (storage::comes_soon(note.source) && storage::comes_soon(note.target)) try {
                    finish(note);
                } catch (const std::exception& error) {
                    log_error("%s stays half moved: %s", disp(note.source), error);
                }
            forget({note});
            closed->clear();
        });
    }
    storage::do_with_disks("folder-moves", std::move(works));
}

}  // namespace zarn::files
