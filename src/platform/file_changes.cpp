// What files.h has for making, replacing and deleting. It works through open folders.
#include <fcntl.h>
#include <unistd.h>

#include <climits>

#include "platform/files.h"
#include "platform/folder.h"

namespace zarn {
namespace {

// Links on the way are the system's own.
Folder folder_of(const std::string& path) {
    const std::string parent = parent_path(path);
    return Folder(open_file(parent.empty() ? "." : parent, O_PATH | O_DIRECTORY));
}

}  // namespace

void make_folders(const std::string& path) {
    if (is_folder(path)) return;
    if (path.size() >= PATH_MAX) throw OsError(ENAMETOOLONG, path);
    if (const std::string parent = parent_path(path); !parent.empty()) make_folders(parent);
    if (path.ends_with('/')) return;
    const bool made = Folder(parent_path(path)).make(base_name(path));
    // Somebody else may have made it meanwhile.
    if (!made && !is_folder(path)) throw OsError(EEXIST, path);
}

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

}  // namespace zarn
