#include "core/texts.h"

#include <algorithm>
#include <stdexcept>

#include "core/embedded.h"
#include "core/settings.h"
#include "platform/http.h"
#include "platform/json.h"
#include "platform/strict.h"
#include "platform/text.h"

namespace zarn {
namespace {

const json& entry_of(std::string_view key) {
    static const json catalogue = parse_json(embedded("core/catalogue.json"));
    return member(catalogue, key);
}

std::string stored_language(const std::string& user) {
    const auto settings = CONFIG.snapshot();
    const std::string code = text_of(member(member(member(*settings, "web_users"), user), "lang"));
    return is_language(code) ? code : "";
}

}  // namespace

bool is_language(std::string_view code) {
    return std::any_of(std::begin(LANGS), std::end(LANGS),
                       [&](const auto& language) { return language.first == code; });
}

std::string t_in(std::string_view key, std::string_view lang) {
    const json& entry = entry_of(key);
    for (std::string_view language : {lang, std::string_view("en")})
        if (std::string text = text_of(member(entry, language)); !text.empty()) return text;
    if (STRICT) throw std::logic_error(format("there is no text %r", key));
    return std::string(key);
}

std::string t(std::string_view key) {
    return t_in(key, current_lang());
}

bool has_text(std::string_view key) {
    return entry_of(key).is_object();
}

// A page asks for hundreds of texts: the request remembers the answer.
std::string current_lang() {
    std::string& code = request().language;
    if (code.empty()) code = stored_language(session().text("user"));
    if (code.empty()) code = request().cookie("lang");
    if (!is_language(code)) code = "en";
    return code;
}

std::string user_lang(const std::string& user) {
    const std::string code = stored_language(user);
    return code.empty() ? "en" : code;
}

}  // namespace zarn
