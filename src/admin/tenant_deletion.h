// Takes away everything that exists for a tenant.
#pragma once

#include <string>
#include <vector>

namespace zarn::admin {

struct TenantDeletion {
    std::string refusal;  // why nothing was deleted, such as a missing disk
    int accounts = 0, jobs = 0;
    std::vector<std::string> left;  // what could not be deleted, with the reason, in short English
};

// The sign-in, jobs, upload links and password-manager accounts always go; with `purge` also the FTP
// accounts, the home and the vault; sessions and scripts that are running break off. Nothing is deleted
// while the disk is away. Stopped half-way it can be repeated.
TenantDeletion delete_tenant(const std::string& name, bool purge);

}  // namespace zarn::admin
