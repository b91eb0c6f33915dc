/*
 * Handlers of the update page, which answer from the settings, the session and the installer's
 * progress record. None of them waits for an installation: one starts it in the background, and
 * another reports how far it is.
 */
#include "update/pages.h"

#include "accounts/users.h"
#include "core/constants.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/log.h"
#include "platform/router.h"
#include "update/installer.h"
#include "web/pages.h"

namespace zarn::update {

Response update_page() {
    if (!accounts::is_admin()) return redirect(url_for("index"));
    return web::update_page();
}

Response update_skip() {
    // A mandatory release can't be put off: nothing is stored, and the redirect comes all the
    // same.
    if (update_available() && !update_mandatory())
        session().set("upd_skip", json(CONFIG.text("update_latest")));
    return redirect(url_for("index"));
}

Response update_apply() {
    if (!update_available())
        return json_response({{"ok", false}, {"error", "no update available"}}, 400);
    log_warning("self-update requested by %s", session().text("user"));
    // Does nothing when a run is already under way; the answer is then the same.
    start_self_update();
    return json_response({{"ok", true}});
}

Response update_status() {
    // One copy, taken under the lock, so that state, step and percentage belong together.
    const Progress now = update_progress();
    return json_response({{"state", now.state},
                          {"step", now.step},
                          {"error", now.error},
                          {"pct", now.pct},
                          {"target", now.target},
                          {"available", update_available()},
                          {"version", APP_VERSION}});
}

}  // namespace zarn::update
