// Text: what people typed, what they are shown, and the printf patterns of logs and messages.
// Everything takes and returns bytes that are normally UTF-8; nothing throws on bytes that aren't.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/json.h"

namespace zarn {

// The character that begins at `at`, which moves behind it. Bytes that can't be one are U+FFFD: one
// for the longest beginning of a character, or else for the single byte.
uint32_t decode_utf8(std::string_view text, size_t& at);
void append_utf8(std::string& text, uint32_t character);
bool is_space(uint32_t character);
bool is_letter(uint32_t character);  // of any script

std::string trim(std::string_view text);   // Unicode white space at both ends
std::string lower(std::string_view text);  // Unicode lower case
std::string nfkd(std::string_view text);   // compatibility decomposition
size_t length(std::string_view text);      // in characters; a stray byte counts as one
std::string cut(std::string_view text, size_t characters);
std::string last_characters(const std::string& text, size_t most);
std::string valid_utf8(std::string_view text);  // bad bytes replaced by U+FFFD

// With escapes for whatever a reader, a terminal included, could take for the end of a line or a
// command; and for `quote`, where the text is to stand between two of them.
std::string one_line(std::string_view text, char quote = 0);

std::vector<std::string> split(std::string_view text, std::string_view separator);
std::vector<std::string> split_lines(
    std::string_view text);  // at all that Unicode calls a line break
std::vector<std::string> split_words(std::string_view text);  // at runs of white space
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);
// Each of the letters by the replacement in its place.
std::string replace_letters(std::string_view text, std::string_view letters,
                            std::initializer_list<std::string_view> replacements);

// Whole texts only, white space around them ignored. parse_int takes an optional sign and decimal
// digits and saturates; parse_real also takes "1e1", "inf" and "nan".
std::optional<int64_t> parse_int(std::string_view text);
std::optional<double> parse_real(std::string_view text);

std::string escape_html(std::string_view text);  // & < > " '
std::string percent_encode(std::string_view text,
                           std::string_view keep = "");  // keeps A-Za-z0-9_.~-
std::string percent_decode(std::string_view text, bool plus_is_blank = false);  // bad escapes stay
std::string base64(std::string_view bytes);
std::string base64url(std::string_view bytes);                  // without padding
std::optional<std::string> unbase64url(std::string_view text);  // padding optional
std::optional<std::string> unbase64(std::string_view text);
std::string hex(std::string_view bytes);  // lower case

// Fills {name} placeholders in one pass, so a value that holds braces stays as it is. Names without
// a value stay too.
std::string fill(std::string_view text,
                 const std::vector<std::pair<std::string_view, std::string>>& values);

// One argument of `format`: any number, text, JSON value or exception.
class FormatValue {
  public:
    FormatValue(const char* text) : value_(text ? json(text) : json(nullptr)) {}
    FormatValue(std::string_view text) : value_(json(boost::json::string_view(text))) {}
    FormatValue(const std::string& text) : FormatValue(std::string_view(text)) {}
    FormatValue(const boost::json::string& text) : value_(text) {}
    FormatValue(const json& value) : value_(value) {}
    FormatValue(const std::exception& error) : FormatValue(error.what()) {}
    FormatValue(char letter) : FormatValue(std::string_view(&letter, 1)) {}
    template <class T>
    requires std::is_arithmetic_v<T> FormatValue(T number) : value_(number) {}
    const json& value() const { return value_; }

  private:
    json value_;
};

// printf patterns for log lines and flashed texts: %s takes any value, %r quotes it, %d, %x, %f, %g
// and %e take numbers with the usual flags, width and precision, %% is a percent sign. A value that
// doesn't fit its directive, or is missing, is written as it is; nothing throws.
std::string format_values(std::string_view pattern, const std::vector<FormatValue>& values);

template <class... Values>
std::string format(std::string_view pattern, const Values&... values) {
    return format_values(pattern, {FormatValue(values)...});
}

}  // namespace zarn
