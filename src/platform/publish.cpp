#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/sendfile.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/publish.h"

#include "platform/log.h"
#include "platform/text.h"
#include "platform/tree.h"

namespace zarn {
namespace {

void check(int result, const std::string& path) {
    if (result < 0) throw_errno(path);
}

std::string read_link(int folder, const std::string& path) {
    char target[PATH_MAX] = {};
    check(int(::readlinkat(folder, path.c_str(), target, sizeof target - 1)), path);
    return target;
}

// Where a folder is now.
std::string place_of(const Folder& folder) {
    return read_link(AT_FDCWD, folder.path());
}

// Whole paths must still lead to what gets its name.
void check_length(const Folder& folder, const std::string& name) {
    if (join_path(place_of(folder), name).size() >= PATH_MAX) throw OsError(ENAMETOOLONG, name);
}

void flush(const Fd& file, const std::string& name) {
    if (::fsync(file.get()) != 0 && errno != EINVAL) throw_errno(name);
}

// Nothing where the file system knows no files without a name.
Fd open_nameless(const Folder& folder) {
    return Fd(::openat(folder.fd(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
}

// --- Names ---

// Renames, but never over something: false when the name is taken.
bool rename_new(const Folder& from, const std::string& name, const Folder& to,
                const std::string& new_name) {
    const char *old_one = c_path(name), *new_one = c_path(new_name);
    if (::renameat2(from.fd(), old_one, to.fd(), new_one, RENAME_NOREPLACE) == 0) return true;
    if (errno == EEXIST) return false;
    if (errno != EINVAL && errno != ENOSYS) throw_errno(name);

    // This file system doesn't know the flag. Without it a folder replaces nothing but an empty
    // one, and a file can get its new name as a second one first.
    const auto rename = [&] { return ::renameat(from.fd(), old_one, to.fd(), new_one); };
    const auto status = from.status(name);
    const bool folder = status && S_ISDIR(status->st_mode);
    if ((folder ? ::mkdirat(to.fd(), new_one, 0700)
                : ::linkat(from.fd(), old_one, to.fd(), new_one, 0)) == 0) {
        if ((folder ? rename() : ::unlinkat(from.fd(), old_one, 0)) == 0) return true;
        const int error = errno;
        ::unlinkat(to.fd(), new_one, folder ? AT_REMOVEDIR : 0);
        throw OsError(error, name);
    }
    if (errno == EEXIST) return false;
    if (folder) throw_errno(new_name);
    // Nor does it know hard links: at least none of our own threads comes in between.
    static std::mutex lock;
    std::lock_guard guard(lock);
    if (to.status(new_name)) return false;
    check(rename(), name);
    return true;
}

// Gives a nameless file its name: false when the name is taken.
bool link_new(const Fd& file, const Folder& folder, const std::string& name) {
    if (::linkat(AT_FDCWD, path_of(file).c_str(), folder.fd(), c_path(name), AT_SYMLINK_FOLLOW) ==
        0)
        return true;
    if (errno != EEXIST) throw_errno(name);
    return false;
}

// The start of `stem`, cut between two characters, that leaves room for the rest of a name.
std::string_view fit(std::string_view stem, size_t rest) {
    size_t size = std::min(stem.size(), NAME_MAX - std::min<size_t>(rest, NAME_MAX));
    while (size > 0 && size < stem.size() && (stem[size] & 0xC0) == 0x80) size--;
    return stem.substr(0, size);
}

}  // namespace

std::string first_free(const std::string& name,
                       const std::function<bool(const std::string&)>& take) {
    if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos)
        throw ValueError("not a file name");
    auto [stem, extension] = split_extension(name);
    if (extension.size() > NAME_MAX / 2) stem = name, extension = "";  // a dot in a long text
    const auto with = [&](const std::string& number) {
        const std::string end = number + extension;
        return std::string(fit(stem, end.size())) + end;
    };
    std::string candidate = with("");
    for (int i = 1; !take(candidate); i++) candidate = with(" (" + std::to_string(i) + ")");
    return candidate;
}

namespace {

// --- Copies for another disk ---

// Returns why it was refused.
std::string give_to(const Fd& file, const Ownership& owner) {
    int error = 0;
    if (::fchown(file.get(), owner.user, owner.group) != 0) error = errno;
    if (::fchmod(file.get(), owner.mode) != 0) error = errno;
    return error ? OsError(error).what() : "";
}

void copy_bytes(int from, int to, const std::string& path) {  // holes stay holes
    struct stat status {};
    check(::fstat(from, &status), path);
    check(::ftruncate(to, status.st_size), path);
    for (off_t at = 0, end; at < status.st_size; at = end) {
        off_t data = ::lseek(from, at, SEEK_DATA);
        if (data < 0 && errno == ENXIO) break;
        at = std::max(at, data);
        end = ::lseek(from, at, SEEK_HOLE);
        if (end < 0) end = status.st_size;
        check(::lseek(from, at, SEEK_SET) < 0 || ::lseek(to, at, SEEK_SET) < 0 ? -1 : 0, path);
        while (at < end) {
            auto copied = ::sendfile(to, from, nullptr, size_t(std::min<off_t>(end - at, 1 << 30)));
            if (copied < 0 && errno == EINTR) continue;
            check(int(std::min<ssize_t>(copied, 1)), path);
            if (copied == 0) throw OsError(EBUSY, path);  // somebody shortened it
            at += copied;
        }
    }
}

// What was copied, as it was then, in a few bytes for each file.
uint64_t mark_of(const struct stat& status) {
    uint64_t parts[] = {status.st_dev, status.st_ino, uint64_t(status.st_size),
                        uint64_t(status.st_mtim.tv_sec), uint64_t(status.st_mtim.tv_nsec)};
    return std::hash<std::string_view>()({reinterpret_cast<char*>(parts), sizeof parts});
}

// Extended attributes hold access lists and what backup programs keep there.
void copy_extras(const std::string& from, const std::string& to) {
    auto size = ::llistxattr(from.c_str(), nullptr, 0);
    if (size <= 0) return;
    std::string names(XATTR_LIST_MAX, '\0'), value(XATTR_SIZE_MAX, '\0');
    size = ::llistxattr(from.c_str(), names.data(), names.size());
    for (const char* name = names.data(); name < names.data() + size;
         name += std::strlen(name) + 1) {
        auto length = ::lgetxattr(from.c_str(), name, value.data(), value.size());
        if (length >= 0) ::lsetxattr(to.c_str(), name, value.data(), size_t(length), 0);
    }
}

// A link beside the spooled files, for as long as a copy is being made: it leads to what a power
// cut leaves behind. On a full disk there may be no room for it, and moving things away helps.
class CopyNote {
  public:
    explicit CopyNote(const std::string& copy) : notes_(spool_folder()), copy_(copy) {
        if (::symlinkat(copy.c_str(), notes_.fd(), name().c_str()) == 0) notes_.flush();
    }
    ~CopyNote() {
        try {
            if (!lstat_of(copy_)) ::unlinkat(notes_.fd(), name().c_str(), 0);
        } catch (const OsError&) {  // a disk that fails may still hold it
        }
    }
    CopyNote(const CopyNote&) = delete;

  private:
    std::string name() const { return base_name(copy_); }
    const Folder notes_;
    const std::string copy_;
};

// A new folder that only root can enter. Whoever owns the one around it could have put another in
// its place by now, in which he can write.
Folder new_closed_folder(const Folder& place, const std::string& name) {
    if (!place.make(name, 0700)) throw OsError(EEXIST, name);
    Folder made = place.below(name);
    const struct stat status = *made.status(".");
    if (status.st_uid != ::geteuid() || (status.st_mode & 022) != 0) throw OsError(EPERM, name);
    return made;
}

// A power cut would bring back what has just gone from its old place.
void flush_removal(const Folder& place) {
    try {
        place.flush();
    } catch (const OsError& error) {  // the disk fails: all that could be moved is in its new place
        log_warning("what was moved to another disk may come back: %s", error);
    }
}

// A copy of a file or a whole folder, below a hidden folder that only root can enter. Others may be
// changing the source, and could put a link in the place of a folder: it is reached from open
// folders only. What somebody writes to or removes meanwhile isn't in the copy.
class Copy {
  public:
    Copy(const Folder& from, const std::string& name, const Folder& to)
        : from_(from),
          name_(name),
          to_(to),
          hidden_(hidden_name()),
          note_(join_path(place_of(to), hidden_)),
          target_(new_closed_folder(to, hidden_)) {
        try {
            copy_all();
        } catch (...) {
            remove(to_, hidden_);
            throw;
        }
    }
    ~Copy() { remove(to_, hidden_); }
    Copy(const Copy&) = delete;

    const Folder& folder() const { return target_; }  // which holds the copy under its old name

    void remove_source() {
        std::ranges::sort(marks_);
        auto copied = [&](const struct stat& status) {
            // A folder stays by itself when anything in it does.
            return S_ISDIR(status.st_mode) || std::ranges::binary_search(marks_, mark_of(status));
        };
        if (!remove(from_, name_, copied))
            log_warning(
                "%s was moved to another disk; what changed meanwhile or can't be moved stayed",
                valid_utf8(name_));
        flush_removal(from_);
    }

  private:
    // What a disk that fails doesn't let go stays.
    static bool remove(const Folder& folder, const std::string& name,
                       const std::function<bool(const struct stat&)>& may_go = {}) try {
        return folder.remove_tree(name, may_go);
    } catch (const OsError&) {
        return false;
    }

    struct Open {
        std::string path;  // from the parent of the source
        struct stat status;
    };

    void copy_all() {
        const struct stat own = *target_.status(".");
        copy_entry(from_, "", name_);
        for (size_t i = 0; i < folders_.size(); i++) {
            auto [path, status] = folders_[i];
            if (status.st_dev == own.st_dev && status.st_ino == own.st_ino)
                throw OsError(EINVAL, name_);
            const std::string to = join_path(target_.path(), path);
            std::optional<Folder> folder;
            std::vector<Entry> entries;
            try {
                folder = from_.below(path);
                entries = folder->list();
            } catch (const OsError& error) {
                if (error.code != ENOENT || i == 0) throw;
                ::rmdir(to.c_str());
                continue;
            }
            for (auto& entry : entries) try {
                    copy_entry(*folder, path, entry.name);
                } catch (const OsError& error) {
                    if (!stays(error)) throw;
                    ::unlink(join_path(to, entry.name).c_str());
                }
            keep_attributes(folder->path() + "/.", to, status);
        }
        if (!lost_.empty())
            log_warning("%s can't keep every owner and mode on its new disk: %s", valid_utf8(name_),
                        lost_);
        check(::syncfs(target_.open(".", O_RDONLY | O_DIRECTORY).get()), name_);
        check_whole();
    }

    // What somebody removes or is writing to, and what a failing disk doesn't give any more: the others
    // must still get away from there.
    static bool stays(const OsError& error) {
        return error.code == ENOENT || error.code == EBUSY || error.code == EIO ||
               error.code == EUCLEAN;
    }

    // Copying takes hours, and somebody may delete the folder around the copy meanwhile: what he took
    // from it is in the source alone.
    void check_whole() const {
        size_t there = 0;
        walk_tree(target_, false, [&](const WalkEntry& entry) {
            there += entry.type != DT_DIR;
            return true;
        });
        if (there != marks_.size()) throw OsError(ECANCELED, name_);
    }

    void copy_entry(const Folder& folder, const std::string& folder_path, const std::string& name) {
        std::string from = join_path(folder.path(), name), path = join_path(folder_path, name);
        std::string to = join_path(target_.path(), path);
        auto status = folder.status(name);
        if (!status && folder_path.empty()) throw OsError(ENOENT, name_);
        if (!status) return;  // removed meanwhile
        if (S_ISDIR(status->st_mode)) {
            check(::mkdir(to.c_str(), 0700), path);
            folders_.push_back({path, *status});
            return;
        }
        if (status->st_nlink > 1) {
            auto [first, is_new] = linked_.try_emplace({status->st_dev, status->st_ino}, to);
            if (!is_new && ::link(first->second.c_str(), to.c_str()) == 0) {
                marks_.push_back(mark_of(*status));
                return;
            }
        }
        if (S_ISREG(status->st_mode)) {
            copy_file(from, to, *status);
        } else if (S_ISLNK(status->st_mode)) {
            check(::symlink(read_link(folder.fd(), name).c_str(), to.c_str()), path);
        } else {
            check(::mknod(to.c_str(), status->st_mode, status->st_rdev), path);
        }
        marks_.push_back(mark_of(*status));
        keep_attributes(from, to, *status);
    }

    // EBUSY when somebody is writing to it.
    void copy_file(const std::string& from, const std::string& to, const struct stat& status) {
        const Fd in = open_file(from, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
        copy_bytes(in.get(), open_file(to, O_WRONLY | O_CREAT | O_EXCL, 0600).get(), name_);
        struct stat copied {};
        check(::fstat(in.get(), &copied), name_);
        if (mark_of(copied) != mark_of(status) || is_being_written(in.get()))
            throw OsError(EBUSY, name_);
    }

    void keep_attributes(const std::string& from, const std::string& to,
                         const struct stat& status) {
        if (::lchown(to.c_str(), status.st_uid, status.st_gid) != 0 ||
            (!S_ISLNK(status.st_mode) && ::chmod(to.c_str(), status.st_mode & 07777) != 0))
            lost_ = OsError(errno).reason();
        copy_extras(from, to);
        struct timespec times[] = {status.st_atim, status.st_mtim};
        ::utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW);
    }

    const Folder& from_;
    const std::string name_;
    const Folder& to_;
    const std::string hidden_;
    const CopyNote note_;
    const Folder target_;  // the hidden folder
    std::vector<Open> folders_;
    std::vector<uint64_t> marks_;  // one for each name in the copy that is no folder
    std::map<std::pair<dev_t, ino_t>, std::string> linked_;  // files with several names
    std::string lost_;
};

// The same for a file without a name.
std::string publish_copy(const Fd& file, const Folder& folder, const std::string& name,
                         const Ownership& owner) {
    const std::string hidden = hidden_name();
    Fd copy = open_nameless(folder);
    const bool is_nameless = bool(copy);
    std::optional<CopyNote> note;
    if (!is_nameless) note.emplace(join_path(place_of(folder), hidden));
    if (!is_nameless) copy = folder.open(hidden, O_RDWR | O_CREAT | O_EXCL);
    try {
        copy_bytes(file.get(), copy.get(), name);
        give_to(copy, owner);
        flush(copy, name);
        return first_free(name, [&](const std::string& free) {
            return is_nameless ? link_new(copy, folder, free)
                               : rename_new(folder, hidden, folder, free);
        });
    } catch (...) {
        if (!is_nameless) folder.remove(hidden);
        throw;
    }
}

std::string the_spool_folder = "/tmp";

}  // namespace

bool is_being_written(int file) {
    // Network disks refuse it unless their server has lent them the file, whoever writes.
    struct statfs disk {};
    if (::fstatfs(file, &disk) != 0 || disk.f_type == NFS_SUPER_MAGIC ||
        disk.f_type == CIFS_SUPER_MAGIC || disk.f_type == SMB2_SUPER_MAGIC)
        return false;
    // Whoever opens it at this very moment causes a signal. The usual one would end the program.
    ::fcntl(file, F_SETSIG, SIGURG);
    const bool written = ::fcntl(file, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
    ::fcntl(file, F_SETLEASE, F_UNLCK);
    return written;
}

void set_spool_folder(const std::string& folder) {
    the_spool_folder = folder;
}

Folder spool_folder() {
    const std::string path = real_path(the_spool_folder);
    // It goes when somebody empties the storage or mounts another disk there.
    if (!exists(path)) Folder(parent_path(path)).make(base_name(path), 0700);
    return Folder(path);
}

Spool new_spool(const Folder& folder) {
    Spool spool{open_nameless(folder)};
    if (spool.fd) return spool;
    const std::string hidden = hidden_name();
    spool.fd = folder.open(hidden, O_RDWR | O_CREAT | O_EXCL);
    folder.remove(hidden);
    return spool;
}

void Spool::write(std::string_view bytes) {
    write_all(fd.get(), bytes);
    size += bytes.size();
}

Published publish(Spool spool, const Folder& folder, const std::string& name,
                  const Ownership& owner) {
    check_length(folder, name);
    Published result;
    result.owner_error = give_to(spool.fd, owner);
    flush(spool.fd, name);
    try {
        result.name = first_free(
            name, [&](const std::string& free) { return link_new(spool.fd, folder, free); });
    } catch (const OsError& error) {
        // From another disk, or a file that can't have a name any more.
        if (error.code != EXDEV && error.code != ENOENT && error.code != EPERM) throw;
        result.name = publish_copy(spool.fd, folder, name, owner);
    }
    folder.flush();
    return result;
}

Published publish_over(Spool spool, const Folder& folder, const std::string& name,
                       const Ownership& owner) {
    check_length(folder, name);
    const std::string temporary = hidden_name();
    const CopyNote note(join_path(place_of(folder), temporary));
    Published result = publish(std::move(spool), folder, temporary, owner);
    const std::string hidden = std::exchange(result.name, name);
    try {
        const auto there = folder.status(name);
        if (there && S_ISDIR(there->st_mode))
            result.name = first_free(name, [&](const std::string& free) {
                return rename_new(folder, hidden, folder, free);
            });
        else
            folder.rename_over(hidden, name);
    } catch (...) {
        folder.remove(hidden);
        throw;
    }
    folder.flush();
    return result;
}

namespace {

// `rename` gives what a folder holds its new name in the other one, and returns that: "" when it is taken.
using Rename = std::function<std::string(const Folder& from, const std::string& name)>;

std::string move_as(const std::string& real_path, const Folder& to, const Rename& rename,
                    const Arrived& arrived) {
    const Folder from(parent_path(real_path));
    const std::string name = base_name(real_path);
    std::optional<Copy> copy;
    std::string used;
    try {
        used = rename(from, name);
    } catch (const OsError& error) {
        if (error.code != EXDEV) throw;
        copy.emplace(from, name, to);
        used = rename(copy->folder(), name);
    }
    if (used.empty()) return used;
    if (arrived) arrived(used);
    if (copy) {
        to.flush();
        copy->remove_source();
    }
    return used;
}

}  // namespace

std::string move_into(const std::string& real_path, const Folder& to, const Arrived& arrived) {
    check_length(to, base_name(real_path));
    const auto rename = [&](const Folder& from, const std::string& name) {
        return first_free(
            name, [&](const std::string& free) { return rename_new(from, name, to, free); });
    };
    return move_as(real_path, to, rename, arrived);
}

bool move_to(const std::string& real_path, const std::string& target, const Arrived& arrived) {
    const Folder to(parent_path(target));
    const std::string new_name = base_name(target);
    check_length(to, new_name);
    const auto rename = [&](const Folder& from, const std::string& name) {
        const bool taken = to.status(new_name) || !rename_new(from, name, to, new_name);
        return taken ? "" : new_name;
    };
    return !move_as(real_path, to, rename, arrived).empty();
}

void finish_move(const std::string& real_path, const std::string& target) {
    // Some drives say that they have written what a power cut still takes: so all is read again.
    const auto reads_alike = [](const Fd& one, const Fd& other, off_t size) {
        const size_t most = size_t(std::min<off_t>(size + 1, 1 << 20));
        for (std::string part = "x"; !part.empty();) {
            part = read_some(one.get(), most);
            if (read_some(other.get(), most) != part) return false;
        }
        return true;
    };
    const auto remove_copied = [&](const Folder& from, const std::string& name, const Folder& to,
                                   const std::string& path) {
        constexpr int HOW = O_RDONLY | O_NOFOLLOW | O_NONBLOCK;
        try {
            const auto left = from.status(name), copy = to.status(path);
            if (!left || !copy || IFTODT(copy->st_mode) != IFTODT(left->st_mode)) return;
            if (S_ISREG(left->st_mode)
                    ? reads_alike(from.open(name, HOW), to.open(path, HOW), left->st_size)
                    : S_ISLNK(left->st_mode) &&
                          read_link(from.fd(), name) == read_link(to.fd(), path))
                from.remove(name);
        } catch (const OsError& error) {
            log_warning("%s stays in the old place: %s", valid_utf8(path), error);
        }
    };
    const Folder place(parent_path(real_path));
    if (is_folder(real_path)) {
        const Folder to(target);
        walk_tree(Folder(real_path), true, [&](const WalkEntry& entry) {
            remove_copied(entry.folder, std::string(entry.name), to, std::string(entry.path));
            return true;
        });
        remove_tree(real_path, [](const struct stat& status) {  // the empty folders
            return S_ISDIR(status.st_mode);
        });
    } else {
        remove_copied(place, base_name(real_path), Folder(parent_path(target)), base_name(target));
    }
    flush_removal(place);
}

bool is_copy(std::string_view name) {
    return bool(spool_folder().status(std::string(name)));
}

std::vector<std::function<void()>> cut_copies(bool (*comes_soon)(const std::string&)) {
    const auto notes = std::make_shared<const Folder>(spool_folder());
    std::vector<std::function<void()>> works;
    for (const Entry& entry : notes->list())
        if (entry.type == DT_LNK && is_hidden_name(entry.name))
            works.push_back([notes, comes_soon, note = entry.name] {
                const std::string copy = read_link(notes->fd(), note);
                if (base_name(copy) == note && comes_soon(copy) && remove_tree(copy))
                    notes->remove(note);
            });
    return works;
}

}  // namespace zarn
