#include "storage/paths.h"

#include "accounts/users.h"
#include "core/constants.h"
#include "platform/files.h"
#include "platform/http.h"
#include "storage/datastores.h"
#include "storage/vault_names.h"

namespace zarn::storage {
namespace {

// Without a user it is a path with a NUL in it: no file has one, and every function refuses it.
std::string home_of(const std::string& user) {
    return join_path(STORAGE_ROOT, user.empty() ? std::string(1, '\0') : user);
}

// A page can still show a folder in whose place its owner has put a link to somebody else's, and an
// administrator may delete both. So outside of a tenant's own home only root's links lead on.
void refuse_tenants_links(const std::vector<std::string>& links, const std::string& root) {
    if (accounts::is_tenant(top_of(root))) return;
    for (const std::string& link : links) {
        const auto status = lstat_of(link);
        if (!status || !S_ISLNK(status->st_mode) || status->st_uid != 0)
            throw ValueError("path escapes storage root");
    }
}

std::string confine(const std::string& path, const std::string& root) {
    std::vector<std::string> links;
    auto resolved = real_path(path, &links);
    if (!is_within(resolved, root)) throw ValueError("path escapes storage root");
    refuse_tenants_links(links, root);
    refuse_private_area(resolved);
    require_disk(resolved);
    return resolved;
}

}  // namespace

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
    const std::string jail = root.empty() ? jail_root() : root;
    return confine(join_path(jail, subpath), jail);
}

std::string safe_storage_path(const std::string& folder, const std::string& root) {
    const std::string jail = root.empty() ? jail_root() : root;
    return confine(folder.starts_with('/') ? folder : join_path(jail, folder), jail);
}

bool is_hidden(const std::string& folder, std::string_view name) {
    if (name == "lost+found") return true;
    return folder == STORAGE_ROOT && (is_system_entry(name) || is_vault_name(name));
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

bool is_system_entry(std::string_view name) {
    for (std::string_view entry : SYSTEM_ENTRIES)
        if (entry == name) return true;
    return false;
}

}  // namespace zarn::storage
