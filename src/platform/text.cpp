#include "platform/text.h"

#include <utf8proc.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace zarn {
namespace {

constexpr uint32_t REPLACEMENT = 0xFFFD;
constexpr std::string_view BASE64 =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// In single quotes, or in double ones when that saves an escape.
std::string quoted(std::string_view text) {
    bool has_single = text.find('\'') != text.npos, has_double = text.find('"') != text.npos;
    char quote = has_single && !has_double ? '"' : '\'';
    return quote + one_line(text, quote) + quote;
}

std::string plain(const json& value) {
    if (value.is_string()) return std::string(std::string_view(value.get_string()));
    if (value.is_bool()) return value.get_bool() ? "True" : "False";
    if (value.is_null()) return "None";
    return dump_json(value);
}

std::string directive(const std::string& flags, char type, const json& value) {
    if (type == 's' || type == 'r') {
        std::string text =
            type == 'r' && value.is_string() ? quoted(value.get_string()) : plain(value);
        auto dot = flags.find('.');
        if (dot != flags.npos) text = cut(text, size_t(std::atoi(flags.c_str() + dot + 1)));
        size_t width = size_t(std::abs(std::atoi(flags.c_str())));
        if (length(text) >= width) return text;
        std::string pad(width - length(text), ' ');
        return flags[0] == '-' ? text + pad : pad + text;
    }
    bool number = value.is_number() || value.is_bool();
    if (!number) return plain(value);
    char buffer[512];
    bool whole = std::strchr("diuxXo", type);
    std::string spec =
        "%" + flags + (whole ? "ll" : "") + (type == 'i' || type == 'u' ? 'd' : type);
    double real = value.is_bool() ? value.get_bool() : real_of(value);
    if (whole && !(std::fabs(real) < 9.2e18)) return plain(value);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    if (whole)
        std::snprintf(buffer, sizeof buffer, spec.c_str(),
                      (long long)(int_of(value, int64_t(real))));
    else
        std::snprintf(buffer, sizeof buffer, spec.c_str(), real);
#pragma GCC diagnostic pop
    return buffer;
}

// Also gives the digits that were read.
template <class Number>
std::pair<std::string, std::errc> read_number(std::string_view text, Number& number) {
    std::string digits = trim(text);
    if (digits.starts_with('+') && !digits.starts_with("+-")) digits.erase(0, 1);
    const char* end = digits.data() + digits.size();
    const auto [behind, error] = std::from_chars(digits.data(), end, number);
    return {digits, behind == end ? error : std::errc::invalid_argument};
}

// Where a line ends at `at`, the length of its end.
size_t line_break(std::string_view text, size_t at) {
    if (text.substr(at, 2) == "\r\n") return 2;
    const char c = text[at];
    if ((c >= '\n' && c <= '\r') || (c >= '\x1C' && c <= '\x1E')) return 1;
    if (text.substr(at, 2) == "\u0085") return 2;
    return text.substr(at, 3) == "\u2028" || text.substr(at, 3) == "\u2029" ? 3 : 0;
}

}  // namespace

uint32_t decode_utf8(std::string_view text, size_t& at) {
    uint8_t lead = uint8_t(text[at++]);
    if (lead < 0x80) return lead;
    int more = lead >= 0xf0 && lead <= 0xf4   ? 3
               : lead >= 0xe0 && lead <= 0xef ? 2
                                              : lead >= 0xc2 && lead <= 0xdf;
    if (more == 0) return REPLACEMENT;
    // The second byte's range keeps out overlong forms, surrogates and what lies above U+10FFFF.
    uint8_t least = lead == 0xe0 ? 0xa0 : lead == 0xf0 ? 0x90 : 0x80;
    uint8_t most = lead == 0xed ? 0x9f : lead == 0xf4 ? 0x8f : 0xbf;
    uint32_t character = lead & (0x3f >> more);
    for (; more > 0; more--, least = 0x80, most = 0xbf) {
        if (at == text.size() || uint8_t(text[at]) < least || uint8_t(text[at]) > most)
            return REPLACEMENT;
        character = character << 6 | (uint8_t(text[at++]) & 0x3f);
    }
    return character;
}

void append_utf8(std::string& text, uint32_t character) {
    if (character > 0x10ffff || (character >= 0xd800 && character < 0xe000))
        character = REPLACEMENT;
    utf8proc_uint8_t bytes[4];
    auto size = utf8proc_encode_char(utf8proc_int32_t(character), bytes);
    text.append(reinterpret_cast<char*>(bytes), size_t(size));
}

bool is_letter(uint32_t character) {
    const auto category = utf8proc_category(utf8proc_int32_t(character));
    return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO;
}

