#include "storage/sizes.h"

#include <dirent.h>

#include <algorithm>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "accounts/validate.h"
#include "core/constants.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/vault_names.h"

namespace zarn::storage {
namespace {

// --- Shared walks ---

// The walks over one set of folders. Whoever comes during a walk waits for the next, which serves
// everybody who is waiting by then.
struct Walks {
    uint64_t started = 0, finished = 0;
    bool running = false;
    std::vector<uint64_t> sizes;
};

struct WalkTable {
    std::mutex lock;
    std::condition_variable done;
    std::map<std::vector<std::string>, std::shared_ptr<Walks>> walks;
};

WalkTable& walk_table() {
    static WalkTable& table = *new WalkTable;
    return table;
}

// --- What the last walks found, for pages ---

struct Shown {
    uint64_t bytes = 0;
    double started = 0, took = 0;
};
struct ShownTable {
    std::mutex lock;
    std::unordered_map<std::string, Shown> sizes;
};

ShownTable& shown_table() {
    static ShownTable& table = *new ShownTable;
    return table;
}

bool is_young(const Shown& size) {
    return steady_now() - size.started < 20 * size.took;
}

std::vector<uint64_t> measure(const std::vector<std::string>& folders) {
    const double started = steady_now();
    std::vector<uint64_t> sizes;
    for (const TreeSize& size : measure_folders(folders)) sizes.push_back(size.bytes);
    const double took = steady_now() - started;

    ShownTable& table = shown_table();
    std::lock_guard lock(table.lock);
    std::erase_if(table.sizes, [](const auto& item) { return !is_young(item.second); });
    for (size_t i = 0; i < folders.size(); i++)
        if (Shown& shown = table.sizes[folders[i]]; shown.started < started)
            shown = {sizes[i], started, took};
    return sizes;
}

// --- What a page lists ---

bool is_hidden(std::string_view name, const std::string& root) {
    return root == STORAGE_ROOT && (is_system_entry(name) || is_vault_name(name));
}

std::vector<std::string> folders_in(const std::string& root) {
    std::vector<std::string> names;
    if (!is_folder(root)) return names;  // a tenant whose home is gone still gets a page
    for (const Entry& entry : list_folder(root))
        if (entry.type == DT_DIR && !is_hidden(entry.name, root)) names.push_back(entry.name);
    std::sort(names.begin(), names.end());
    return names;
}

// What counts as stored at the top of the storage, vaults included, datastores not.
std::vector<std::string> stored(unsigned char type) {
    std::vector<std::string> paths;
    for (const Entry& entry : list_folder(STORAGE_ROOT))
        if (entry.type == type && !is_system_entry(entry.name) && !is_datastore_name(entry.name))
            paths.push_back(join_path(STORAGE_ROOT, entry.name));
    return paths;
}

// Everything that a home page shows of a root, so that its first listing measures for the others.
std::unordered_map<std::string, uint64_t> page_sizes(const Owners& owners,
                                                     const std::string& root) {
    std::vector<std::string> folders = root == STORAGE_ROOT ? stored(DT_DIR) : std::vector{root};
    for (const auto& name : folders_in(root)) folders.push_back(join_path(root, name));
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && is_within(account.real_home, root))
            folders.push_back(account.real_home);

    const auto sizes = shown_sizes(folders);
    std::unordered_map<std::string, uint64_t> result;
    for (size_t i = 0; i < folders.size(); i++) result[folders[i]] = sizes[i];
    return result;
}

std::string below(const std::string& path, const std::string& root) {
    return path == root ? "" : path.substr(root.size() + 1);
}

struct Tree {
    const std::string root;
    const TreeLimits limits;
    json_array rows = {};

    bool full() const { return rows.size() >= limits.rows; }

