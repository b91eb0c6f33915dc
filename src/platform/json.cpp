#include "platform/json.h"

#include <boost/json/src.hpp>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/files.h"
#include "platform/text.h"

namespace zarn {
namespace {

constexpr int MAX_DEPTH = 100;
constexpr std::string_view ESCAPES = "\"\\bfnrt", MEANINGS = "\"\\\b\f\n\r\t";

// The library's own parser refuses what other programs write and browsers send (NaN, Infinity, half
// a surrogate pair) and can be off in the last digit of a real number.
class Reader {
  public:
    Reader(std::string_view text, size_t most) : text_(text), left_(most) {}

    json whole() {
        json value = read_value(0);
        skip_blanks();
        if (at_ < text_.size()) fail();
        return value;
    }

  private:
    [[noreturn]] void fail() const {
        throw ValueError("not valid JSON at byte " + std::to_string(at_));
    }
    char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
    bool take(std::string_view word) {
        bool there = text_.substr(at_, word.size()) == word;
        if (there) at_ += word.size();
        return there;
    }
    void expect(std::string_view word) {
        if (!take(word)) fail();
    }
    void skip_blanks() { at_ = std::min(text_.find_first_not_of(" \t\r\n", at_), text_.size()); }

    json read_value(int depth) {
        if (depth > MAX_DEPTH) throw ValueError("JSON nested too deeply");
        if (!left_--) throw ValueError("JSON of too many values");
        skip_blanks();
        if (take("{")) return read_object(depth);
        if (take("[")) return read_array(depth);
        if (take("\"")) return read_text();
        if (take("null")) return nullptr;
        if (take("true")) return true;
        if (take("false")) return false;
        if (take("NaN")) return std::numeric_limits<double>::quiet_NaN();
        if (take("Infinity")) return std::numeric_limits<double>::infinity();
        if (take("-Infinity")) return -std::numeric_limits<double>::infinity();
        return read_number();
    }

    json read_object(int depth) {
        json_object object;
        skip_blanks();
        if (take("}")) return object;
        do {
            skip_blanks();
            expect("\"");
            std::string key = read_string();
            skip_blanks();
            expect(":");
            object.insert_or_assign(key, read_value(depth + 1));
            skip_blanks();
        } while (take(","));
        expect("}");
        return object;
    }

    json read_array(int depth) {
        json_array array;
        skip_blanks();
        if (take("]")) return array;
        do {
            array.push_back(read_value(depth + 1));
            skip_blanks();
        } while (take(","));
        expect("]");
        return array;
    }

    // A text without escapes, which may be a whole file in Base64, is copied only once.
    json read_text() {
        const size_t begin = at_;
        skip_plain();
        if (take("\"")) return json(text_.substr(begin, at_ - 1 - begin));
        at_ = begin;
        return json(read_string());
    }

    void skip_plain() {
        while (peek() != '"' && peek() != '\\' && uint8_t(peek()) >= 0x20) at_++;
    }

    std::string read_string() {
        std::string text;
        while (true) {
            size_t begin = at_;
            skip_plain();
            text += text_.substr(begin, at_ - begin);
            if (take("\"")) return text;
            expect("\\");
            read_escape(text);
        }
    }

    void read_escape(std::string& text) {
        if (take("/")) return void(text += '/');
        if (size_t i = ESCAPES.find(peek()); i != ESCAPES.npos) {
            at_++;
            return void(text += MEANINGS[i]);
        }
        expect("u");
        uint32_t c = read_hex();
        if (c >= 0xd800 && c < 0xdc00 && text_.substr(at_, 2) == "\\u") {
            size_t behind = at_;
            at_ += 2;
            uint32_t low = read_hex();
            if (low >= 0xdc00 && low < 0xe000)
                c = 0x10000 + ((c - 0xd800) << 10) + (low - 0xdc00);
            else
                at_ = behind;
        }
        append_utf8(text, c);
    }

