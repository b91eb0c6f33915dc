// Files by path. A path is a string of bytes, perhaps not UTF-8. Every function here refuses a path
// with a NUL inside (the system would cut it there, and a cut path can be the storage root) with a
// ValueError; other failures are OsErrors.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"

namespace zarn {

class Fd {
  public:
    Fd() = default;
    explicit Fd(int fd) : fd_(fd) {}
    Fd(Fd&& other) noexcept : fd_(other.release()) {}
    Fd& operator=(Fd&& other) noexcept;
    ~Fd();
    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }
    int release();

  private:
    int fd_ = -1;
};

const char* c_path(const std::string& path);  // refuses a NUL

// One "/" between them: an absolute name stays below the folder.
std::string join_path(std::string_view folder, std::string_view name);
std::string base_name(std::string_view path);    // "c" of "/a/b/c"
std::string parent_path(std::string_view path);  // "/a/b" of "/a/b/c"
// "report.pdf" gives "report" and ".pdf"; ".profile" and "README" have no extension.
std::pair<std::string, std::string> split_extension(std::string_view name);

// Absolute, without links, "." and "..", also where the end of the path is missing or a dangling
// link. All confinement of paths rests on it. A ValueError for what is longer than any path.
std::string real_path(const std::string& path);
// The same for many at once: what they have in common is looked at once.
std::vector<std::string> real_paths(const std::vector<std::string>& paths);
bool is_within(std::string_view path, std::string_view folder);  // the folder itself or below it

std::optional<struct stat> stat_of(const std::string& path);   // follows links; nothing if missing
std::optional<struct stat> lstat_of(const std::string& path);  // the entry itself
// These three follow links and are false for whatever can't be looked at.
bool exists(const std::string& path);
bool is_folder(const std::string& path);
bool is_file(const std::string& path);

Fd open_file(const std::string& path, int flags, mode_t mode = 0644);  // adds O_CLOEXEC

// --- What others may change at the same time: see platform/folder.h ---
//
// Whoever owns a folder can put a link in its place at any moment, between a check of a path and
// its use. So everything that works in people's folders takes paths as real_path() gave them, and
// is refused with ELOOP where a link has appeared on the way since: open_real, list_folder,
// make_folders, remove_file, remove_tree, publish, move_to, walk_tree and send_file.
Fd open_real(const std::string& path, int flags);
// A path below an open folder, through no link either.
Fd open_below(const Fd& folder, const std::string& path, int flags);
std::string path_of(const Fd& file);  // a path that leads to an open file, wherever it is now

// An entry whose folder stays open meanwhile. `path` is for calls that follow no link at its end.
struct Held {
    Held() = default;
    Held(const std::string& real_path);
    Fd folder;  // nothing when there is none: `path` leads nowhere then
    std::string path;
};

std::string read_file(const std::string& path);
std::string read_some(int fd, size_t most);  // "" at the end
void write_all(int fd, std::string_view bytes);
// Under a temporary name, flushed, then renamed over the old file: readers see the old or the new
// text, never half of one. An existing file keeps its owner, and its mode unless one is given; a
// new one gets 0644. A link is replaced, not followed.
void replace_file(const std::string& path, std::string_view text, std::optional<mode_t> mode = {});
// The same for what is better written piece by piece.
void replace_file(const std::string& path, const std::function<void(int file)>& write,
                  std::optional<mode_t> mode = {});
void replace_link(const std::string& path, const std::string& target);  // or a file by a link
// Returns when everything written to that folder's file system is on the disk.
void flush_disk(const std::string& folder);
void make_folders(const std::string& path);  // with missing parents; an existing folder is fine
bool remove_file(const std::string& path);   // false when there was none
struct Removed {
    int error = 0;  // why something stayed
    operator bool() const { return error == 0; }
    std::string reason() const { return OsError(error).reason(); }
};
// A file or a folder with all it holds; links aren't followed, and disks mounted in there are left
// alone. What `may_go` refuses stays, and so do the folders that hold it. False when something
// stayed.
Removed remove_tree(const Held& entry, const std::function<bool(const struct stat&)>& may_go = {});

struct Entry {
    std::string name;
    unsigned char type;  // DT_DIR, DT_REG, DT_LNK, ...; never DT_UNKNOWN
};
std::vector<Entry> list_folder(const std::string& path);  // unsorted, without "." and ".."
std::vector<Entry> list_folder(const Fd& folder);

// --- Received files ---

// A file without a name: it takes up space in `folder`'s file system until it is published or
// dropped.
struct Spool {
    Fd fd;
    uint64_t size = 0;
    void write(std::string_view bytes);
};
Spool new_spool(const std::string& folder);
void set_spool_folder(const std::string& folder);  // where request bodies go
const std::string& spool_folder();

struct Ownership {
    uid_t user = 0;
    gid_t group = 0;
    mode_t mode = 0644;
};

struct Published {
    std::string name;
    // Why owner, group or mode couldn't be set; the file is there all the same.
    std::string owner_error;
};

// Puts a file in place under the first free name: "a.txt", "a (1).txt", "a (2).txt" and so on.
// Nothing is ever replaced, whoever else writes there at the same time, and nobody sees half a file
// under its final name. It is on the disk when this returns.
Published publish(Spool spool, const std::string& folder, const std::string& name,
                  const Ownership& owner);
// The same, but in the place of the file or link that has the name now; a folder keeps its name. There
// is always a whole file under it, also when there is no room for the new one.
Published publish_over(Spool spool, const std::string& folder, const std::string& name,
                       const Ownership& owner);
// publish() for something that already has a path (a file or a whole folder), which moves there with
// its owners, groups, modes and times; returns the name used. To another disk it is copied, and the
// source goes when the copy is whole; what somebody changed or added meanwhile stays behind.
std::string publish(const std::string& path, const std::string& folder, const std::string& name);
// Removes what a power cut left of such copies, in the background. Comes before the first of them.
void remove_cut_copies();
// Moves to exactly that path; false when the name is taken.
bool move_to(const std::string& path, const std::string& target);

// --- Trees ---

struct TreeSize {
    uint64_t bytes = 0;  // apparent sizes; a file counts once for each of its names, a link itself
    uint64_t files = 0;  // every entry but folders and links to folders
};

// Called for every entry, folders before what they hold; returning false for a folder leaves it
// out. Links aren't followed; entries that vanish or can't be read are passed over and the walk
// goes on. `path` is relative to the root. `status` is only filled in when `with_status` is set.
struct WalkEntry {
    std::string_view path;
    std::string_view name;
    unsigned char type;
    int depth;  // 0 for entries of the root itself
    const struct stat* status;
    int folder;  // the open one that holds it
};
void walk_tree(const std::string& root, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit);

// The sizes of several folders, one inside another allowed, each counted with everything below it.
// No part of a tree is walked twice. A path that isn't a folder counts nothing.
std::vector<TreeSize> measure_folders(const std::vector<std::string>& folders);

}  // namespace zarn
