// Who owns a place in the storage. Nothing is stored: an FTP account owns its home folder and what
// is below it, a tenant owns the folder of its name.
//
// An `Owners` is one look at the FTP user list, the host's accounts and the web users. Make one per
// request or listing and ask it as often as you like; make a new one after changing any of them.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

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

    const std::vector<FtpAccount>& accounts() const { return accounts_; }  // in the list's order
    const FtpAccount* account(std::string_view name) const;

    // The account whose home is nearest at or above a path within the storage; "" for none.
    std::string owning_account(const std::string& path) const;
    // The tenant whose home holds a path; "" for none.
    std::string owning_tenant_of(const std::string& path) const;
    bool is_account_root(const std::string& path) const;
    bool is_tenant_home(const std::string& path) const;
    // Those whose home lies strictly below, sorted.
    std::vector<std::string> accounts_under(const std::string& path) const;
    bool account_in_jail(std::string_view username) const;  // of the signed-in user
    bool account_in_jail_of(std::string_view username, const std::string& root) const;
    std::vector<std::string> tenant_ftp_accounts(std::string_view tenant) const;

  private:
    std::vector<FtpAccount> accounts_;
    std::map<std::string, size_t> by_name_;
    std::map<std::string, std::string> account_homes_;  // folder to account
    std::map<std::string, std::string> tenant_homes_;   // folder to tenant
};

// The FTP service's list of the accounts that may log in: the register of the panel's FTP accounts.
std::vector<std::string> read_userlist();
void userlist_add(const std::string& username);
void userlist_remove(const std::string& username);

}  // namespace zarn::storage
