// Where vault folders lie: beside the tenants' homes, "alice.vault". Any other room that lists or
// opens entries of the storage root must leave them out.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/json.h"
#include "platform/tree.h"

namespace zarn::storage {

constexpr const char* VAULT_SUFFIX = ".vault";

// For an empty name the path holds a NUL, which every file function refuses.
std::string vault_dir_for(std::string_view username);

// Whether an entry of the storage root is a vault: of a web user, or of a tenant who is gone.
bool is_vault_name(std::string_view name);

// A tenant's vault can outlive him. It stays hidden and counts for nobody, and the next tenant of that name
// gets an empty one beside it, unless he knows its passphrase.
void retire_vault(json_object& settings, const std::string& username);
void reclaim_vault(json_object& settings, const std::string& username);  // it is his after all
bool is_former_vault(std::string_view username);  // what lies in the place of his own
void set_vault_aside(const std::string& username);
// Under which names such vaults of his may lie: his own, and those that were set aside.
std::vector<std::string> former_vaults(const std::string& username);

// While a vault gets another passphrase, each file has a copy beside it. Those are no files that
// its owner stored, and must not use up his quota.
std::string copy_of(const std::string& path);
TreeSize copies_size(std::string_view username);

}  // namespace zarn::storage
