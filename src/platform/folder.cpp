#include "platform/folder.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <random>

#include "platform/text.h"

namespace zarn {
namespace {

Fd open_through_no_link(int folder, const std::string& path, int flags, mode_t mode,
                        uint64_t limits) {
    struct open_how how {};
    how.flags = uint64_t(flags | O_CLOEXEC);
    how.mode = flags & O_CREAT ? mode : 0;
    how.resolve = RESOLVE_NO_SYMLINKS | limits;
    int file;
    do file = int(::syscall(SYS_openat2, folder, c_path(path), &how, sizeof how));
    while (file < 0 && errno == EINTR);
    if (file < 0) throw_errno(path);
    return Fd(file);
}

Fd open_beneath(int folder, const std::string& path, int flags, mode_t mode = 0) {
    return open_through_no_link(folder, path, flags, mode, RESOLVE_BENEATH);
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

bool has_attribute(const Folder& folder, const std::string& name, uint64_t attribute) {
    struct statx details {};  // stays empty for what has gone
    ::statx(folder.fd(), c_text(name), AT_SYMLINK_NOFOLLOW, 0, &details);
    return details.stx_attributes & attribute;
}

constexpr std::string_view HIDDEN = ".tmp-";

bool is_missing(const OsError& error) {
    return error.code == ENOENT || error.code == ENOTDIR;
}

}  // namespace

Fd open_real(const std::string& real_path, int flags) {
    return open_through_no_link(AT_FDCWD, real_path, flags, 0, 0);
}

bool is_real_folder(const std::string& path) {
    try {
        return open_real(path, O_PATH | O_DIRECTORY).get() >= 0;
    } catch (const OsError&) {
        return false;
    }
}

Folder::Folder(const std::string& real_path) : fd_(open_real(real_path, O_PATH | O_DIRECTORY)) {}

Folder Folder::below(const std::string& path) const {
    return Folder(open_beneath(fd(), path, O_PATH | O_DIRECTORY));
}

Fd Folder::open(const std::string& path, int flags, mode_t mode) const {
    return open_beneath(fd(), path, flags, mode);
}

std::optional<struct stat> Folder::status(const std::string& path) const {
    struct stat status {};
    if (path == "." && ::fstat(fd(), &status) == 0) return status;
    try {
        const Spot spot(fd(), path);
        if (::fstatat(spot.folder(), spot.name(), &status, AT_SYMLINK_NOFOLLOW) == 0) return status;
        throw_errno(path);
    } catch (const OsError& error) {
        if (!is_missing(error) && error.code != ENAMETOOLONG) throw;
        return {};
    }
}

bool Folder::make(const std::string& path, mode_t mode) const {
    const Spot spot(fd(), path);
    if (::mkdirat(spot.folder(), spot.name(), mode) == 0) return true;
    if (errno != EEXIST) throw_errno(path);
    return false;
}

void Folder::give(const std::string& path, const Ownership& owner) const {
    zarn::give(open(path, O_PATH), owner);
}

void Folder::replace(const std::string& path, std::string_view text, mode_t mode) const {
    replace(
        path, [&](int file) { write_all(file, text); }, mode);
}

void Folder::replace(const std::string& path, const std::function<void(int file)>& write,
                     mode_t mode) const {
    if (path.find('/') != path.npos)
        return below(parent_path(path)).replace(base_name(path), write, mode);
    const Spot spot(fd(), path);
    const std::string hidden = hidden_name();
    const Fd file = open_beneath(spot.folder(), hidden, O_WRONLY | O_CREAT | O_EXCL, 0600);
    try {
        write(file.get());
        if (::fchmod(file.get(), mode) != 0 || (::fsync(file.get()) != 0 && errno != EINVAL) ||
            ::renameat(spot.folder(), hidden.c_str(), spot.folder(), spot.name()) != 0)
            throw_errno(path);
    } catch (...) {
        ::unlinkat(spot.folder(), hidden.c_str(), 0);
        throw;
    }
    flush();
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

void Folder::flush() const {
    // Some file systems can't flush a folder and say so.
    if (::fsync(open(".", O_RDONLY | O_DIRECTORY).get()) != 0 && errno != EINVAL) throw_errno();
}

void give(const Fd& entry, const Ownership& owner) {
    if (::fchownat(entry.get(), "", owner.user, owner.group, AT_EMPTY_PATH) != 0 ||
        ::chmod(path_of(entry).c_str(), owner.mode) != 0)
        throw_errno();
}

bool is_mount(const Folder& folder, const std::string& name) {
    return has_attribute(folder, name, STATX_ATTR_MOUNT_ROOT);
}

bool is_immutable(const Folder& folder, const std::string& name) {
    return has_attribute(folder, name, STATX_ATTR_IMMUTABLE);
}

std::vector<Entry> list_folder(const std::string& real_path) {
    return Folder(real_path).list();
}

Removed remove_tree(const std::string& real_path,
                    const std::function<bool(const struct stat&)>& may_go) {
    std::optional<Folder> parent;
    try {
        parent.emplace(parent_path(real_path));
    } catch (const OsError& error) {
        return {is_missing(error) ? 0 : error.code};
    }
    return parent->remove_tree(base_name(real_path), may_go);
}

bool is_roots_alone(const struct stat& folder) {
    return folder.st_uid == 0 && !(folder.st_mode & 077);
}

std::string hidden_name() {
    std::random_device random;
    return format("%s%08x%08x", HIDDEN, random(), random());
}
bool is_hidden_name(std::string_view name) {
    return name.starts_with(HIDDEN);
}

}  // namespace zarn
