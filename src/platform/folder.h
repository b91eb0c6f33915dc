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
// Functions that take text (open_file, replace_file, make_folders, remove_file...) are for places in
// which nobody but root can write: /etc, the settings, the program's own folder.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/files.h"

namespace zarn {

class Folder {
  public:
    // A path as real_path() gave it: an OsError with ELOOP where a link has appeared on it since.
    explicit Folder(const std::string& real_path);

    // Each `path` below is a name in this folder, or "a/b/c" below it. What leads elsewhere is an
    // OsError (ELOOP for a link, EXDEV for ".." or "/"), and so is a missing folder on the way.
    Folder below(const std::string& path) const;
    // Opens or makes a file. Say O_NONBLOCK for what may be a pipe: it would wait for ever.
    Fd open(const std::string& path, int flags, mode_t mode = 0600) const;
    std::optional<struct stat> status(const std::string& path) const;  // the entry itself
    std::vector<Entry> list() const;  // unsorted, without "." and ".."

    bool make(const std::string& path, mode_t mode = 0755) const;  // false: the name is taken
    void give(const std::string& path,
              const Ownership& owner) const;  // no link, and not its target
    // A whole file in the place of what has the name: under a hidden name first, flushed, renamed.
    void replace(const std::string& path, std::string_view text, mode_t mode = 0644) const;
    void replace(const std::string& path, const std::function<void(int file)>& write,
                 mode_t mode = 0644) const;
    // The same for what takes long to arrive: it has no name until it is whole.
    Spool new_spool() const;
    void publish(const Spool& spool, const std::string& name, mode_t mode = 0644) const;
    void rename_over(const std::string& path, const std::string& target) const;  // replaces a file
    bool remove(const std::string& path) const;  // a file, a link, an empty folder; false: none
    // With all it holds, as the other remove_tree().
    Removed remove_tree(const std::string& path,
                        const std::function<bool(const struct stat&)>& may_go = {}) const;

    // Leads here, wherever the folder is now: for calls and programs that only know text.
    std::string path() const { return path_of(fd_); }
    int fd() const { return fd_.get(); }  // opened with O_PATH

  private:
    explicit Folder(Fd fd) : fd_(std::move(fd)) {}
    Fd fd_;
};

}  // namespace zarn
