#include "storage/sizes.h"

#include <dirent.h>

#include <algorithm>
#include <unordered_map>

#include "accounts/validate.h"
#include "core/constants.h"
#include "core/show.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "storage/usage.h"

namespace zarn::storage {
namespace {

std::vector<std::string> folders_in(const std::string& root) {
    std::vector<std::string> names;
    // A tenant whose home is gone, or has become a link, still gets a page.
    if (!is_folder(root) || is_away(root)) return names;
    Folder(root).each([&](std::string_view name, unsigned char type) {
        if (type == DT_DIR && !is_hidden(root, name)) names.emplace_back(name);
    });
    std::ranges::sort(names);
    if (root != STORAGE_ROOT) names.resize(std::min(names.size(), MOST_FOLDERS));
    return names;
}

// What counts as stored at the top of the storage, vaults included, datastores not.
std::vector<std::string> stored(unsigned char type) {
    std::vector<std::string> paths;
    if (!is_folder(STORAGE_ROOT)) return paths;  // a link to a disk that is away
    for (const Entry& entry : list_folder(STORAGE_ROOT))
        if (entry.type == type && !SYSTEM_ENTRIES.contains(entry.name) &&
            !is_datastore_name(entry.name))
            paths.push_back(join_path(STORAGE_ROOT, entry.name));
    return paths;
}

// The first listing of a page counts for all of them.
std::unordered_map<std::string, std::string> page_sizes(const Owners& owners,
                                                        const std::string& root) {
    const std::vector<std::string> folders = folders_on_pages(owners, root);
    const std::vector<Usage> usage = usage_of(folders, A_MOMENT);
    std::unordered_map<std::string, std::string> result;
    for (size_t i = 0; i < folders.size(); i++)
        result[folders[i]] = usage[i].known ? human(usage[i].room) : "—";
    return result;
}

std::string below(const std::string& path, const std::string& root) {
    return path == root ? "" : path.substr(root.size() + 1);
}

struct Tree {
    static constexpr int MOST_DEPTH = 4, MOST_IN_FOLDER = 5;
    static constexpr size_t MOST_ROWS = 500;
    const std::string root;
    json_array rows = {};

    bool full() const { return rows.size() >= MOST_ROWS; }

    void visit(const std::string& path, int depth) {
        if (depth > MOST_DEPTH || full()) return;
        int shown = 0;
        for (const std::string& name : names_in(path)) {
            if (full() || (depth > 0 && shown == MOST_IN_FOLDER)) return;
            const std::string inner = path.empty() ? name : path + "/" + name;
            // The datastores themselves aren't offered, only what is on them.
            if (path.empty() && root == STORAGE_ROOT && is_datastore_name(name)) {
                visit(inner, depth + 1);
                continue;
            }
            rows.push_back({{"path", inner}, {"depth", depth}, {"name", name}});
            shown++;
            visit(inner, depth + 1);
        }
    }

    std::vector<std::string> names_in(const std::string& path) const {
        auto names = subfolders(path.empty() ? root : join_path(root, path))
                         .value_or(std::vector<std::string>());
        // An account's form would refuse other names.
        std::erase_if(names, [](const auto& name) { return !accounts::valid_folder(name); });
        return names;
    }
};

}  // namespace

std::vector<std::string> folders_on_pages(const Owners& owners, const std::string& root) {
    std::vector<std::string> folders = root == STORAGE_ROOT ? stored(DT_DIR) : std::vector{root};
    for (const auto& name : folders_in(root)) folders.push_back(join_path(root, name));
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && is_within(account.real_home, root))
            folders.push_back(account.real_home);
    return folders;
}

json_array list_ftp_users(const Owners& owners, const std::string& root) {
    const auto sizes = page_sizes(owners, root);
    json_array rows;
    for (const FtpAccount& account : owners.accounts()) {
        if (!account.has_unix_user) {
            if (root == STORAGE_ROOT)
                rows.push_back({{"name", account.name},
                                {"id", account.uid},
                                {"home", ""},
                                {"folder", "(missing system account)"},
                                {"size", human(0)},
                                {"exists", false},
                                {"tok", ""},
                                {"href", ""}});
            continue;
        }
        if (!is_within(account.real_home, root)) continue;
        const std::string folder = below(account.real_home, root);
        const bool there = is_real_folder(account.real_home);
        rows.push_back({{"name", account.name},
                        {"id", account.uid},
                        {"home", disp(account.home)},
                        {"folder", disp(folder.empty() ? base_name(root) : folder)},
                        {"size", there ? sizes.at(account.real_home) : "—"},
                        {"exists", there},
                        {"tok", path_token(folder)},
                        {"href", browse_href(folder)}});
    }
    return rows;
}

json_array list_folders(const Owners& owners, const std::string& root) {
    const auto sizes = page_sizes(owners, root);
    const auto missing = missing_disks();
    json_array rows;
    for (const std::string& name : folders_in(root)) {
        const std::string path = join_path(root, name);
        const auto size = sizes.find(path);
        const bool away = std::ranges::find(missing, path) != missing.end();
        const bool datastore = root == STORAGE_ROOT && is_datastore_name(name);
        rows.push_back(
            {{"name", disp(name)},
             {"size", away                  ? "—"
                      : size == sizes.end() ? human(0)
                                            : size->second},
             {"datastore", datastore},
             {"locked", datastore || owners.is_account_root(path) || owners.is_tenant_home(path)},
             {"tok", path_token(name)},
             {"href", browse_href(name)}});
    }
    return rows;
}

std::optional<Room> storage_used_bytes() {
    Room used;
    for (const Usage& usage : usage_of(stored(DT_DIR), A_MOMENT)) {
        if (!usage.known) return {};
        used += usage.room;
    }
    for (const std::string& file : stored(DT_REG))
        if (const auto status = lstat_of(file)) used += Room::of_file(uint64_t(status->st_size));
    return used;
}

json_array list_folder_tree(const std::string& root) {
    Tree tree{root};
    tree.visit("", 0);
    return std::move(tree.rows);
}

}  // namespace zarn::storage
