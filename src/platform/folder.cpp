#include "platform/folder.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <random>

#include "platform/text.h"

namespace zarn {
namespace {

Fd open_beneath(int folder, const std::string& path, int flags, mode_t mode = 0) {
    struct open_how how {};
    how.flags = uint64_t(flags | O_CLOEXEC);
    how.mode = flags & O_CREAT ? mode : 0;
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS;
    int file;
    do file = int(::syscall(SYS_openat2, folder, c_path(path), &how, sizeof how));
    while (file < 0 && errno == EINTR);
    if (file < 0) throw_errno(path);
    return Fd(file);
}

// The last part of a path and the open folder that holds it: calls that make, rename or delete
// follow links on the way to a name, but not at its end.
class Spot {
  public:
    Spot(int folder, const std::string& path) : name_(base_name(path)), folder_(folder) {
        c_path(path);
        if (name_.empty() || name_ == "." || name_ == "..") throw OsError(EINVAL, path);
        if (name_.size() == path.size()) return;
        opened_ = open_beneath(folder, path.substr(0, path.rfind('/')), O_PATH | O_DIRECTORY);
        folder_ = opened_.get();
    }
    int folder() const { return folder_; }
    const char* name() const { return name_.c_str(); }

  private:
    std::string name_;
    Fd opened_;
    int folder_;
};

std::string hidden_name() {
    std::random_device random;
    return format(".tmp-%08x%08x", random(), random());
}

void flush(int folder, const std::string& path) {
    // Some file systems can't flush a folder and say so.
    const Fd readable = open_beneath(folder, ".", O_RDONLY | O_DIRECTORY);
    if (::fsync(readable.get()) != 0 && errno != EINVAL) throw_errno(path);
}

bool is_missing(const OsError& error) {
    return error.code == ENOENT || error.code == ENOTDIR;
}

}  // namespace

Folder::Folder(const std::string& real_path) : fd_(open_real(real_path, O_PATH | O_DIRECTORY)) {}

Folder Folder::below(const std::string& path) const {
    return Folder(open_beneath(fd(), path, O_PATH | O_DIRECTORY));
}

Fd Folder::open(const std::string& path, int flags, mode_t mode) const {
    return open_beneath(fd(), path, flags, mode);
}

std::optional<struct stat> Folder::status(const std::string& path) const {
    try {
        const Spot spot(fd(), path);
        struct stat status {};
        if (::fstatat(spot.folder(), spot.name(), &status, AT_SYMLINK_NOFOLLOW) == 0) return status;
        throw_errno(path);
    } catch (const OsError& error) {
        if (!is_missing(error) && error.code != ENAMETOOLONG) throw;
        return {};
    }
}

std::vector<Entry> Folder::list() const {
    return list_folder(open(".", O_RDONLY | O_DIRECTORY));
}

bool Folder::make(const std::string& path, mode_t mode) const {
    const Spot spot(fd(), path);
    if (::mkdirat(spot.folder(), spot.name(), mode) == 0) return true;
    if (errno != EEXIST) throw_errno(path);
    return false;
}

void Folder::give(const std::string& path, const Ownership& owner) const {
    const Fd entry = open(path, O_PATH);
    if (::fchownat(entry.get(), "", owner.user, owner.group, AT_EMPTY_PATH) != 0 ||
        ::chmod(path_of(entry).c_str(), owner.mode) != 0)
        throw_errno(path);
}

void Folder::replace(const std::string& path, std::string_view text, mode_t mode) const {
    replace(
        path, [&](int file) { write_all(file, text); }, mode);
}

void Folder::replace(const std::string& path, const std::function<void(int file)>& write,
                     mode_t mode) const {
    const Spot spot(fd(), path);
    const std::string hidden = hidden_name();
    const Fd file = open_beneath(spot.folder(), hidden, O_WRONLY | O_CREAT | O_EXCL, 0600);
    try {
        write(file.get());
        if (::fchmod(file.get(), mode) != 0 || ::fsync(file.get()) != 0 ||
            ::renameat(spot.folder(), hidden.c_str(), spot.folder(), spot.name()) != 0)
            throw_errno(path);
    } catch (...) {
        ::unlinkat(spot.folder(), hidden.c_str(), 0);
        throw;
    }
    flush(spot.folder(), path);
}

Spool Folder::new_spool() const {
    Spool spool;
    spool.fd = Fd(::openat(fd(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (spool.fd) return spool;
    // Not every file system knows such files.
    const std::string hidden = hidden_name();
    spool.fd = open(hidden, O_RDWR | O_CREAT | O_EXCL);
    remove(hidden);
    return spool;
}

void Folder::publish(const Spool& spool, const std::string& name, mode_t mode) const {
    const Spot spot(fd(), name);
    const int file = spool.fd.get();
    if (::fchmod(file, mode) != 0 || ::fsync(file) != 0) throw_errno(name);
    if (::linkat(AT_FDCWD, path_of(spool.fd).c_str(), spot.folder(), spot.name(),
                 AT_SYMLINK_FOLLOW) == 0)
        return flush(spot.folder(), name);
    if (errno != EXDEV && errno != ENOENT && errno != EPERM) throw_errno(name);
    // From another disk, or a file that can't have a name any more.
    replace(
        name,
        [&](int copy) {
            std::string bytes(1 << 20, '\0');
            for (off_t at = 0;;) {
                const ssize_t some = ::pread(file, bytes.data(), bytes.size(), at);
                if (some < 0 && errno == EINTR) continue;
                if (some < 0) throw_errno(name);
                if (some == 0) return;
                write_all(copy, {bytes.data(), size_t(some)});
                at += some;
            }
        },
        mode);
}

void Folder::rename_over(const std::string& path, const std::string& target) const {
    const Spot from(fd(), path), to(fd(), target);
    if (::renameat(from.folder(), from.name(), to.folder(), to.name()) != 0) throw_errno(path);
}

bool Folder::remove(const std::string& path) const {
    try {
        const Spot spot(fd(), path);
        if (::unlinkat(spot.folder(), spot.name(), 0) == 0) return true;
        if (errno == EISDIR && ::unlinkat(spot.folder(), spot.name(), AT_REMOVEDIR) == 0)
            return true;
        throw_errno(path);
    } catch (const OsError& error) {
        if (!is_missing(error)) throw;
        return false;
    }
}

Removed Folder::remove_tree(const std::string& path,
                            const std::function<bool(const struct stat&)>& may_go) const {
    try {
        const Spot spot(fd(), path);
        Held entry;
        entry.path = format("/proc/self/fd/%d/%s", spot.folder(), spot.name());
        return zarn::remove_tree(entry, may_go);
    } catch (const OsError& error) {
        if (!is_missing(error)) throw;
        return {};
    }
}

}  // namespace zarn
