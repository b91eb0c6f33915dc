#include "web/pages.h"
#include "accounts/users.h"

#include "core/constants.h"
#include "core/settings.h"
#include "routes.h"
#include "update/available.h"
#include "web/csrf.h"
#include "web/globals.h"
#include "web/guards.h"

namespace zarn::web {
namespace {

bool update_gate_active() {
    return accounts::is_admin() && !UPDATE_EXEMPT.contains(request().endpoint) &&
           !update_gate_deferred() && update::update_mandatory();
}

Response update_gate(int status) {
    return plain_page("UPDATE_PAGE",
                      {{"cur", APP_VERSION},
                       {"new", CONFIG.text("update_latest")},
                       {"notes", CONFIG.text("update_notes")},
                       {"avail", true},
                       {"mand", update::update_mandatory()},
                       {"csrf", csrf_token()}},
                      status);
}

}  // namespace

Response page(const std::string& name, json_object values, int status) {
    return update_gate_active() ? update_gate(status) : plain_page(name, std::move(values), status);
}

Response plain_page(const std::string& name, json_object values, int status) {
    return Response(render("BASE", {{"body", render(name, std::move(values))}}), status);
}

}  // namespace zarn::web
