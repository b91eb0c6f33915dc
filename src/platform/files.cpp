#include "platform/files.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <memory>
#include <utility>

#include "platform/folder.h"
#include "platform/log.h"
#include "platform/silent_disks.h"

namespace zarn {
namespace {

const std::string NOTES = "trusted.zarnstorage.";

std::optional<struct stat> status_of(const std::string& path, int flags) {
    struct stat status {};
    if (::fstatat(AT_FDCWD, c_path(path), &status, flags) == 0) return status;
    // A name that is too long, or a link that leads back into itself, names nothing either.
    if (errno == ENOENT || errno == ENOTDIR || errno == ELOOP || errno == ENAMETOOLONG) return {};
    throw_errno(path);
}

bool is_type(const std::string& path, mode_t type) {
    struct stat status {};
    return !is_on_silent_disk(path) && ::stat(c_text(path), &status) == 0 &&
           (!type || (status.st_mode & S_IFMT) == type);
}

}  // namespace

Fd& Fd::operator=(Fd&& other) noexcept {
    Fd old(std::exchange(fd_, other.release()));
    return *this;
}

Fd::~Fd() {
    if (fd_ >= 0) ::close(fd_);
}

int Fd::release() {
    return std::exchange(fd_, -1);
}

const char* c_text(const std::string& text) {
    if (text.find('\0') != text.npos) throw ValueError("a path can't hold a NUL character");
    return text.c_str();
}

const char* c_path(const std::string& path) {
    if (is_on_silent_disk(path)) throw OsError(ENOMEDIUM, path);
    return c_text(path);
}

std::string join_path(std::string_view folder, std::string_view name) {
    while (name.starts_with('/')) name.remove_prefix(1);
    std::string path(folder);
    if (!path.empty() && !path.ends_with('/')) path += '/';
    return path += name;
}

std::string base_name(std::string_view path) {
    return std::string(path.substr(path.rfind('/') + 1));  // npos + 1 is 0
}

std::string parent_path(std::string_view path) {
    size_t slash = path.rfind('/');
    if (slash == path.npos) return "";
    return std::string(path.substr(0, std::max<size_t>(slash, 1)));
}

std::pair<std::string, std::string> split_extension(std::string_view name) {
    size_t dot = name.rfind('.');
    if (dot == name.npos || name.find_first_not_of('.') > dot) dot = name.size();
    return {std::string(name.substr(0, dot)), std::string(name.substr(dot))};
}

bool is_within(std::string_view path, std::string_view folder) {
    if (folder == "/") return path.starts_with('/');
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

std::optional<struct stat> stat_of(const std::string& path) {
    return status_of(path, 0);
}
std::optional<struct stat> lstat_of(const std::string& path) {
    return status_of(path, AT_SYMLINK_NOFOLLOW);
}
bool exists(const std::string& path) {
    return is_type(path, 0);
}
bool is_folder(const std::string& path) {
    return is_type(path, S_IFDIR);
}
bool is_on_read_only_disk(const std::string& folder) {
    try {
        open_real(folder, O_TMPFILE | O_WRONLY);
        return false;
    } catch (const OsError& error) {
        return error.code == EROFS;
    }
}
bool is_file(const std::string& path) {
    return is_type(path, S_IFREG);
}

Fd open_file(const std::string& path, int flags, mode_t mode) {
    int fd;
    do fd = ::open(c_path(path), flags | O_CLOEXEC, mode);
    while (fd < 0 && errno == EINTR);
    if (fd < 0) throw_errno(path);
    return Fd(fd);
}

std::string read_file(const std::string& path) {
    Fd file = open_file(path, O_RDONLY);
    std::string text;
    for (size_t size = 0;; text.resize(size)) {
        text.resize(std::max<size_t>(size * 2, 16 << 10));
        auto got = ::read(file.get(), text.data() + size, text.size() - size);
        if (got < 0 && errno != EINTR) throw_errno(path);
        if (got > 0) size += size_t(got);
        if (got != 0) continue;
        text.resize(size);
        return text;
    }
}

std::string read_some(int fd, size_t most) {
    // Left as it is: much less than `most` comes from pipes, and the rest of it would be touched.
    const auto bytes = std::make_unique_for_overwrite<char[]>(most);
    ssize_t got;
    do got = ::read(fd, bytes.get(), most);
    while (got < 0 && errno == EINTR);
    if (got < 0) throw_errno();
    return {bytes.get(), size_t(got)};
}

void write_all(int fd, std::string_view bytes) {
    while (!bytes.empty()) {
        auto written = ::write(fd, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) throw_errno();
        bytes.remove_prefix(size_t(written));
    }
}

std::string path_of(const Fd& file) {
    return "/proc/self/fd/" + std::to_string(file.get());
}

std::string note_on(const std::string& folder, const std::string& name) {
    if (is_on_silent_disk(folder)) return "";
    char text[1024];
    const ssize_t size = ::getxattr(c_text(folder), (NOTES + name).c_str(), text, sizeof text);
    return size > 0 ? std::string(text, size_t(size)) : "";
}

void set_note(const std::string& folder, const std::string& name, const std::string& text) {
    const auto set = [&] {
        return ::setxattr(c_text(folder), (NOTES + name).c_str(), text.data(), text.size(), 0);
    };
    const int error = is_on_silent_disk(folder) ? ENOMEDIUM : set() == 0 ? 0 : errno;
    if (error && error != ENOTSUP)
        log_warning("could not note the %s of %s: %s", name, folder, OsError(error).reason());
}

void flush_disk(const std::string& folder) {
    if (::syncfs(open_file(folder, O_RDONLY | O_DIRECTORY).get()) != 0) throw_errno(folder);
}

}  // namespace zarn
