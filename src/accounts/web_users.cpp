#include "accounts/web_users.h"

#include "core/settings.h"

namespace zarn::accounts {

json user_value(std::string_view user, std::string_view key) {
    const auto settings = CONFIG.snapshot();
    return member(member(member(*settings, "web_users"), user), key);
}

void set_user_value(std::string_view user, std::string_view key, json value) {
    CONFIG.update([&](json_object& settings) {
        json* users = settings.if_contains("web_users");
        json* record = users && users->is_object() ? users->as_object().if_contains(user) : nullptr;
        if (record && record->is_object()) record->as_object()[key] = std::move(value);
    });
}

}  // namespace zarn::accounts