    uint32_t read_hex() {
        uint32_t number = 0;
        std::string_view digits = text_.substr(at_, 4);
        auto end = std::from_chars(digits.begin(), digits.end(), number, 16).ptr;
        if (digits.size() < 4 || end != digits.end()) fail();
        at_ += 4;
        return number;
    }

    void skip_digits() {
        if (peek() < '0' || peek() > '9') fail();
        at_ = std::min(text_.find_first_not_of("0123456789", at_), text_.size());
    }

    json read_number() {
        size_t begin = at_;
        take("-");
        if (!take("0")) skip_digits();
        size_t whole_end = at_;
        if (take(".")) skip_digits();
        if (take("e") || take("E")) {
            if (!take("+")) take("-");
            skip_digits();
        }
        std::string_view digits = text_.substr(begin, at_ - begin);
        int64_t whole = 0;
        if (at_ == whole_end &&
            std::from_chars(digits.begin(), digits.end(), whole).ec == std::errc())
            return whole;
        return parse_real(digits).value_or(0);
    }

    std::string_view text_;
    size_t at_ = 0;
    size_t left_;  // values
};

void write_real(std::string& out, double number) {
    if (std::isnan(number)) return void(out += "NaN");
    if (std::isinf(number)) return void(out += number > 0 ? "Infinity" : "-Infinity");
    char buffer[400];
    double size = std::fabs(number);
    bool plain = size == 0 || (size >= 1e-4 && size < 1e16);
    auto end = std::to_chars(buffer, buffer + sizeof buffer, number,
                             plain ? std::chars_format::fixed : std::chars_format::scientific)
                   .ptr;
    std::string_view text(buffer, end - buffer);
    out += text;
    if (plain && text.find('.') == text.npos) out += ".0";
}

void write_unit(std::string& out, uint32_t unit) {
    out += "\\u";
    for (int shift = 12; shift >= 0; shift -= 4) out += "0123456789abcdef"[unit >> shift & 15];
}

void write_text(std::string& out, std::string_view text) {
    out += '"';
    for (size_t i = 0; i < text.size();) {
        uint32_t c = decode_utf8(text, i);
        if (size_t escape = MEANINGS.find(char(c)); c < 0x80 && escape != MEANINGS.npos)
            (out += '\\') += ESCAPES[escape];
        else if (c >= 0x20 && c < 0x7f)
            out += char(c);
        else if (c < 0x10000)
            write_unit(out, c);
        else {
            write_unit(out, 0xd800 + ((c - 0x10000) >> 10));
            write_unit(out, 0xdc00 + ((c - 0x10000) & 0x3ff));
        }
    }
    out += '"';
}

void write(std::string& out, const json& value) {
    switch (value.kind()) {
        case boost::json::kind::double_:
            write_real(out, value.get_double());
            break;
        case boost::json::kind::string:
            write_text(out, value.get_string());
            break;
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
        default:
            out += boost::json::serialize(value);
    }
}

const json MISSING;

}  // namespace

json parse_json(std::string_view text, size_t most) {
    return Reader(text, most).whole();
}

json read_json(const std::string& path) try {
    return parse_json(read_file(path));
} catch (const OsError&) {
    return nullptr;
} catch (const ValueError&) {
    return nullptr;
}

std::string dump_json(const json& value) {
    std::string out;
    write(out, value);
    return out;
}

bool truthy(const json& value) {
    if (value.is_number()) return real_of(value) != 0;
    if (auto text = value.if_string()) return !text->empty();
    if (auto list = value.if_array()) return !list->empty();
    if (auto object = value.if_object()) return !object->empty();
    return value == json(true);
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
    if (auto number = value.if_uint64(); number && *number <= uint64_t(INT64_MAX))
        return int64_t(*number);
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

std::vector<std::string> texts_in(const json& list) {
    std::vector<std::string> texts;
    if (const auto items = list.if_array())
        for (const json& item : *items) texts.push_back(text_of(item));
    return texts;
}

bool remove_member(json_object& object, std::string_view key) {
    auto found = object.find(key);
    if (found == object.end()) return false;
    object.stable_erase(found);
    return true;
}

}  // namespace zarn
