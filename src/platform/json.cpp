#include "platform/json.h"

#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/src.hpp>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/errors.h"
#include "platform/text.h"

namespace zarn {
namespace {

// Builds the value, reading real numbers from their own text: the parser's result can be off in the
// last digit, and a stored time must read back as it was.
struct Builder {
    static constexpr std::size_t max_object_size = std::numeric_limits<std::size_t>::max();
    static constexpr std::size_t max_array_size = std::numeric_limits<std::size_t>::max();
    static constexpr std::size_t max_key_size = std::numeric_limits<std::size_t>::max();
    static constexpr std::size_t max_string_size = std::numeric_limits<std::size_t>::max();
    using error_code = boost::json::error_code;
    using string_view = boost::json::string_view;

    boost::json::value_stack stack;
    std::string number;

    bool on_document_begin(error_code&) { return stack.reset(), true; }
    bool on_document_end(error_code&) { return true; }
    bool on_object_begin(error_code&) { return true; }
    bool on_object_end(std::size_t n, error_code&) { return stack.push_object(n), true; }
    bool on_array_begin(error_code&) { return true; }
    bool on_array_end(std::size_t n, error_code&) { return stack.push_array(n), true; }
    bool on_key_part(string_view s, std::size_t, error_code&) { return stack.push_chars(s), true; }
    bool on_key(string_view s, std::size_t, error_code&) { return stack.push_key(s), true; }
    bool on_string_part(string_view s, std::size_t, error_code&) { return stack.push_chars(s), true; }
    bool on_string(string_view s, std::size_t, error_code&) { return stack.push_string(s), true; }
    bool on_number_part(string_view s, error_code&) { return number.append(s), true; }
    bool on_int64(int64_t i, string_view, error_code&) {
        return number.clear(), stack.push_int64(i), true;
    }
    bool on_uint64(uint64_t u, string_view, error_code&) {
        return number.clear(), stack.push_uint64(u), true;
    }
    bool on_double(double d, string_view s, error_code&) {
        number.append(s);
        std::from_chars(number.data(), number.data() + number.size(), d);
        return number.clear(), stack.push_double(d), true;
    }
    bool on_bool(bool b, error_code&) { return stack.push_bool(b), true; }
    bool on_null(error_code&) { return stack.push_null(), true; }
    bool on_comment_part(string_view, error_code&) { return true; }
    bool on_comment(string_view, error_code&) { return true; }
};

// The parser doesn't know the three words for numbers that aren't finite: they pass through it as
// marked texts.
constexpr std::string_view MARK("\0n", 2);
constexpr std::string_view WORDS[] = {"NaN", "-Infinity", "Infinity"};

std::string mark_words(std::string_view text) {
    std::string marked;
    bool quoted = false;
    for (size_t i = 0; i < text.size(); i++) {
        if (!quoted)
            for (auto word : WORDS)
                if (text.substr(i, word.size()) == word) {
                    marked.append("\"\\u0000n").append(word).append("\"");
                    i += word.size();
                    break;
                }
        if (i >= text.size()) break;
        if (text[i] == '"') quoted = !quoted;
        marked += text[i];
        if (quoted && text[i] == '\\' && i + 1 < text.size()) marked += text[++i];
    }
    return marked;
}

void unmark_words(json& value) {
    if (auto* object = value.if_object()) {
        for (auto& item : *object) unmark_words(item.value());
    } else if (auto* array = value.if_array()) {
        for (auto& item : *array) unmark_words(item);
    } else if (auto* text = value.if_string(); text && text->starts_with(MARK)) {
        std::string_view word = std::string_view(*text).substr(MARK.size());
        if (word == "NaN") value = std::numeric_limits<double>::quiet_NaN();
        if (word == "Infinity") value = std::numeric_limits<double>::infinity();
        if (word == "-Infinity") value = -std::numeric_limits<double>::infinity();
    }
}

void write_real(std::string& out, double number) {
    if (std::isnan(number)) return void(out += "NaN");
    if (std::isinf(number)) return void(out += number > 0 ? "Infinity" : "-Infinity");
    char buffer[400];
    double size = std::fabs(number);
    bool plain = size == 0 || (size >= 1e-4 && size < 1e16);
    auto end = std::to_chars(buffer, buffer + sizeof buffer, number,
                             plain ? std::chars_format::fixed : std::chars_format::scientific).ptr;
    std::string_view text(buffer, end - buffer);
    out += text;
    if (plain && text.find('.') == text.npos) out += ".0";
}

void write_text(std::string& out, std::string_view text) {
    out += '"';
    for (size_t i = 0; i < text.size();) {
        uint32_t c = decode_utf8(text, i);
        if (c == '"' || c == '\\') (out += '\\') += char(c);
        else if (c == '\n') out += "\\n";
        else if (c == '\r') out += "\\r";
        else if (c == '\t') out += "\\t";
        else if (c == '\b') out += "\\b";
        else if (c == '\f') out += "\\f";
        else if (c >= 0x20 && c < 0x7f) out += char(c);
        else if (c < 0x10000) out += format("\\u%04x", c);
        else out += format("\\u%04x\\u%04x", 0xd800 + ((c - 0x10000) >> 10), 0xdc00 + ((c - 0x10000) & 0x3ff));
    }
    out += '"';
}

void write(std::string& out, const json& value) {
    switch (value.kind()) {
        case boost::json::kind::null: out += "null"; break;
        case boost::json::kind::bool_: out += value.get_bool() ? "true" : "false"; break;
        case boost::json::kind::int64: out += std::to_string(value.get_int64()); break;
        case boost::json::kind::uint64: out += std::to_string(value.get_uint64()); break;
        case boost::json::kind::double_: write_real(out, value.get_double()); break;
        case boost::json::kind::string: write_text(out, value.get_string()); break;
        case boost::json::kind::array: {
            const char* between = "[";
            for (auto& item : value.get_array()) {
                out += between;
                write(out, item);
                between = ", ";
            }
            out += value.get_array().empty() ? "[]" : "]";
            break;
        }
        case boost::json::kind::object: {
            const char* between = "{";
            for (auto& item : value.get_object()) {
                out += between;
                write_text(out, item.key());
                out += ": ";
                write(out, item.value());
                between = ", ";
            }
            out += value.get_object().empty() ? "{}" : "}";
            break;
        }
    }
}

const json MISSING;

}  // namespace

json parse_json(std::string_view text) {
    bool has_words = text.find("NaN") != text.npos || text.find("Infinity") != text.npos;
    std::string marked;
    if (has_words) text = marked = mark_words(text);

    boost::json::parse_options options;
    options.max_depth = 100;
    options.allow_invalid_utf8 = true;
    boost::json::basic_parser<Builder> parser(options);
    boost::json::error_code error;
    size_t used = parser.write_some(false, text.data(), text.size(), error);
    if (!error && used < text.size() &&
        text.find_first_not_of(" \t\r\n", used) != text.npos)
        error = boost::json::error::extra_data;
    if (error) throw ValueError("not valid JSON: " + error.message());
    json value = parser.handler().stack.release();
    if (has_words) unmark_words(value);
    return value;
}

std::string dump_json(const json& value) {
    std::string out;
    write(out, value);
    return out;
}

bool truthy(const json& value) {
    switch (value.kind()) {
        case boost::json::kind::null: return false;
        case boost::json::kind::bool_: return value.get_bool();
        case boost::json::kind::int64: return value.get_int64() != 0;
        case boost::json::kind::uint64: return value.get_uint64() != 0;
        case boost::json::kind::double_: return value.get_double() != 0;
        case boost::json::kind::string: return !value.get_string().empty();
        case boost::json::kind::array: return !value.get_array().empty();
        case boost::json::kind::object: return !value.get_object().empty();
    }
    return false;
}

const json& member(const json_object& object, std::string_view key) {
    auto found = object.if_contains(key);
    return found ? *found : MISSING;
}

const json& member(const json& value, std::string_view key) {
    auto object = value.if_object();
    return object ? member(*object, key) : MISSING;
}

std::string text_of(const json& value, std::string_view fallback) {
    auto text = value.if_string();
    return std::string(text ? std::string_view(*text) : fallback);
}

int64_t int_of(const json& value, int64_t fallback) {
    if (auto number = value.if_int64()) return *number;
    auto real = value.if_double();
    if (real && std::trunc(*real) == *real && std::fabs(*real) < 9.2e18) return int64_t(*real);
    return fallback;
}

double real_of(const json& value, double fallback) {
    if (auto number = value.if_double()) return *number;
    if (auto number = value.if_int64()) return double(*number);
    if (auto number = value.if_uint64()) return double(*number);
    return fallback;
}

bool remove_member(json_object& object, std::string_view key) {
    auto found = object.find(key);
    if (found == object.end()) return false;
    object.stable_erase(found);
    return true;
}

}  // namespace zarn
