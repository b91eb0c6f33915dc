// The people of the panel, administrators and tenants: one record each in the setting `web_users`.
#pragma once

#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn::accounts {

// One value of a user's record; null when the user or the value is missing.
json user_value(std::string_view user, std::string_view key);
// Changes a record that exists. The caller saves.
void set_user_value(std::string_view user, std::string_view key, json value);

}  // namespace zarn::accounts
