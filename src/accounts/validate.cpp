#include "accounts/validate.h"

#include <algorithm>
#include <cstring>

#include "core/texts.h"
#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

constexpr size_t MAX_FOLDER_DEPTH = 8;

constexpr std::string_view DIGITS = "0123456789";
constexpr std::string_view LOWER = "abcdefghijklmnopqrstuvwxyz";
constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
constexpr std::string_view ALPHANUMERIC =
    "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";

bool only(std::string_view text, std::string_view allowed, std::string_view also = "") {
    return std::ranges::all_of(
        text, [&](char c) { return allowed.find(c) != allowed.npos || also.find(c) != also.npos; });
}

bool is_label(std::string_view text, size_t most) {
    return !text.empty() && text.size() <= most && only(text.substr(0, 1), ALPHANUMERIC) &&
           only(text, ALPHANUMERIC, " ._-");
}

}  // namespace

bool valid_username(std::string_view name) {
    return !name.empty() && name.size() <= 32 && only(name.substr(0, 1), LOWER, "_") &&
           only(name, LOWER, "0123456789_-");
}

bool valid_folder(std::string_view name) {
    return is_label(name, 64);
}

bool valid_job_name(std::string_view name) {
    return is_label(name, 48);
}

bool is_datastore_name(std::string_view name) {
    return name.size() > 9 && name.starts_with("datastore") && only(name.substr(9), DIGITS);
}

bool is_email(std::string_view text) {
    for (size_t i = 0; i < text.size();)
        if (uint32_t c = decode_utf8(text, i);
            is_space(c) || (c < 0x80 && strchr("'\"`<>=", int(c))))
            return false;
    size_t at = text.find('@');
    if (at == text.npos || at == 0 || text[0] == '-' || text.find('@', at + 1) != text.npos)
        return false;
    std::string_view domain = text.substr(at + 1);
    return domain.size() > 2 && domain.substr(1, domain.size() - 2).find('.') != domain.npos;
}

bool is_hostname(std::string_view text) {
    auto labels = split(text, ".");
    std::string last = labels.back();
    labels.pop_back();
    return text.size() <= 253 && !labels.empty() && last.size() >= 2 && last.size() <= 63 &&
           only(last, LETTERS) && std::ranges::all_of(labels, [](const std::string& label) {
               return !label.empty() && label.size() <= 63 && only(label, ALPHANUMERIC, "-") &&
                      label.front() != '-' && label.back() != '-';
           });
}

bool valid_email(std::string_view address) {
    return is_email(trim(address));
}

bool valid_folder_path(std::string_view path) {
    std::string trimmed = trim(path);
    while (trimmed.starts_with('/')) trimmed.erase(0, 1);
    while (trimmed.ends_with('/')) trimmed.pop_back();
    auto parts = split(trimmed, "/");
    return parts.size() <= MAX_FOLDER_DEPTH && std::ranges::all_of(parts, valid_folder);
}

bool valid_password(std::string_view password) {
    return !password.empty() &&
           std::ranges::none_of(password, [](unsigned char c) { return c < 32 || c == 127; });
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
