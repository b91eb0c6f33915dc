#include "accounts/validate.h"

#include <algorithm>

#include "core/constants.h"
#include "core/texts.h"
#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

constexpr size_t MAX_FOLDER_DEPTH = 8;

}  // namespace

bool valid_username(std::string_view name) {
    return USERNAME_RE.matches(name);
}
bool valid_folder(std::string_view name) {
    return FOLDER_RE.matches(name);
}
bool valid_email(std::string_view address) {
    return EMAIL_RE.matches(trim(address));
}

bool valid_folder_path(std::string_view path) {
    std::string trimmed = trim(path);
    while (trimmed.starts_with('/')) trimmed.erase(0, 1);
    while (trimmed.ends_with('/')) trimmed.pop_back();
    auto parts = split(trimmed, "/");
    return parts.size() <= MAX_FOLDER_DEPTH &&
           std::all_of(parts.begin(), parts.end(), valid_folder);
}

bool valid_password(std::string_view password) {
    return !password.empty() && std::none_of(password.begin(), password.end(),
                                             [](unsigned char c) { return c < 32 || c == 127; });
}

std::optional<std::string> password_policy_error(std::string_view password) {
    if (!valid_password(password)) return t("pw_invalid");
    if (length(password) < MIN_PASSWORD_LEN) return t("pw_too_short");
    if (auto name = lower(password); name == "admin" || name == "password")
        return t("pw_not_default");
    return {};
}

std::string gen_password(size_t characters) {
    constexpr std::string_view SETS[] = {"abcdefghijkmnopqrstuvwxyz", "ABCDEFGHJKLMNPQRSTUVWXYZ",
                                         "23456789", "!@#$%^&*-_=+"};
    auto pick = [](std::string_view set) { return set[random_below(uint32_t(set.size()))]; };
    std::string all, password;
    for (auto set : SETS) {
        all += set;
        password += pick(set);
    }
    while (password.size() < characters) password += pick(all);
    for (size_t i = password.size() - 1; i > 0; i--)
        std::swap(password[i], password[random_below(uint32_t(i + 1))]);
    return password;
}

}  // namespace zarn::accounts
