// Who owns a place in the storage. Nothing is stored: an FTP account owns its home folder and what
// is below it, a tenant owns the folder of its name.
//
// An `Owners` is one look at the FTP user list, the host's accounts and the web users. Make one per
// request or listing and ask it as often as you like; make a new one after changing any of them.
// That is cheap, as nothing is read twice that hasn't changed. A link that somebody puts in place
// of a home by hand may go unnoticed for ten seconds.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "storage/paths.h"

namespace zarn::storage {

struct FtpAccount {
    std::string name;
    bool has_unix_user = false;  // the rest is empty without one
    unsigned uid = 0, gid = 0;
    std::string home;       // as the host has it
    std::string real_home;  // links resolved
};

class Owners {
  public:
    Owners();

    const std::vector<FtpAccount>& accounts() const {
        return found_->accounts;
    }  // in the list's order
    const FtpAccount* account(std::string_view name) const;

    // The account whose home is nearest at or above a path within the storage; "" for none.
    std::string owning_account(const std::string& path) const;
    // The tenant whose home holds a path; "" for none.
    std::string owning_tenant_of(const std::string& path) const;
    bool is_account_root(const std::string& path) const;
    bool is_tenant_home(const std::string& path) const;
    // Those whose home lies strictly below, sorted.
    std::vector<std::string> accounts_under(const std::string& path) const;
    bool account_in_jail(std::string_view username, const std::string& root = jail_root()) const;
    std::vector<std::string> tenant_ftp_accounts(std::string_view tenant) const;

  private:
    struct Found {
        std::vector<FtpAccount> accounts;
        std::map<std::string, size_t> by_name;
        std::map<std::string, std::string> account_homes;  // folder to account
        std::map<std::string, std::string> tenant_homes;   // folder to tenant
        explicit Found(const std::vector<std::string>& tenants);
    };
    std::shared_ptr<const Found> found_;
};

// The FTP service's list of the accounts that may log in: the register of the panel's FTP accounts.
std::vector<std::string> read_userlist();
void userlist_add(const std::string& username);
void userlist_remove(const std::string& username);

}  // namespace zarn::storage
