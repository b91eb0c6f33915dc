// What a name, a folder, an address and a password must look like. The pages word their refusals
// themselves; the password policy is worded here, once, in the user's language.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zarn::accounts {

bool valid_username(std::string_view name);     // of tenants and FTP accounts
bool valid_folder(std::string_view name);       // one name
bool valid_folder_path(std::string_view path);  // up to 8 of them; never climbs
bool valid_email(std::string_view address);
bool valid_password(std::string_view password);
std::optional<std::string> password_policy_error(std::string_view password);

// At least one lower-case letter, capital, digit and symbol; nothing that is easily misread.
std::string gen_password(size_t characters = 12);

}  // namespace zarn::accounts
