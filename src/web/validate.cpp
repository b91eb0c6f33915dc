#include "web/validate.h"

#include <algorithm>

#include "core/constants.h"
#include "platform/crypto.h"
#include "platform/text.h"
#include "web/language.h"

namespace zarn::web {
namespace {

bool in(char c, std::string_view set) { return set.find(c) != set.npos; }
bool is_small(char c) { return c >= 'a' && c <= 'z'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return is_small(c) || (c >= 'A' && c <= 'Z'); }

constexpr size_t MAX_FOLDER_DEPTH = 8;

}  // namespace

bool valid_username(std::string_view name) {
    if (name.empty() || name.size() > 32 || !(is_small(name[0]) || name[0] == '_')) return false;
    return std::all_of(name.begin(), name.end(),
                       [](char c) { return is_small(c) || is_digit(c) || in(c, "_-"); });
}

bool valid_folder(std::string_view name) {
    if (name.empty() || name.size() > 64 || !(is_letter(name[0]) || is_digit(name[0]))) return false;
    return std::all_of(name.begin(), name.end(),
                       [](char c) { return is_letter(c) || is_digit(c) || in(c, " ._-"); });
}

bool valid_folder_path(std::string_view path) {
    std::string trimmed = trim(path);
    while (trimmed.starts_with('/')) trimmed.erase(0, 1);
    while (trimmed.ends_with('/')) trimmed.pop_back();
    auto parts = split(trimmed, "/");
    return parts.size() <= MAX_FOLDER_DEPTH && std::all_of(parts.begin(), parts.end(), valid_folder);
}

bool valid_email(std::string_view address) {
    std::string text = trim(address);
    size_t at = text.find('@');
    if (at == text.npos || at == 0 || text[0] == '-' || text.find('@', at + 1) != text.npos) return false;
    if (text.find_first_of("'\"`<>=") != text.npos || split_words(text).size() != 1) return false;
    size_t dot = text.find('.', at + 2);
    return dot != text.npos && dot + 1 < text.size();
}

bool valid_password(std::string_view password) {
    return !password.empty() &&
           std::none_of(password.begin(), password.end(), [](unsigned char c) { return c < 32 || c == 127; });
}

std::optional<std::string> password_policy_error(std::string_view password) {
    if (!valid_password(password)) return t("pw_invalid");
    if (length(password) < MIN_PASSWORD_LEN) return t("pw_too_short");
    if (auto name = lower(password); name == "admin" || name == "password") return t("pw_not_default");
    return {};
}

std::string gen_password(size_t characters) {
    constexpr std::string_view SETS[] = {"abcdefghijkmnopqrstuvwxyz", "ABCDEFGHJKLMNPQRSTUVWXYZ", "23456789",
                                         "!@#$%^&*-_=+"};
    auto pick = [](std::string_view set) { return set[random_below(uint32_t(set.size()))]; };
    std::string all, password;
    for (auto set : SETS) {
        all += set;
        password += pick(set);
    }
    while (password.size() < characters) password += pick(all);
    for (size_t i = password.size() - 1; i > 0; i--) std::swap(password[i], password[random_below(uint32_t(i + 1))]);
    return password;
}

}  // namespace zarn::web
