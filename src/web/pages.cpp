#include "web/pages.h"
#include "accounts/users.h"

#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/router.h"
#include "web/csrf.h"
#include "web/globals.h"
#include "web/guards.h"
#include "web/hooks.h"

namespace zarn::web {
namespace {

bool update_gate_active() {
    return accounts::is_admin() && !waives(request(), OWES_UPDATE) && !update_gate_deferred() &&
           update_mandatory();
}

}  // namespace

Response update_page(int status) {
    return plain_page("UPDATE_PAGE",
                      {{"cur", APP_VERSION},
                       {"new", CONFIG.text("update_latest")},
                       {"notes", CONFIG.text("update_notes")},
                       {"avail", update_available()},
                       {"mand", update_mandatory()},
                       {"tried", update_tried()},
                       {"csrf", csrf_token()}},
                      status);
}

Response page(const std::string& name, json_object values, int status) {
    return update_gate_active() ? update_page(status) : plain_page(name, std::move(values), status);
}

Response plain_page(const std::string& name, json_object values, int status) {
    return Response(render("BASE", {{"body", render(name, std::move(values))}}), status);
}

Response guest_page(const std::string& name, json_object values, int status) {
    return Response(render("GUEST", {{"body", render(name, std::move(values))}}), status);
}

}  // namespace zarn::web
