// How files get their final name: complete, flushed, and never over something that is there.
#include <dirent.h>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <cstring>
#include <map>
#include <mutex>
#include <random>

#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn {
namespace {

constexpr const char* HIDDEN = ".tmp-";

std::string hidden_path(const std::string& folder) {
    std::random_device random;
    return join_path(folder, format("%s%08x%08x", HIDDEN, random(), random()));
}

void check(int result, const std::string& path) {
    if (result < 0) throw_errno(path);
}

void flush(int fd, const std::string& path) {
    // Some file systems can't flush a folder and say so.
    if (::fsync(fd) != 0 && errno != EINVAL) throw_errno(path);
}

void flush_folder(const std::string& path) {
    flush(open_file(path, O_RDONLY | O_DIRECTORY).get(), path);
}

// Where something gets its name: whole paths must still lead to it.
Fd hold(const std::string& folder, const std::string& name) {
    if (join_path(folder, name).size() >= PATH_MAX) throw OsError(ENAMETOOLONG, name);
    return open_real(folder, O_PATH | O_DIRECTORY);
}

// --- Names ---

// Renames, but never over something: false when the name is taken.
bool rename_new(const std::string& from, const std::string& to) {
    if (::renameat2(AT_FDCWD, c_path(from), AT_FDCWD, c_path(to), RENAME_NOREPLACE) == 0)
        return true;
    if (errno == EEXIST) return false;
    if (errno != EINVAL && errno != ENOSYS) throw_errno(base_name(from));

    // This file system doesn't know the flag. Without it a folder replaces nothing but an empty
    // one, and a file can get its new name as a second one first.
    auto status = lstat_of(from);
    bool folder = status && S_ISDIR(status->st_mode);
    if ((folder ? ::mkdir(to.c_str(), 0700) : ::link(from.c_str(), to.c_str())) == 0) {
        if ((folder ? ::rename(from.c_str(), to.c_str()) : ::unlink(from.c_str())) == 0)
            return true;
        int error = errno;
        folder ? ::rmdir(to.c_str()) : ::unlink(to.c_str());
        throw OsError(error, base_name(from));
    }
    if (errno == EEXIST) return false;
    if (folder) throw_errno(base_name(to));
    // Nor does it know hard links: at least none of our own threads comes in between.
    static std::mutex lock;
    std::lock_guard guard(lock);
    if (lstat_of(to)) return false;
    check(::rename(from.c_str(), to.c_str()), base_name(from));
    return true;
}

// Gives a nameless file its name: false when the name is taken.
bool link_new(int fd, const std::string& to) {
    std::string self = "/proc/self/fd/" + std::to_string(fd);
    if (::linkat(AT_FDCWD, self.c_str(), AT_FDCWD, c_path(to), AT_SYMLINK_FOLLOW) == 0) return true;
    if (errno != EEXIST) throw_errno(base_name(to));
    return false;
}

// The start of `stem`, cut between two characters, that leaves room for the rest of a name.
std::string_view fit(std::string_view stem, size_t rest) {
    size_t size = std::min(stem.size(), NAME_MAX - std::min<size_t>(rest, NAME_MAX));
    while (size > 0 && size < stem.size() && (stem[size] & 0xC0) == 0x80) size--;
    return stem.substr(0, size);
}

// Tries "a.txt", "a (1).txt", "a (2).txt" and so on until `take` has got one.
template <class Take>
std::string first_free(const std::string& folder, const std::string& name, Take take) {
    if (name.empty() || name == "." || name == ".." || name.find('/') != name.npos)
        throw ValueError("not a file name");
    auto [stem, extension] = split_extension(name);
    if (extension.size() > NAME_MAX / 2) stem = name, extension = "";  // a dot in a long text
    std::string candidate = name;
    for (int i = 1; !take(join_path(folder, candidate)); i++) {
        std::string end = " (" + std::to_string(i) + ")" + extension;
        candidate = std::string(fit(stem, end.size())) + end;
    }
    return candidate;
}

// --- Copies for another disk ---

// Returns why it was refused.
std::string give_to(int file, const Ownership& owner) {
    int error = 0;
    if (::fchown(file, owner.user, owner.group) != 0) error = errno;
    if (::fchmod(file, owner.mode) != 0) error = errno;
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

// Whether anybody has a file open for writing; false where the file system can't tell.
bool is_being_written(int file) {
    // Whoever opens it at this very moment causes a signal. The usual one would end the program.
    ::fcntl(file, F_SETSIG, SIGURG);
    const bool written = ::fcntl(file, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
    ::fcntl(file, F_SETLEASE, F_UNLCK);
    return written;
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
    explicit CopyNote(const std::string& copy) : path_(join_path(spool_folder(), base_name(copy))) {
        const std::string target = join_path(real_path(parent_path(copy)), base_name(copy));
        if (::symlink(target.c_str(), path_.c_str()) == 0) flush_folder(spool_folder());
    }
    ~CopyNote() { ::unlink(path_.c_str()); }
    CopyNote(const CopyNote&) = delete;

  private:
    std::string path_;
};

// A copy of a file or a whole folder, below a hidden folder that only root can enter. Others may be
// changing the source, and could put a link in the place of a folder: both sides are reached from
// open folders only. What somebody writes to or removes meanwhile isn't in the copy.
class Copy {
  public:
    Copy(const std::string& source, const std::string& folder)
        : source_(source), from_(source), hidden_(hidden_path(folder)), note_(hidden_.path) {
        check(::mkdir(hidden_.path.c_str(), 0700), folder);
        try {
            target_ = open_file(hidden_.path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
            copy_all();
        } catch (...) {
            remove(hidden_);
            throw;
        }
    }
    ~Copy() { remove(hidden_); }
    Copy(const Copy&) = delete;

    std::string path() const { return join_path(path_of(target_), base_name(source_)); }

    void remove_source() {
        std::sort(marks_.begin(), marks_.end());
        auto copied = [&](const struct stat& status) {
            return std::binary_search(marks_.begin(), marks_.end(), mark_of(status));
        };
        if (!remove(from_, copied))
            log_warning(
                "%s was moved to another disk; what changed meanwhile or can't be removed stayed",
                valid_utf8(source_));
    }

  private:
    // What a disk that fails doesn't let go stays.
    static bool remove(const Held& entry,
                       const std::function<bool(const struct stat&)>& may_go = {}) try {
        return remove_tree(entry, may_go);
    } catch (const OsError&) {
        return false;
    }

    struct Folder {
        std::string path;  // from the parent of the source
        struct stat status;
    };

    void copy_all() {
        struct stat own {};
        check(::fstat(target_.get(), &own), source_);
        copy_entry(from_.folder, "", base_name(source_));
        for (size_t i = 0; i < folders_.size(); i++) {
            auto [path, status] = folders_[i];
            if (status.st_dev == own.st_dev && status.st_ino == own.st_ino)
                throw OsError(EINVAL, source_);
            const std::string to = join_path(path_of(target_), path);
            Fd folder;
            std::vector<Entry> entries;
            try {
                folder = open_below(from_.folder, path, O_RDONLY | O_DIRECTORY);
                entries = list_folder(folder);
            } catch (const OsError& error) {
                if (error.code != ENOENT || i == 0) throw;
                ::rmdir(to.c_str());
                continue;
            }
            for (auto& entry : entries) copy_entry(folder, path, entry.name);
            keep_attributes(path_of(folder) + "/.", to, status);
        }
        if (!lost_.empty())
            log_warning("%s can't keep every owner and mode on its new disk: %s",
                        valid_utf8(source_), lost_);
        check(::syncfs(target_.get()), source_);
    }

    void copy_entry(const Fd& folder, const std::string& folder_path, const std::string& name) {
        std::string from = join_path(path_of(folder), name), path = join_path(folder_path, name);
        std::string to = join_path(path_of(target_), path);
        auto status = lstat_of(from);
        if (!status && folder_path.empty()) throw OsError(ENOENT, source_);
        if (!status) return;  // removed meanwhile
        if (S_ISDIR(status->st_mode)) {
            check(::mkdir(to.c_str(), 0700), path);
            folders_.push_back({path, *status});
            return;
        }
        if (status->st_nlink > 1) {
            auto [first, is_new] = linked_.try_emplace({status->st_dev, status->st_ino}, to);
            if (!is_new && ::link(first->second.c_str(), to.c_str()) == 0) return;
        }
        if (S_ISREG(status->st_mode)) {
            try {
                copy_file(from, to, *status);
            } catch (const OsError& error) {
                if ((error.code != ENOENT && error.code != EBUSY) || folder_path.empty()) throw;
                ::unlink(to.c_str());
                return;
            }
        } else if (S_ISLNK(status->st_mode)) {
            char link[PATH_MAX] = {};
            check(int(::readlink(from.c_str(), link, sizeof link - 1)), path);
            check(::symlink(link, to.c_str()), path);
        } else {
            check(::mknod(to.c_str(), status->st_mode, status->st_rdev), path);
        }
        marks_.push_back(mark_of(*status));
        keep_attributes(from, to, *status);
    }

    // EBUSY when somebody is writing to it.
    void copy_file(const std::string& from, const std::string& to, const struct stat& status) {
        const Fd in = open_file(from, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
        copy_bytes(in.get(), open_file(to, O_WRONLY | O_CREAT | O_EXCL, 0600).get(), source_);
        struct stat copied {};
        check(::fstat(in.get(), &copied), source_);
        if (mark_of(copied) != mark_of(status) || is_being_written(in.get()))
            throw OsError(EBUSY, source_);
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

    std::string source_;
    Held from_;
    Held hidden_;
    CopyNote note_;
    Fd target_;  // the hidden folder
    std::vector<Folder> folders_;
    std::vector<uint64_t> marks_;
    std::map<std::pair<dev_t, ino_t>, std::string> linked_;  // files with several names
    std::string lost_;
};

// The same for a file without a name.
std::string publish_copy(int file, const std::string& folder, const std::string& name,
                         const Ownership& owner) {
    Fd copy(::open(c_path(folder), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    std::string hidden = copy ? "" : hidden_path(folder);
    if (!copy) copy = open_file(hidden, O_RDWR | O_CREAT | O_EXCL, 0600);
    try {
        copy_bytes(file, copy.get(), folder);
        give_to(copy.get(), owner);
        flush(copy.get(), folder);
        return first_free(folder, name, [&](const std::string& path) {
            return hidden.empty() ? link_new(copy.get(), path) : rename_new(hidden, path);
        });
    } catch (...) {
        if (!hidden.empty()) ::unlink(hidden.c_str());
        throw;
    }
}

std::string the_spool_folder = "/tmp";

}  // namespace

void remove_cut_copies() {
    std::vector<std::string> notes;
    for (const Entry& entry : list_folder(spool_folder()))
        if (entry.type == DT_LNK && entry.name.starts_with(HIDDEN))
            notes.push_back(join_path(spool_folder(), entry.name));
    if (notes.empty()) return;
    start_thread("left-over copies", [notes] {
        for (const std::string& note : notes) {
            char copy[PATH_MAX] = {};
            check(int(::readlink(note.c_str(), copy, sizeof copy - 1)), note);
            if (base_name(copy) == base_name(note) && remove_tree(Held(copy))) remove_file(note);
        }
    });
}

void set_spool_folder(const std::string& folder) {
    the_spool_folder = folder;
}
const std::string& spool_folder() {
    // It goes when somebody empties the storage or mounts another disk there.
    ::mkdir(the_spool_folder.c_str(), 0700);
    return the_spool_folder;
}

Spool new_spool(const std::string& folder) {
    Spool spool;
    spool.fd = Fd(::open(c_path(folder), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (spool.fd) return spool;
    std::string path = hidden_path(folder);
    spool.fd = open_file(path, O_RDWR | O_CREAT | O_EXCL, 0600);
    remove_file(path);
    return spool;
}

void Spool::write(std::string_view bytes) {
    write_all(fd.get(), bytes);
    size += bytes.size();
}

Published publish(Spool spool, const std::string& folder, const std::string& name,
                  const Ownership& owner) {
    int file = spool.fd.get();
    const Fd held = hold(folder, name);
    const std::string place = path_of(held);
    Published result;
    result.owner_error = give_to(file, owner);
    flush(file, folder);
    try {
        result.name =
            first_free(place, name, [&](const std::string& path) { return link_new(file, path); });
    } catch (const OsError& error) {
        // From another disk, or a file that can't have a name any more.
        if (error.code != EXDEV && error.code != ENOENT && error.code != EPERM) throw;
        result.name = publish_copy(file, place, name, owner);
    }
    flush_folder(place);
    return result;
}

Published publish_over(Spool spool, const std::string& folder, const std::string& name,
                       const Ownership& owner) {
    const Fd held = hold(folder, name);
    const std::string place = path_of(held), target = join_path(place, name);
    const std::string temporary = base_name(hidden_path(folder));
    const CopyNote note(join_path(folder, temporary));
    Published result = publish(std::move(spool), folder, temporary, owner);
    const std::string hidden = join_path(place, result.name);
    try {
        if (::rename(hidden.c_str(), c_path(target)) == 0)
            result.name = name;
        else if (errno == EISDIR)
            result.name = first_free(
                place, name, [&](const std::string& path) { return rename_new(hidden, path); });
        else
            throw_errno(name);
    } catch (...) {
        ::unlink(hidden.c_str());
        throw;
    }
    flush_folder(place);
    return result;
}

std::string publish(const std::string& path, const std::string& folder, const std::string& name) {
    const Fd held = hold(folder, name);
    const std::string place = path_of(held);
    try {
        const Held from(path);
        return first_free(place, name,
                          [&](const std::string& target) { return rename_new(from.path, target); });
    } catch (const OsError& error) {
        if (error.code != EXDEV) throw;
    }
    Copy copy(path, folder);
    std::string used = first_free(
        place, name, [&](const std::string& target) { return rename_new(copy.path(), target); });
    flush_folder(place);
    copy.remove_source();
    return used;
}

bool move_to(const std::string& path, const std::string& target) {
    if (target.size() >= PATH_MAX) throw OsError(ENAMETOOLONG, base_name(target));
    const Held to(target);
    try {
        return rename_new(Held(path).path, to.path);
    } catch (const OsError& error) {
        if (error.code != EXDEV) throw;
    }
    if (lstat_of(to.path)) return false;
    Copy copy(path, parent_path(target));
    if (!rename_new(copy.path(), to.path)) return false;
    flush_folder(path_of(to.folder));
    copy.remove_source();
    return true;
}

void flush_disk(const std::string& folder) {
    check(::syncfs(open_file(folder, O_RDONLY | O_DIRECTORY).get()), folder);
}

void replace_file(const std::string& path, std::string_view text, std::optional<mode_t> mode) {
    replace_file(
        path, [&](int file) { write_all(file, text); }, mode);
}

void replace_file(const std::string& path, const std::function<void(int file)>& write,
                  std::optional<mode_t> mode) {
    auto old = lstat_of(path);
    bool keeps = old && S_ISREG(old->st_mode);
    std::string hidden = hidden_path(parent_path(path));
    Fd file = open_file(hidden, O_WRONLY | O_CREAT | O_EXCL, 0600);
    try {
        write(file.get());
        if (keeps) check(::fchown(file.get(), old->st_uid, old->st_gid), path);
        check(::fchmod(file.get(), mode.value_or(keeps ? old->st_mode & 07777 : 0644)), path);
        flush(file.get(), path);
        check(::rename(hidden.c_str(), path.c_str()), path);
    } catch (...) {
        ::unlink(hidden.c_str());
        throw;
    }
    flush_folder(join_path(parent_path(path), "."));
}

void replace_link(const std::string& path, const std::string& target) {
    const std::string hidden = hidden_path(parent_path(path));
    check(::symlink(c_path(target), hidden.c_str()), path);
    if (::rename(hidden.c_str(), c_path(path)) != 0) {
        const int error = errno;
        ::unlink(hidden.c_str());
        throw OsError(error, path);
    }
    flush_folder(join_path(parent_path(path), "."));
}

}  // namespace zarn