bool is_space(uint32_t c) {
    if (c < 0x80) return c == ' ' || (c >= 9 && c <= 13) || (c >= 0x1c && c <= 0x1f);
    if (c == 0x85 || c == 0x2028 || c == 0x2029) return true;
    return utf8proc_category(utf8proc_int32_t(c)) == UTF8PROC_CATEGORY_ZS;
}

std::string trim(std::string_view text) {
    size_t begin = text.size(), end = 0;
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        if (is_space(decode_utf8(text, i))) continue;
        begin = std::min(begin, start);
        end = i;
    }
    return begin < end ? std::string(text.substr(begin, end - begin)) : "";
}

std::string lower(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        uint32_t c = decode_utf8(text, i);
        if (c == REPLACEMENT)
            out += text.substr(start, i - start);
        else
            append_utf8(out, uint32_t(utf8proc_tolower(utf8proc_int32_t(c))));
    }
    return out;
}

std::string nfkd(std::string_view text) {
    const std::string valid = valid_utf8(text);  // utf8proc stops at the first bad byte
    utf8proc_uint8_t* mapped = nullptr;
    const auto size = utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(valid.data()),
                                   utf8proc_ssize_t(valid.size()), &mapped,
                                   utf8proc_option_t(UTF8PROC_DECOMPOSE | UTF8PROC_COMPAT));
    if (size < 0) return valid;
    std::string result(reinterpret_cast<char*>(mapped), size_t(size));
    std::free(mapped);
    return result;
}

size_t length(std::string_view text) {
    size_t count = 0;
    for (size_t i = 0; i < text.size(); count++) decode_utf8(text, i);
    return count;
}

std::string cut(std::string_view text, size_t characters) {
    size_t i = 0;
    while (i < text.size() && characters-- > 0) decode_utf8(text, i);
    return std::string(text.substr(0, i));
}

std::string last_characters(const std::string& text, size_t most) {
    const size_t size = length(text);
    return size > most ? text.substr(cut(text, size - most).size()) : text;
}

std::string valid_utf8(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size();) append_utf8(out, decode_utf8(text, i));
    return out;
}

std::string one_line(std::string_view text, char quote) {
    std::string line;
    for (size_t i = 0; i < text.size();) {
        uint32_t c = decode_utf8(text, i);
        if (quote && (c == uint32_t(quote) || c == '\\'))
            (line += '\\') += char(c);
        else if (c == '\n')
            line += "\\n";
        else if (c == '\r')
            line += "\\r";
        else if (c == '\t')
            line += "\\t";
        else if (c < 0x20 || (c >= 0x7f && c < 0xa0))
            line += format("\\x%02x", c);
        else if (c == 0x2028 || c == 0x2029)
            line += format("\\u%04x", c);
        else
            append_utf8(line, c);
    }
    return line;
}

std::vector<std::string> split(std::string_view text, std::string_view separator) {
    std::vector<std::string> parts;
    for (size_t at; (at = text.find(separator)) != text.npos;
         text.remove_prefix(at + separator.size()))
        parts.emplace_back(text.substr(0, at));
    parts.emplace_back(text);
    return parts;
}

std::vector<std::string> split_lines(std::string_view text) {
    std::vector<std::string> lines;
    size_t begin = 0;
    for (size_t at = 0; at < text.size();) {
        const size_t size = line_break(text, at);
        if (size) lines.emplace_back(text.substr(begin, at - begin));
        at += size ? size : 1;
        if (size) begin = at;
    }
    if (begin < text.size()) lines.emplace_back(text.substr(begin));
    return lines;
}

std::vector<std::string> split_words(std::string_view text) {
    std::vector<std::string> words;
    bool inside = false;
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        bool space = is_space(decode_utf8(text, i));
        if (!space && !inside) words.emplace_back();
        if (!space) words.back() += text.substr(start, i - start);
        inside = !space;
    }
    return words;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string out;
    for (auto& part : parts) {
        if (&part != &parts.front()) out += separator;
        out += part;
    }
    return out;
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
    return from.empty() ? std::string(text) : join(split(text, from), to);
}

