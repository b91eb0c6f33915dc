// Takes away everything that exists for a tenant.
#pragma once

#include <string>
#include <vector>

namespace zarn::admin {

struct TenantDeletion {
    std::string refusal;  // why nothing was deleted, such as an FTP account at work
    int accounts = 0, jobs = 0;
    std::vector<std::string> left;  // what could not be deleted, with the reason, in short English
};

// The sign-in, jobs, upload links and password-manager accounts always go; with `purge` also the
// FTP accounts, the home and the vault. Nothing is deleted while an account is in use or the disk is
// away. Stopped half-way it can be repeated.
TenantDeletion delete_tenant(const std::string& name, bool purge);

}  // namespace zarn::admin
