// What a name, a folder, an address and a password must look like. The pages word their refusals
// themselves; the password policy is worded here, once, in the user's language.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/fixed_texts.h"

namespace zarn::accounts {

// The host's own users, which no account may be called.
inline constexpr TextSet RESERVED_ACCOUNTS{
    "backup", "ftp",  "irc",   "sync",     "daemon",  "mail",     "lp",   "messagebus",
    "sys",    "root", "news",  "www-data", "games",   "nobody",   "uucp", "systemd-network",
    "man",    "sshd", "proxy", "list",     "vovirud", "vovirud2", "bin"};

constexpr int MIN_PASSWORD_LEN = 8;

bool valid_username(std::string_view name);     // ^[a-z_][a-z0-9_-]{0,31}$: tenants, FTP accounts
bool valid_folder(std::string_view name);       // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,63}$
bool valid_folder_path(std::string_view path);  // up to 8 of them; never climbs
bool valid_job_name(std::string_view name);     // ^[A-Za-z0-9][A-Za-z0-9 ._-]{0,47}$
bool is_datastore_name(std::string_view name);  // ^datastore(\d+)$
bool is_hostname(std::string_view text);        // labels and dots, 253 characters, ends in letters
bool is_email(std::string_view text);  // one "@", a dot in the domain; no blanks, quotes, <, >, =
bool valid_email(std::string_view address);  // the same with blanks around it
bool valid_password(std::string_view password);
std::optional<std::string> password_policy_error(std::string_view password);

// At least one lower-case letter, capital, digit and symbol; nothing that is easily misread.
std::string gen_password(size_t characters = 12);

}  // namespace zarn::accounts
