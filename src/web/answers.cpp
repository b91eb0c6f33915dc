#include "web/answers.h"

namespace zarn::web {

Response told(bool ok, const std::string& msg, int status, const json_object& more) {
    json_object answer = {{"ok", ok}, {"msg", msg}};
    for (const auto& item : more) answer.insert(item);
    return json_response(answer, status ? status : ok ? 200 : 400);
}

Response refused(const std::string& error, int status) {
    return json_response({{"ok", false}, {"error", error}}, status);
}

}  // namespace zarn::web
