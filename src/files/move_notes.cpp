#include "files/move_notes.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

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

constexpr const char* MARK = "trusted.zarn.move";

bool bears(const std::string& path, const std::string& mark) try {
    char found[64];
    const Fd entry = open_real(path, O_PATH);
    const ssize_t size = ::getxattr(path_of(entry).c_str(), MARK, found, sizeof found);
    return size > 0 && mark == std::string_view(found, size_t(size));
} catch (const OsError&) {
    return false;
}

void set_mark(const std::string& path, const std::string& mark) try {
    const Fd entry = open_real(path, O_PATH);
    ::setxattr(path_of(entry).c_str(), MARK, mark.data(), mark.size(), 0);
} catch (const OsError&) {  // it doesn't move
}

// With a full disk people must still be able to move things to another one.
void change_notes(const std::vector<MoveNote>& notes, const char* sql) try {
    db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");
        for (const MoveNote& note : notes) d.run(sql, note.source, note.target, note.mark);
    });
} catch (const DbError& error) {
    log_warning("folder move: %s", error);
}

void forget(const std::vector<MoveNote>& notes) {
    // What has stayed there moves no more, also where the note stays.
    for (const MoveNote& note : notes) set_mark(note.source, "");
    change_notes(notes, "DELETE FROM folder_moves WHERE IFNULL(mark, '') = ?3");
}

// A copy on another disk mustn't outlast a power cut that the marks of the sources don't. One of them
// takes all others of its disk along.
void keep_marks(const MoveNote& last) try {
    const auto source = lstat_of(last.source), folder = lstat_of(parent_path(last.target));
    if (source && folder && source->st_dev != folder->st_dev)
        ::fsync(open_real(last.source, O_RDONLY | O_NONBLOCK).get());
} catch (const OsError&) {  // it doesn't move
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
    if (left && (left->st_dev == moved->st_dev || !bears(note.source, note.mark))) return;
    log_warning("%s had just moved to %s: what was cut short follows", disp(note.source),
                disp(target));
    repoint_saved_paths({note.source, target});
    storage::hand_over(storage::Owners(), target);
    if (left) finish_move(note.source, target);  // it looks like the whole
    storage::count_again(note.source);
}

}  // namespace

MoveNotes::MoveNotes(std::vector<MoveNote> notes) : notes_(std::move(notes)) {
    change_notes(notes_, "INSERT INTO folder_moves(source, target, mark) VALUES(?, ?, ?)");
    for (const MoveNote& note : notes_) set_mark(note.source, note.mark);
    if (!notes_.empty()) keep_marks(notes_.back());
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
