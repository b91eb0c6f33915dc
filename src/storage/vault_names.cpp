#include "storage/vault_names.h"

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"

namespace zarn::storage {

std::string vault_dir_for(std::string_view username) {
    std::string name = username.empty() ? std::string(1, '\0') : std::string(username);
    return join_path(STORAGE_ROOT, name + std::string(VAULT_SUFFIX));
}

bool is_vault_name(std::string_view name) {
    if (!name.ends_with(VAULT_SUFFIX)) return false;
    auto owner = name.substr(0, name.size() - std::string_view(VAULT_SUFFIX).size());
    auto settings = CONFIG.snapshot();
    if (auto users = member(*settings, "web_users").if_object(); users && users->contains(owner))
        return true;
    auto retired = member(*settings, "vaults_retired").if_array();
    return retired && std::any_of(retired->begin(), retired->end(),
                                  [&](const json& item) { return text_of(item) == owner; });
}

std::string copy_of(const std::string& path) {
    return path + ".rk";
}

uint64_t copies_size(std::string_view username) {
    const std::string folder = vault_dir_for(username);
    uint64_t bytes = 0;
    walk_tree(folder, false, [&](const WalkEntry& entry) {
        if (!entry.name.ends_with(copy_of(""))) return false;
        if (const auto status = lstat_of(join_path(folder, entry.name)))
            bytes += uint64_t(status->st_size);
        return false;
    });
    return bytes;
}

}  // namespace zarn::storage
