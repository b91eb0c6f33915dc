#include "storage/vault_names.h"

#include <algorithm>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/publish.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "storage/usage.h"

namespace zarn::storage {
namespace {

bool is_retired(std::string_view username) {
    const auto names = texts_in(CONFIG.get("vaults_retired"));
    return std::ranges::find(names, username) != names.end();
}

}  // namespace

std::string vault_dir_for(std::string_view username) {
    std::string name = username.empty() ? std::string(1, '\0') : std::string(username);
    return join_path(STORAGE_ROOT, name + std::string(VAULT_SUFFIX));
}

bool is_vault_name(std::string_view name) {
    if (!name.ends_with(VAULT_SUFFIX)) return false;
    const auto owner = name.substr(0, name.size() - std::string_view(VAULT_SUFFIX).size());
    return accounts::is_web_user(owner) || is_retired(owner);
}

void retire_vault(json_object& settings, const std::string& username) {
    auto names = texts_in(member(settings, "vaults_retired"));
    if (std::ranges::find(names, username) == names.end()) names.push_back(username);
    std::ranges::sort(names);
    settings["vaults_retired"] = json_array(names.begin(), names.end());
}

void reclaim_vault(json_object& settings, const std::string& username) {
    auto names = texts_in(member(settings, "vaults_retired"));
    if (std::erase(names, username))
        settings["vaults_retired"] = json_array(names.begin(), names.end());
}

bool is_former_vault(std::string_view username) {
    return is_retired(username) && !truthy(accounts::user_value(username, "vault"));
}

std::vector<std::string> former_vaults(const std::string& username) {
    auto names = texts_in(CONFIG.get("vaults_retired"));
    std::erase_if(names, [&](auto& name) { return !name.starts_with(username + "."); });
    if (is_former_vault(username)) names.insert(names.begin(), username);
    return names;
}

void set_vault_aside(const std::string& username) {
    const std::string former = vault_dir_for(username);
    if (!lstat_of(former)) return;
    for (int number = 1;; number++) {
        const std::string name = format("%s.%d", username, number);  // no user can be called that
        if (lstat_of(vault_dir_for(name))) continue;
        // First: nobody may see what lies there.
        save_config([&](json_object& all) { retire_vault(all, name); });
        if (!move_to(former, vault_dir_for(name))) continue;
        return count_moved(former, vault_dir_for(name));
    }
}

std::string copy_of(const std::string& path) {
    return path + ".rk";
}

TreeSize copies_size(std::string_view username) {
    const std::string folder = vault_dir_for(username);
    TreeSize copies;
    walk_tree(folder, false, [&](const WalkEntry& entry) {
        if (!entry.name.ends_with(copy_of(""))) return false;
        if (const auto status = lstat_of(join_path(folder, entry.name)))
            copies += TreeSize::of_file(uint64_t(status->st_size));
        return false;
    });
    return copies;
}

}  // namespace zarn::storage
