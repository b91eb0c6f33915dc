#include "storage/paths.h"

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/files.h"
#include "platform/http.h"
#include "storage/datastores.h"
#include "storage/root_links.h"
#include "storage/vault_names.h"

namespace zarn::storage {
namespace {

// Without a user it is a path with a NUL in it: no file has one, and every function refuses it.
std::string home_of(const std::string& user) {
    return join_path(STORAGE_ROOT, user.empty() ? std::string(1, '\0') : user);
}

// A page can still show a folder in whose place its owner has put a link to somebody else's, and an
// administrator may delete both.
std::string follow(const std::string& path, const std::string& root) {
    const bool at_home = accounts::is_tenant(top_of(root));
    return real_path(path, [&](const std::string& link) {
        if (!at_home && !leads_on(link)) throw ValueError("path escapes storage root");
        return true;
    });
}

std::string confine(const std::string& path, const std::string& root) {
    std::string place = place_in(root, path);
    require_disk(place);
    return place;
}

std::string absolute(const std::string& path, const std::string& root) {
    return path.starts_with('/') ? path : join_path(root, path);
}

}  // namespace

bool leads_on(const std::string& link) {
    // Some disks take no note of whose home they hold.
    return !accounts::is_tenant(top_of(parent_path(link))) && is_roots_link(link);
}

std::string place_in(const std::string& root, const std::string& path) {
    std::string place = follow(path, root);
    if (!is_within(place, root)) throw ValueError("path escapes storage root");
    refuse_private_area(place);
    return place;
}

std::string jail_root() {
    if (accounts::is_admin()) return STORAGE_ROOT;
    return home_of(has_request() ? session().text("user") : "");
}

std::string owner_jail(const std::string& owner) {
    if (text_of(accounts::user_value(owner, "role")) == "admin") return STORAGE_ROOT;
    return home_of(owner);
}

std::string safe_subpath(std::string_view subpath, const std::string& root) {
    while (subpath.starts_with('/')) subpath.remove_prefix(1);
    while (subpath.ends_with('/')) subpath.remove_suffix(1);
    return confine(join_path(root, subpath), root);
}

std::string safe_storage_path(const std::string& folder, const std::string& root) {
    return confine(absolute(folder, root), root);
}

std::string safe_entry(std::string path, const std::string& root) {
    while (path.ends_with('/')) path.pop_back();
    const std::string place = safe_storage_path(path, root);
    path = absolute(path, root);
    if (place != root && place != join_path(follow(parent_path(path), root), base_name(path)))
        throw ValueError("a link stands there");
    return place;
}

bool is_hidden(const std::string& folder, std::string_view name) {
    if (name == "lost+found") return true;
    return folder == STORAGE_ROOT && (SYSTEM_ENTRIES.contains(name) || is_vault_name(name));
}

void refuse_private_area(const std::string& path) {
    if (const std::string top = top_of(path); !top.empty() && is_hidden(STORAGE_ROOT, top))
        throw ValueError("path is not accessible");
}

std::string top_of(const std::string& path) {
    if (path == STORAGE_ROOT || !is_within(path, STORAGE_ROOT)) return "";
    std::string_view below = std::string_view(path).substr(STORAGE_ROOT.size());
    while (below.starts_with('/')) below.remove_prefix(1);
    return std::string(below.substr(0, below.find('/')));
}

}  // namespace zarn::storage
