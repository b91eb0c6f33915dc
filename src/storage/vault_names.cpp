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
    const json names = CONFIG.get("vaults_retired");
    const auto list = names.if_array();
    return list && std::ranges::find(*list, json(username)) != list->end();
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
    json_array names;
    if (const auto old = member(settings, "vaults_retired").if_array()) names = *old;
    if (std::ranges::find(names, json(username)) == names.end()) names.push_back(json(username));
    std::ranges::sort(names, [](const json& a, const json& b) { return text_of(a) < text_of(b); });
    settings["vaults_retired"] = std::move(names);
}

void reclaim_vault(json_object& settings, const std::string& username) {
    if (const auto names = member(settings, "vaults_retired").if_array()) {
        json_array others;
        for (const json& name : *names)
            if (name != json(username)) others.push_back(name);
        settings["vaults_retired"] = std::move(others);
    }
}

bool is_former_vault(std::string_view username) {
    return is_retired(username) && !truthy(accounts::user_value(username, "vault"));
}

std::vector<std::string> former_vaults(const std::string& username) {
    std::vector<std::string> names;
    if (is_former_vault(username)) names.push_back(username);
    const json retired = CONFIG.get("vaults_retired");
    if (const auto list = retired.if_array())
        for (const json& name : *list)
            if (text_of(name).starts_with(username + ".")) names.push_back(text_of(name));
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
