// English or Romanian: a signed-in user's own choice, else the browser's cookie, else English.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "platform/http.h"

namespace zarn::web {

inline constexpr std::pair<std::string_view, std::string_view> LANGS[] = {{"en", "English"},
                                                                          {"ro", "Română"}};

std::string current_lang();                      // of the current request; needs one
std::string user_lang(const std::string& user);  // of mails: stored for that user, else "en"

// The text of a catalogue key, or the key itself when there is none. Placeholders are the caller's
// to fill(). `t` needs a request, `t_in` doesn't.
std::string t(std::string_view key);
std::string t_in(std::string_view key, std::string_view lang);

Response set_lang(const std::string& code);  // GET /lang/<code>

}  // namespace zarn::web
