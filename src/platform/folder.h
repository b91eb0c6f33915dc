// An open folder: how root works where somebody else can write.
//
// A path as text is judged at one moment and used at another, and whoever owns a folder on the way
// can put a link in its place in between: then root writes into /etc. So below a tenant's home, an
// account's, a job's or a vault's folder, root opens the folder once and names everything from
// there. Names lead down only and through no link, however the tree changes meanwhile:
//
//     const Folder home(storage::safe_subpath(subpath));   // a real path, opened through no link
//     home.make("run-7", 0700);
//     home.give("run-7", {account.uid, account.gid, 0750});
//     const Folder run = home.below("run-7");              // stays the same one when it is moved
//     run.replace("script", text, 0644);
//     const Fd log = run.open("log", O_WRONLY | O_CREAT | O_EXCL);
//     home.remove_tree("run-7");
//
// See publish.h for files that arrive or move there, and tree.h for what goes through all of it.
// Functions of files.h take text: they are for places in which nobody but root can write.
//
// list() and remove_tree() are in tree.cpp, beside the other walks; all else is in folder.cpp.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/files.h"

namespace zarn {

struct Ownership {
    uid_t user = 0;
    gid_t group = 0;
    mode_t mode = 0644;
};

struct Entry {
    std::string name;
    unsigned char type;  // DT_DIR, DT_REG, DT_LNK, ...; never DT_UNKNOWN
};

struct Removed {
    int error = 0;  // why something stayed
    operator bool() const { return error == 0; }
    std::string reason() const { return OsError(error).reason(); }
};

class Folder {
  public:
    // A path as real_path() gave it: an OsError with ELOOP where a link has appeared on it since.
    explicit Folder(const std::string& real_path);
    explicit Folder(Fd folder) : fd_(std::move(folder)) {}  // one that is open already

    // Each `path` below is a name in this folder, or "a/b/c" below it. What leads elsewhere is an
    // OsError (ELOOP for a link, EXDEV for ".." or "/"), and so is a missing folder on the way.
    Folder below(const std::string& path) const;
    // Opens or makes a file. Say O_NONBLOCK for what may be a pipe: it would wait for ever.
    Fd open(const std::string& path, int flags, mode_t mode = 0600) const;
    // Of the entry itself, "." for this folder; nothing when there is none.
    std::optional<struct stat> status(const std::string& path) const;
    std::vector<Entry> list() const;  // unsorted, without "." and ".."
    // The same one by one, for whoever needs few of them: people keep millions in one folder.
    void each(const std::function<void(std::string_view name, unsigned char type)>& visit) const;

    bool make(const std::string& path, mode_t mode = 0755) const;      // false: the name is taken
    void give(const std::string& path, const Ownership& owner) const;  // a link is refused
    // A whole file in the place of what has the name: under a hidden name first, flushed, renamed.
    void replace(const std::string& path, std::string_view text, mode_t mode = 0644) const;
    void replace(const std::string& path, const std::function<void(int file)>& write,
                 mode_t mode = 0644) const;
    void rename_over(const std::string& path, const std::string& target) const;  // replaces a file
    bool remove(const std::string& path) const;  // a file, a link, an empty folder; false: none
    // A file, or a folder with all it holds. Links aren't followed, and disks mounted in there are
    // left alone. What `may_go` refuses stays, and so do the folders that hold it.
    Removed remove_tree(const std::string& path,
                        const std::function<bool(const struct stat&)>& may_go = {}) const;
    void flush() const;  // its names are on the disk after this

    // Leads here, wherever the folder is now: for calls and programs that only know text.
    std::string path() const { return path_of(fd_); }
    int fd() const { return fd_.get(); }

  private:
    Fd fd_;
};

void give(const Fd& entry, const Ownership& owner);  // O_PATH will do
// Whether a disk is mounted there, or another folder or file of the host, whose device number tells nothing.
bool is_mount(const Folder& folder, const std::string& name);
bool is_immutable(const Folder& folder, const std::string& name);  // "chattr +i"

// One step with a path as real_path() gave it, through no link either.
Fd open_real(const std::string& real_path, int flags);
// Whether one is there. A link could lead whoever asks to a server that is switched off.
bool is_real_folder(const std::string& path);
std::vector<Entry> list_folder(const std::string& real_path);
Removed remove_tree(const std::string& real_path,
                    const std::function<bool(const struct stat&)>& may_go = {});

bool is_roots_alone(const struct stat& folder);  // nobody else may enter it
// For what isn't whole yet: ".tmp-5c0b1a77e20f9d34". Such a folder is root's alone.
std::string hidden_name();
bool is_hidden_name(std::string_view name);

}  // namespace zarn
