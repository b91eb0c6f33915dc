#include "web/language.h"

#include "accounts/users.h"
#include "platform/router.h"
#include "web/catalogue.h"
#include "web/csrf.h"

namespace zarn::web {
namespace {

constexpr int64_t ONE_YEAR = 31536000;

bool is_language(std::string_view code) {
    return std::any_of(std::begin(LANGS), std::end(LANGS),
                       [&](const auto& language) { return language.first == code; });
}

std::string stored_language(const std::string& user) {
    const std::string code = text_of(accounts::user_value(user, "lang"));
    return is_language(code) ? code : "";
}

// Only a page of our own is worth going back to.
std::string page_before() {
    const std::string referrer = request().headers.get("Referer");
    return referrer.starts_with(request().root_url()) ? referrer : url_for("index");
}

}  // namespace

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

std::string t(std::string_view key) {
    return t_in(key, current_lang());
}
std::string t_in(std::string_view key, std::string_view lang) {
    return text_in(key, lang);
}

Response set_lang(const std::string& asked) {
    if (!valid_get_csrf()) fail(400);
    const std::string code = is_language(asked) ? asked : "en";
    if (const std::string user = session().text("user"); !user.empty())
        accounts::change_user(user, [&](json_object& record) { record["lang"] = code; });
    Response response = redirect(page_before());
    set_cookie(response, "lang", code, {.max_age = ONE_YEAR});
    return response;
}

}  // namespace zarn::web
