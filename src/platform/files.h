// Paths, and files in places where nobody but root can write: /etc, the settings, the program's own
// folder. What people can write to is platform/folder.h's.
//
// A path is a string of bytes, perhaps not UTF-8. Every function here refuses a path with a NUL
// inside (the system would cut it there, and a cut path can be the storage root) with a ValueError;
// other failures are OsErrors.
#pragma once

#include <sys/stat.h>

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

const char* c_text(const std::string& text);  // refuses a NUL
const char* c_path(const std::string& path);  // and what lies on a silent disk (silent_disks.h)

// One "/" between them: an absolute name stays below the folder.
std::string join_path(std::string_view folder, std::string_view name);
std::string base_name(std::string_view path);    // "c" of "/a/b/c"
std::string parent_path(std::string_view path);  // "/a/b" of "/a/b/c"
// "report.pdf" gives "report" and ".pdf"; ".profile" and "README" have no extension.
std::pair<std::string, std::string> split_extension(std::string_view name);

// Absolute, without links, "." and "..", also where the end of the path is missing or a dangling
// link. All confinement of paths rests on it. A ValueError for what is longer than any path.
// A link that `leads_on` is false for stands for itself, and nobody looks behind it.
using LeadsOn = std::function<bool(const std::string& link)>;
std::string real_path(const std::string& path, const LeadsOn& leads_on = {});
// The same for many at once: what they have in common is looked at once.
std::vector<std::string> real_paths(const std::vector<std::string>& paths,
                                    const LeadsOn& leads_on = {});
bool is_within(std::string_view path, std::string_view folder);  // the folder itself or below it

std::optional<struct stat> stat_of(const std::string& path);   // follows links; nothing if missing
std::optional<struct stat> lstat_of(const std::string& path);  // the entry itself
// These three follow links and are false for whatever can't be looked at.
bool exists(const std::string& path);
bool is_folder(const std::string& path);
bool is_file(const std::string& path);
// Whether the disk below a folder refuses all changes. The rights don't always tell: one that its own
// errors have closed may still grant them.
bool is_on_read_only_disk(const std::string& real_path);

Fd open_file(const std::string& path, int flags, mode_t mode = 0644);  // adds O_CLOEXEC
std::string path_of(const Fd& file);  // a path that leads to an open file, wherever it is now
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
// Notes on a folder, for what must be known wherever its disk goes. Only root sees them. "" for none:
// some file systems take none, and what a disk refuses is logged.
std::string note_on(const std::string& folder, const std::string& name);
void set_note(const std::string& folder, const std::string& name, const std::string& text);
// Returns when everything written to that folder's file system is on the disk.
void flush_disk(const std::string& folder);
void make_folders(const std::string& path);  // with missing parents; an existing folder is fine
bool remove_file(const std::string& path);   // false when there was none

}  // namespace zarn
