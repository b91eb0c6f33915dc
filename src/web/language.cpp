#include "web/language.h"

#include "accounts/users.h"
#include "core/texts.h"
#include "platform/router.h"
#include "web/csrf.h"
#include "web/guards.h"

namespace zarn::web {
namespace {

constexpr int64_t ONE_YEAR = 31536000;

}  // namespace

Response set_lang(const std::string& asked) {
    require_get_csrf();
    const std::string code = is_language(asked) ? asked : "en";
    if (const std::string user = session().text("user"); !user.empty())
        accounts::change_user(user, [&](json_object& record) { record["lang"] = code; });
    Response response = redirect(page_before());
    set_cookie(response, "lang", code, {.max_age = ONE_YEAR});
    return response;
}

}  // namespace zarn::web