std::optional<int64_t> parse_int(std::string_view text) {
    int64_t number = 0;
    const auto [digits, error] = read_number(text, number);
    if (error == std::errc::result_out_of_range)
        return digits.starts_with('-') ? std::numeric_limits<int64_t>::min()
                                       : std::numeric_limits<int64_t>::max();
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

std::optional<double> parse_real(std::string_view text) {
    double number = 0;
    const auto [digits, error] = read_number(text, number);
    if (error == std::errc::result_out_of_range) return std::strtod(digits.c_str(), nullptr);
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

std::string replace_letters(std::string_view text, std::string_view letters,
                            std::initializer_list<std::string_view> replacements) {
    std::string out;
    out.reserve(text.size());
    for (char c : text)
        if (size_t i = letters.find(c); i == letters.npos)
            out += c;
        else
            out += replacements.begin()[i];
    return out;
}

std::string escape_html(std::string_view text) {
    return replace_letters(text, "&<>\"'", {"&amp;", "&lt;", "&gt;", "&#34;", "&#39;"});
}

std::string percent_encode(std::string_view text, std::string_view keep) {
    std::string out;
    for (unsigned char c : text) {
        bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                     (c && std::strchr("_.~-", c)) || keep.find(char(c)) != keep.npos;
        if (plain)
            out += char(c);
        else
            ((out += '%') += "0123456789ABCDEF"[c >> 4]) += "0123456789ABCDEF"[c & 15];
    }
    return out;
}

std::string percent_decode(std::string_view text, bool plus_is_blank) {
    std::string out;
    for (size_t i = 0; i < text.size(); i++) {
        const std::string_view digits = text.substr(i + 1, 2);
        uint8_t byte = 0;
        if (text[i] == '%' && digits.size() == 2 &&
            std::from_chars(digits.begin(), digits.end(), byte, 16).ptr == digits.end()) {
            out += char(byte);
            i += 2;
        } else {
            out += plus_is_blank && text[i] == '+' ? ' ' : text[i];
        }
    }
    return out;
}

std::string base64(std::string_view bytes) {
    std::string out;
    out.reserve((bytes.size() + 2) / 3 * 4);
    uint32_t bits = 0;
    int held = 0;
    for (unsigned char c : bytes) {
        bits = bits << 8 | c;
        for (held += 8; held >= 6;) out += BASE64[bits >> (held -= 6) & 63];
    }
    if (held) out += BASE64[bits << (6 - held) & 63];
    while (out.size() % 4) out += '=';
    return out;
}

std::string base64url(std::string_view bytes) {
    std::string out = base64(bytes);
    while (out.ends_with('=')) out.pop_back();
    for (char& c : out) c = c == '+' ? '-' : c == '/' ? '_' : c;
    return out;
}

std::optional<std::string> unbase64(std::string_view text) {
    static const auto values = [] {
        std::vector<int> table(256, -1);
        for (size_t i = 0; i < BASE64.size(); i++) table[uint8_t(BASE64[i])] = int(i);
        return table;
    }();
    while (text.ends_with('=')) text.remove_suffix(1);
    if (text.size() % 4 == 1) return {};
    std::string out;
    out.reserve(text.size() * 3 / 4);
    uint32_t bits = 0;
    int held = 0;
    for (unsigned char c : text) {
        if (values[c] < 0) return {};
        bits = bits << 6 | uint32_t(values[c]);
        held += 6;
        if (held >= 8) out += char(bits >> (held -= 8) & 0xff);
    }
    return out;
}

std::optional<std::string> unbase64url(std::string_view text) {
    std::string standard(text);
    for (char& c : standard) {
        if (c == '+' || c == '/') return {};
        c = c == '-' ? '+' : c == '_' ? '/' : c;
    }
    return unbase64(standard);
}

std::string hex(std::string_view bytes) {
    std::string out;
    for (unsigned char c : bytes) (out += "0123456789abcdef"[c >> 4]) += "0123456789abcdef"[c & 15];
    return out;
}

std::string fill(std::string_view text,
                 const std::vector<std::pair<std::string_view, std::string>>& values) {
    std::string out;
    while (!text.empty()) {
        size_t open = text.find('{'), close = open == text.npos ? open : text.find('}', open);
        if (close == text.npos) break;
        out += text.substr(0, open);
        std::string_view name = text.substr(open + 1, close - open - 1);
        auto value = std::ranges::find_if(values, [&](auto& v) { return v.first == name; });
        if (value != values.end()) {
            out += value->second;
            text.remove_prefix(close + 1);
        } else {
            out += '{';
            text.remove_prefix(open + 1);
        }
    }
    return out += text;
}

std::string format_values(std::string_view pattern, const std::vector<FormatValue>& values) {
    std::string out;
    size_t next = 0;
    for (size_t i = 0; i < pattern.size(); i++) {
        if (pattern[i] != '%') {
            out += pattern[i];
            continue;
        }
        size_t type = pattern.find_first_not_of("-+ #0123456789.", i + 1);
        if (type == pattern.npos) return out += pattern.substr(i);
        std::string flags(pattern.substr(i + 1, type - i - 1));
        if (pattern[type] == '%')
            out += '%';
        else if (std::strchr("srdiuxXofFeEgG", pattern[type]) && next < values.size() &&
                 flags.size() < 10)
            out += directive(flags, pattern[type], values[next++].value());
        else
            out += pattern.substr(i, type - i + 1);
        i = type;
    }
    return out;
}

}  // namespace zarn
