// Where paths really lead: real_path() of files.h.
#include <fcntl.h>
#include <unistd.h>

#include <climits>
#include <unordered_map>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/silent_disks.h"

namespace zarn {
namespace {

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

bool is_link(const std::string& path) {
    char target;
    return !is_on_silent_disk(path) && ::readlink(c_text(path), &target, 1) >= 0;
}

}  // namespace

std::string real_path(const std::string& path, const LeadsOn& leads_on) {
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
        } else if (auto target = reader.target(resolved.empty() ? "/" : resolved, part.name);
                   target && (!leads_on || leads_on(next))) {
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

std::vector<std::string> real_paths(const std::vector<std::string>& paths,
                                    const LeadsOn& leads_on) {
    std::unordered_map<std::string, std::string> parents;
    std::vector<std::string> result;
    result.reserve(paths.size());
    for (const std::string& path : paths) {
        const std::string name = base_name(path), parent = parent_path(path);
        const bool is_plain = path.starts_with('/') && !name.empty() && name != "." && name != "..";
        if (!is_plain || is_link(path)) {
            result.push_back(real_path(path, leads_on));
            continue;
        }
        const auto [known, is_new] = parents.try_emplace(parent);
        if (is_new) known->second = real_path(parent, leads_on);
        result.push_back(join_path(known->second, name));
    }
    return result;
}

}  // namespace zarn
