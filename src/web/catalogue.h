// Every interface text in English and Romanian, by message key. The texts are in catalogue.json and
// are part of the program; they carry placeholders such as "{n}", which the caller fills.
#pragma once

#include <string>
#include <string_view>

namespace zarn::web {

// The text in that language, else in English, else the key itself.
std::string text_in(std::string_view key, std::string_view lang);
bool has_text(std::string_view key);

}  // namespace zarn::web
