// Every tenant has a Unix group of its own, the primary group of its FTP accounts and the group of
// everything the panel creates in its home. The shared group stands in where that one is missing.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "storage/owners.h"

namespace zarn::storage {

constexpr const char* FTP_GROUP = "ftpbackup";

std::string tenant_group(const std::string& tenant);  // only the name
std::optional<gid_t> group_id(const std::string& group);
std::string group_name(gid_t id);                            // "" for none
std::string ensure_tenant_group(const std::string& tenant);  // creates it when missing
std::string acct_group(const std::string& account);

// The group that something at `path` must get where no account owns it: its tenant's.
gid_t storage_group(const Owners& owners, const std::string& path);
gid_t group_or_shared(const std::string& group);

// One-time move of older accounts into their tenants' groups. Throws when some couldn't be moved.
int migrate_tenant_groups();

}  // namespace zarn::storage
