#include "host/address_forms.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <bit>

#include "accounts/validate.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr size_t LONGEST_ENTRY = 43;

// It ends up in files of the host: a line break in there would be a command.
bool is_zone(std::string_view name) {
    return !name.empty() && name.size() <= 15 && std::ranges::all_of(name, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
               c == '.' || c == '_' || c == '-';
    });
}

// Of "24", or for IPv4 of "255.255.255.0" and its reverse.
std::optional<int> parse_prefix(const std::string& text, int family) {
    if (!text.empty() && text.size() <= 3 && text.find_first_not_of("0123456789") == text.npos) {
        const int bits = std::stoi(text);
        return bits <= (family == 4 ? 32 : 128) ? std::optional(bits) : std::nullopt;
    }
    uint32_t mask;
    if (family != 4 || inet_pton(AF_INET, text.c_str(), &mask) != 1) return {};
    mask = ntohl(mask);
    if (!(mask >> 31)) mask = mask ? ~mask : 0;
    const int bits = std::countl_one(mask);
    return std::popcount(mask) == bits ? std::optional(bits) : std::nullopt;
}

}  // namespace

std::optional<TypedAddress> parse_address(std::string_view text) {
    if (text.find('\0') != text.npos) return {};
    const size_t slash = text.find('/'), zone = text.substr(0, slash).find('%');
    if (zone != text.npos && !is_zone(text.substr(0, slash).substr(zone + 1))) return {};
    const std::string typed(text.substr(0, std::min(slash, zone)));

    TypedAddress result;
    std::array<uint8_t, 16> bytes{};
    if (zone == text.npos && inet_pton(AF_INET, typed.c_str(), bytes.data()) == 1)
        result.family = 4;
    else if (inet_pton(AF_INET6, typed.c_str(), bytes.data()) == 1)
        result.family = 6;
    else
        return {};

    result.prefix = result.family == 4 ? 32 : 128;
    result.has_prefix = slash != text.npos;
    if (result.has_prefix) {
        const auto prefix = parse_prefix(std::string(text.substr(slash + 1)), result.family);
        if (!prefix) return {};
        result.prefix = *prefix;
    }
    auto as_text = [&] {
        char buffer[INET6_ADDRSTRLEN];
        return std::string(inet_ntop(result.family == 4 ? AF_INET : AF_INET6, bytes.data(), buffer,
                                     sizeof buffer));
    };
    result.address = as_text();
    for (int i = 0; i < 16; i++)
        bytes[size_t(i)] &= uint8_t(0xff00 >> std::clamp(result.prefix - i * 8, 0, 8));
    result.network = as_text();
    return result;
}

bool is_ip(std::string_view text) {
    const auto typed = parse_address(text);
    return typed && !typed->has_prefix;
}

std::optional<int> addr_family(std::string_view text) {
    const auto typed = parse_address(text);
    return typed ? std::optional(typed->family) : std::nullopt;
}

bool valid_hostname(std::string_view name) {
    return accounts::is_hostname(trim(name));
}

bool valid_host_or_ip(std::string_view text) {
    return valid_hostname(text) || is_ip(text);
}

std::optional<std::string> fw_normalize(std::string_view entry) {
    const std::string text = trim(entry);
    if (length(text) > LONGEST_ENTRY) return {};
    const auto typed = parse_address(text);
    if (!typed || typed->network == "0.0.0.0" || typed->network == "::") return {};
    return format("%s/%d", typed->network, typed->prefix);
}

}  // namespace zarn::host
