// Access accounts: the browser extension signs in with a name and a password of its own, so that
// neither a leak nor its public interface touches the sign-in of the account's owner. An account
// has one vault, which only the extension can read, and up to PW_DEVICES_MAX enrolled browsers.
//
//   pw_creds    pwm_user, owner, hash, epoch, created, totp (a secret; null without codes)
//   pw_devices  id, username, token_hash, label, created, last_seen, last_ip, epoch
//   pw_vaults   username, blob, revision, updated
//
// A browser shows a token, of which only the hash is kept. It is good while the browser's epoch is
// the account's: a new password begins the next epoch and so ends them all.
//
// A reset leaves the vault's row without a blob, so that the next vault goes on counting: a browser
// that still knows the old one would take an equal revision for its own, and overwrite it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/db.h"

namespace zarn::pwmanager {

constexpr size_t PW_VAULT_MAX = 5242880;         // bytes of a vault
constexpr size_t PW_PUT_MAX = 2 * PW_VAULT_MAX;  // of the JSON that brings it
constexpr size_t PW_ENROLL_MAX = 8192, PW_LABEL_MAX = 64;
constexpr int PW_DEVICES_MAX = 500;  // of an account

struct Account {
    std::string name, owner, hash, totp;
    int64_t epoch = 0;
    double created = 0;
};
std::optional<Account> pw_cred_get(const std::string& name);
std::optional<Account> pw_cred_for_owner(const std::string& owner);  // the oldest of several

// What changes an account looks it up again in the same transaction.
std::optional<Account> account_in(Db& d, const std::string& name);
std::optional<Account> account_of(Db& d, const std::string& owner);

std::optional<int64_t> revision_in(Db& d, const std::string& name);  // nothing without a vault

json_array devices_of(const Account& account);  // as their rows have them, the newest first

void delete_account(Db& d, const std::string& name);  // with its vault and browsers
void delete_all_of(const std::string& owner);

}  // namespace zarn::pwmanager