    void visit(const std::string& path, int depth) {
        if (depth > limits.depth || full()) return;
        int shown = 0;
        for (const std::string& name : names_in(path)) {
            if (full() || (depth > 0 && shown == limits.per_folder)) return;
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
        std::vector<std::pair<std::string, std::string>> keyed;
        try {
            for (const Entry& entry : list_folder(path.empty() ? root : join_path(root, path)))
                // An account's form would refuse other names.
                if (entry.type == DT_DIR && accounts::valid_folder(entry.name) &&
                    !(path.empty() && is_hidden(entry.name, root)))
                    keyed.emplace_back(lower(entry.name), entry.name);
        } catch (const OsError&) {
            return {};  // gone, or not to be read: it has nothing to offer
        }
        std::stable_sort(keyed.begin(), keyed.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
        std::vector<std::string> names;
        for (auto& item : keyed) names.push_back(std::move(item.second));
        return names;
    }
};

std::string root_or_jail(const std::string& root) {
    return root.empty() ? jail_root() : root;
}

}  // namespace

std::vector<uint64_t> dir_sizes(const std::vector<std::string>& folders) {
    WalkTable& table = walk_table();
    std::unique_lock lock(table.lock);
    auto& slot = table.walks[folders];
    if (!slot) slot = std::make_shared<Walks>();
    const std::shared_ptr<Walks> walks = slot;
    const uint64_t wanted = walks->started + 1;
    while (walks->finished < wanted) {
        if (walks->running) {
            table.done.wait(lock);
            continue;
        }
        walks->running = true;
        walks->started++;
        lock.unlock();
        std::vector<uint64_t> sizes;
        std::exception_ptr error;
        try {
            sizes = measure(folders);
        } catch (...) {
            error = std::current_exception();
        }
        lock.lock();
        walks->running = false;
        table.done.notify_all();
        if (error) std::rethrow_exception(error);
        walks->finished = walks->started;
        walks->sizes = std::move(sizes);
    }
    // The table and this call are the last to know of it.
    if (walks.use_count() == 2) table.walks.erase(folders);
    return walks->sizes;
}

uint64_t dir_size(const std::string& folder) {
    return dir_sizes({folder})[0];
}

uint64_t home_and_vault_size(const std::string& user) {
    const std::string home = join_path(STORAGE_ROOT, user);
    std::vector<std::string> folders = {home, vault_dir_for(user)};
    try {
        for (const auto& name : folders_in(home)) folders.push_back(join_path(home, name));
    } catch (const OsError&) {
        // A home that can't be listed has nothing to show, and counts as far as it can be read.
    }
    const uint64_t copies = copies_size(user);  // first: the change may end meanwhile
    const auto sizes = dir_sizes(folders);
    return sizes[0] + sizes[1] - std::min(sizes[1], copies);
}

json_array list_ftp_users(const Owners& owners, const std::string& wanted_root) {
    const std::string root = root_or_jail(wanted_root);
    const auto sizes = page_sizes(owners, root);
    json_array rows;
    for (const FtpAccount& account : owners.accounts()) {
        if (!account.has_unix_user) {
            if (root == STORAGE_ROOT)
                rows.push_back({{"name", account.name},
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
        rows.push_back({{"name", account.name},
                        {"home", disp(account.home)},
                        {"folder", folder.empty() ? "." : disp(folder)},
                        {"size", human(double(sizes.at(account.real_home)))},
                        {"exists", is_folder(account.home)},
                        {"tok", path_token(folder)},
                        {"href", browse_href(folder)}});
    }
    return rows;
}

json_array list_folders(const Owners& owners, const std::string& wanted_root) {
    const std::string root = root_or_jail(wanted_root);
    const auto sizes = page_sizes(owners, root);
    json_array rows;
    for (const std::string& name : folders_in(root)) {
        const std::string path = join_path(root, name);
        const auto size = sizes.find(path);
        const bool datastore = root == STORAGE_ROOT && is_datastore_name(name);
        rows.push_back(
            {{"name", disp(name)},
             {"size", human(size == sizes.end() ? 0 : double(size->second))},
             {"datastore", datastore},
             {"locked", datastore || owners.is_account_root(path) || owners.is_tenant_home(path)},
             {"tok", path_token(name)},
             {"href", browse_href(name)}});
    }
    return rows;
}

uint64_t storage_used_bytes() {
    uint64_t bytes = 0;
    for (const uint64_t size : shown_sizes(stored(DT_DIR))) bytes += size;
    for (const std::string& file : stored(DT_REG))
        if (const auto status = lstat_of(file)) bytes += uint64_t(status->st_size);
    return bytes;
}

std::vector<uint64_t> shown_sizes(const std::vector<std::string>& folders) {
    std::vector<uint64_t> sizes(folders.size());
    std::vector<std::string> unknown;
    std::vector<size_t> places;  // of the unknown ones
    {
        ShownTable& table = shown_table();
        std::lock_guard lock(table.lock);
        for (size_t i = 0; i < folders.size(); i++) {
            const auto known = table.sizes.find(folders[i]);
            if (known != table.sizes.end() && is_young(known->second)) {
                sizes[i] = known->second.bytes;
            } else {
                unknown.push_back(folders[i]);
                places.push_back(i);
            }
        }
    }
    if (unknown.empty()) return sizes;
    const auto measured = dir_sizes(unknown);
    for (size_t i = 0; i < places.size(); i++) sizes[places[i]] = measured[i];
    return sizes;
}

json_array list_folder_tree(const std::string& root, const TreeLimits& limits) {
    Tree tree{root_or_jail(root), limits};
    tree.visit("", 0);
    return std::move(tree.rows);
}

}  // namespace zarn::storage
