#include "platform/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <climits>
#include <unordered_map>
#include <utility>

namespace zarn {
namespace {

std::string current_folder() {
    char buffer[PATH_MAX];
    if (!::getcwd(buffer, sizeof buffer)) throw_errno();
    return buffer;
}

std::optional<std::string> link_target(const std::string& path) {
    char buffer[PATH_MAX];
    auto size = ::readlink(path.c_str(), buffer, sizeof buffer);
    if (size < 0) return {};
    return std::string(buffer, size_t(size));
}

std::optional<struct stat> status_of(const std::string& path, int flags) {
    struct stat status {};
    if (::fstatat(AT_FDCWD, c_path(path), &status, flags) == 0) return status;
    // A name that is too long, or a link that leads back into itself, names nothing either.
    if (errno == ENOENT || errno == ENOTDIR || errno == ELOOP || errno == ENAMETOOLONG) return {};
    throw_errno(path);
}

bool is_type(const std::string& path, mode_t type) {
    struct stat status {};
    return ::stat(c_path(path), &status) == 0 && (!type || (status.st_mode & S_IFMT) == type);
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

const char* c_path(const std::string& path) {
    if (path.find('\0') != path.npos) throw ValueError("a path can't hold a NUL character");
    return path.c_str();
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

std::string real_path(const std::string& path) {
    c_path(path);
    // Every part costs as much as the whole: a form can hold a path that would take hours.
    if (path.size() > 4 * PATH_MAX) throw ValueError("a path can't be that long");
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
        } else if (auto target = link_target(next)) {
            links[next] = std::nullopt;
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
        if (!is_plain || link_target(c_path(path))) {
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
    if (::mkdir(Held(path).path.c_str(), 0777) == 0) return;
    // Somebody else may have made it meanwhile.
    int error = errno;
    if (!is_folder(path)) throw OsError(error, path);
}

bool remove_file(const std::string& path) {
    if (::unlink(Held(path).path.c_str()) == 0) return true;
    if (errno != ENOENT) throw_errno(path);
    return false;
}

}  // namespace zarn
