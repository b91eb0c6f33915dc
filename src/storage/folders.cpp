#include "storage/folders.h"

#include <dirent.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/path_tokens.h"

namespace zarn::storage {
namespace {

constexpr size_t MOST_DESTINATIONS = 800;

// --- The sub-folders of folders, remembered ---

// A folder's time of change tells whether its names are still those: a view of a large tree then
// costs one look at each folder, however many files they hold. Backup programs set the other one,
// of modification, back to what it was.
struct Known {
    ino_t inode;
    timespec changed;
    std::vector<std::string> names;
};
struct KnownFolders {
    std::mutex lock;
    std::unordered_map<std::string, Known> folders;
    size_t size = 0;  // of all names that were added
};

KnownFolders& known_folders() {
    static KnownFolders& known = *new KnownFolders;
    return known;
}

bool is_same(const Known& known, const struct stat& status) {
    return known.inode == status.st_ino && known.changed.tv_sec == status.st_ctim.tv_sec &&
           known.changed.tv_nsec == status.st_ctim.tv_nsec;
}

// The first that a page could show: there may be millions.
std::vector<std::string> read_subfolders(const std::string& path) {
    std::vector<std::pair<std::string, std::string>> keyed;
    const auto keep_first = [&](size_t above) {
        if (keyed.size() <= above) return;
        const auto end = keyed.begin() + long(MOST_DESTINATIONS);
        std::nth_element(keyed.begin(), end, keyed.end());
        keyed.erase(end, keyed.end());
    };
    Folder(path).each([&](std::string_view name, unsigned char type) {
        if (type != DT_DIR || is_hidden(path, name)) return;
        keyed.emplace_back(lower(name), name);
        keep_first(2 * MOST_DESTINATIONS);
    });
    keep_first(MOST_DESTINATIONS);
    std::ranges::sort(keyed);
    std::vector<std::string> names;
    for (auto& item : keyed) names.push_back(std::move(item.second));
    return names;
}

}  // namespace

std::optional<std::vector<std::string>> subfolders(const std::string& path) try {
    const auto status = lstat_of(path);
    if (!status || !S_ISDIR(status->st_mode)) return {};
    constexpr size_t MOST_KNOWN = 32 << 20;
    KnownFolders& known = known_folders();
    {
        std::lock_guard lock(known.lock);
        const auto found = known.folders.find(path);
        if (found != known.folders.end() && is_same(found->second, *status))
            return found->second.names;
    }
    auto names = read_subfolders(path);
    // A change within the clock's last tick would leave the same time.
    if (now() - double(status->st_ctim.tv_sec) < 2) return names;
    std::lock_guard lock(known.lock);
    if (known.size > MOST_KNOWN) {
        known.folders.clear();
        known.size = 0;
    }
    known.size += sizeof(Known) + path.size();
    for (const std::string& name : names) known.size += sizeof name + name.size();
    known.folders[path] = {status->st_ino, status->st_ctim, names};
    return names;
} catch (const OsError&) {
    return {};
}

std::string folder_move_block(const Owners& owners, const std::string& path) {
    if (path == STORAGE_ROOT || !is_real_folder(path)) return "missing";
    if (is_datastore_path(path)) return "datastore";
    if (owners.is_tenant_home(path)) return "tenant";
    if (owners.is_account_root(path)) return "account";
    if (!owners.accounts_under(path).empty()) return "nested";
    // What comes from another disk has a hidden name until it is whole, and looks like a left-over.
    const bool arrives = is_hidden_name(base_name(path)) && is_going(parent_path(path));
    return arrives || is_going(path) ? "going" : "";
}

FreeFolder::FreeFolder(const std::string& path, const std::string& target) {
    const auto settled = no_account_changes();
    block = folder_move_block(Owners(), path);
    if (block.empty() && !target.empty() && is_going(target)) block = "going";
    if (!block.empty()) return;
    closed_.emplace(path, Closed::goes);
    if (!target.empty()) arriving_.emplace(target, Closed::stays);
}

json_array dest_folders(const std::string& root) {
    struct Step {
        std::string relative;
        int depth;
    };
    std::vector<Step> ahead{{"", 0}};  // the next one last; people nest folders a thousand deep
    json_array list;
    while (!ahead.empty() && list.size() < MOST_DESTINATIONS) {
        const auto [relative, depth] = std::move(ahead.back());
        ahead.pop_back();
        const std::string path = relative.empty() ? root : join_path(root, relative);
        auto names = subfolders(path);
        if (!names) continue;
        list.push_back(
            {{"tok", path_token(relative)},
             {"depth", depth},
             {"name", relative.empty() ? t("storage_home") : disp(base_name(relative))}});
        names->resize(std::min(names->size(), MOST_DESTINATIONS - list.size()));
        for (auto name = names->rbegin(); name != names->rend(); ++name)
            ahead.push_back({relative.empty() ? *name : relative + "/" + *name, depth + 1});
    }
    return list;
}

}  // namespace zarn::storage
