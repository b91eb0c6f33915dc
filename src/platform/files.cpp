#include "platform/files.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <climits>
#include <unordered_map>
#include <utility>

#include "platform/folder.h"
#include "platform/log.h"
#include "platform/silent_disks.h"

namespace zarn {
namespace {

const std::string NOTES = "trusted.zarnstorage.";

std::string current_folder() {
    char buffer[PATH_MAX];
    if (!::getcwd(buffer, sizeof buffer)) throw_errno();
    return buffer;
}

// Reads the links of one folder after the other, each from the one before: looked up by its whole
// path, a link 900 folders deep costs as much as 900 links.
class LinkReader {
  public:
    // Nothing for what is no link, and below what isn't there.
    std::optional<std::string> target(const std::string& folder, const std::string& name) {
        if (is_on_silent_disk(join_path(folder, name))) return {};
        char text[PATH_MAX];
        const auto size =
            enter(folder) ? ::readlinkat(fd_.get(), name.c_str(), text, PATH_MAX) : -1;
        if (size < 0) return {};
        return std::string(text, size_t(size));
    }

  private:
    bool enter(const std::string& folder) {
        if (folder == folder_) return true;
        if (!closed_.empty() && is_within(folder, closed_)) return false;
        const bool below = fd_ && parent_path(folder) == folder_;
        const bool above = fd_ && parent_path(folder_) == folder;
        const std::string step = below ? base_name(folder) : above ? ".." : folder;
        Fd next(::openat(below || above ? fd_.get() : AT_FDCWD, step.c_str(),
                         O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        // A link that isn't seen would lead out of what confines a path.
        if (!next && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) throw_errno(folder);
        if (!next) {
            closed_ = folder;
            return false;
        }
        folder_ = folder;
        fd_ = std::move(next);
        return true;
    }

    std::string folder_, closed_;
    Fd fd_;
};

// Most paths are real ones already, or lack but their last name: that takes one look.
bool is_real(const std::string& path) {
    for (size_t at = 0; at < path.size();) {
        const size_t end = std::min(path.find('/', at + 1), path.size());
        const std::string_view part = std::string_view(path).substr(at, end - at);
        if (!part.starts_with('/') || part == "/" || part == "/." || part == "/..") return false;
        at = end;
    }
    if (is_on_silent_disk(path)) return false;
    try {
        const Fd folder = open_real(parent_path(path), O_PATH | O_DIRECTORY);
        char link;
        return ::readlinkat(folder.get(), base_name(path).c_str(), &link, 1) < 0;
    } catch (const OsError&) {
        return false;
    }
}

std::optional<struct stat> status_of(const std::string& path, int flags) {
    struct stat status {};
    if (::fstatat(AT_FDCWD, c_path(path), &status, flags) == 0) return status;
    // A name that is too long, or a link that leads back into itself, names nothing either.
    if (errno == ENOENT || errno == ENOTDIR || errno == ELOOP || errno == ENAMETOOLONG) return {};
    throw_errno(path);
}

bool is_link(const std::string& path) {
    char target;
    return !is_on_silent_disk(path) && ::readlink(c_text(path), &target, 1) >= 0;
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

std::string real_path(const std::string& path, std::vector<std::string>* followed) {
    c_text(path);
    // Every part costs as much as the whole: a form can hold a path that would take hours.
    if (path.size() > 4 * PATH_MAX) throw ValueError("a path can't be that long");
    if (is_real(path)) return path;
    // What is still to be walked, the next part last. An empty part tells that the link in `link`
    // has been followed to its end.
    struct Part {
        std::string name, link;
    };
    std::vector<Part> ahead;
    auto add = [&](std::string_view text) {
        while (!text.empty()) {
            size_t slash = text.rfind('/');
            auto name = text.substr(slash + 1);
            if (!name.empty() && name != ".") ahead.push_back({std::string(name), ""});
            text = text.substr(0, slash == text.npos ? 0 : slash);
        }
    };
    // Where each link leads; nothing while it is being followed. So a link that leads back into
    // itself stands for itself, and links that multiply are followed once.
    std::unordered_map<std::string, std::optional<std::string>> links;
    LinkReader reader;

    add(path);
    std::string resolved = path.starts_with('/') ? "" : current_folder();
    if (resolved == "/") resolved.clear();
    while (!ahead.empty()) {
        Part part = std::move(ahead.back());
        ahead.pop_back();
        if (part.name.empty()) {
            links[part.link] = resolved;
            continue;
        }
        if (part.name == "..") {
            resolved.erase(std::min(resolved.rfind('/'), resolved.size()));
            continue;
        }
        std::string next = resolved + "/" + part.name;
        if (auto known = links.find(next); known != links.end()) {
            resolved = known->second.value_or(next);
        } else if (auto target = reader.target(resolved.empty() ? "/" : resolved, part.name)) {
            links[next] = std::nullopt;
            if (followed) followed->push_back(next);
            ahead.push_back({"", next});
            add(*target);
            if (target->starts_with('/')) resolved.clear();
        } else {
            resolved = std::move(next);
        }
    }
    return resolved.empty() ? "/" : resolved;
}

std::vector<std::string> real_paths(const std::vector<std::string>& paths) {
    std::unordered_map<std::string, std::string> parents;
    std::vector<std::string> result;
    result.reserve(paths.size());
    for (const std::string& path : paths) {
        const std::string name = base_name(path), parent = parent_path(path);
        const bool is_plain = path.starts_with('/') && !name.empty() && name != "." && name != "..";
        if (!is_plain || is_link(path)) {
            result.push_back(real_path(path));
            continue;
        }
        const auto [known, is_new] = parents.try_emplace(parent);
        if (is_new) known->second = real_path(parent);
        result.push_back(join_path(known->second, name));
    }
    return result;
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
    return !Fd(::open(c_path(folder), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600)) && errno == EROFS;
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
    std::string bytes(most, '\0');
    ssize_t got;
    do got = ::read(fd, bytes.data(), most);
    while (got < 0 && errno == EINTR);
    if (got < 0) throw_errno();
    bytes.resize(size_t(got));
    return bytes;
}

void write_all(int fd, std::string_view bytes) {
    while (!bytes.empty()) {
        auto written = ::write(fd, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) throw_errno();
        bytes.remove_prefix(size_t(written));
    }
}

void make_folders(const std::string& path) {
    if (is_folder(path)) return;
    if (path.size() >= PATH_MAX) throw OsError(ENAMETOOLONG, path);
    if (const std::string parent = parent_path(path); !parent.empty()) make_folders(parent);
    if (path.ends_with('/')) return;
    const bool made = Folder(parent_path(path)).make(base_name(path));
    // Somebody else may have made it meanwhile.
    if (!made && !is_folder(path)) throw OsError(EEXIST, path);
}

namespace {

// Links on the way are the system's own.
Folder folder_of(const std::string& path) {
    const std::string parent = parent_path(path);
    return Folder(open_file(parent.empty() ? "." : parent, O_PATH | O_DIRECTORY));
}

}  // namespace

bool remove_file(const std::string& path) {
    try {
        const Folder folder = folder_of(path);
        const std::string name = base_name(path);
        if (::unlinkat(folder.fd(), c_path(name), 0) != 0) throw_errno(path);
        return true;
    } catch (const OsError& error) {
        if (error.code != ENOENT && error.code != ENOTDIR) throw;
        return false;
    }
}

std::string path_of(const Fd& file) {
    return "/proc/self/fd/" + std::to_string(file.get());
}

void replace_file(const std::string& path, std::string_view text, std::optional<mode_t> mode) {
    replace_file(
        path, [&](int file) { write_all(file, text); }, mode);
}

void replace_file(const std::string& path, const std::function<void(int file)>& write,
                  std::optional<mode_t> mode) {
    const auto old = lstat_of(path);
    const bool keeps = old && S_ISREG(old->st_mode);
    const auto write_as_before = [&](int file) {
        write(file);
        if (keeps && ::fchown(file, old->st_uid, old->st_gid) != 0) throw_errno(path);
    };
    folder_of(path).replace(base_name(path), write_as_before,
                            mode.value_or(keeps ? old->st_mode & 07777 : 0644));
}

void replace_link(const std::string& path, const std::string& target) {
    const Folder folder = folder_of(path);
    const std::string hidden = hidden_name();
    if (::symlinkat(c_path(target), folder.fd(), hidden.c_str()) != 0) throw_errno(path);
    try {
        folder.rename_over(hidden, base_name(path));
    } catch (...) {
        folder.remove(hidden);
        throw;
    }
    folder.flush();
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
