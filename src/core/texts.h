// Every interface text in English and Romanian, by message key: catalogue.json, a part of the
// program. Texts carry placeholders such as "{n}", which the caller fills.
#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace zarn {

inline constexpr std::pair<std::string_view, std::string_view> LANGS[] = {{"en", "English"},
                                                                          {"ro", "Română"}};
bool is_language(std::string_view code);

// The text in that language, else in English, else the key itself.
std::string t_in(std::string_view key, std::string_view lang);
std::string t(std::string_view key);  // in the language of the current request; needs one
bool has_text(std::string_view key);

// A signed-in user's own choice, else the browser's cookie, else English.
std::string current_lang();
std::string user_lang(const std::string& user);  // for mails: stored for that user, else "en"

}  // namespace zarn
