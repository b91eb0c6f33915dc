#include "core/constants.h"
#include "core/release.h"
#include "core/texts.h"
#include "platform/http.h"
#include "platform/text.h"
#include "settings/settings_page.h"
#include "update/checker.h"

namespace zarn::settings {
namespace {

json_object update_values() {
    constexpr int WORTH_A_WARNING = 3;
    const int days = update::update_check_stale_days().value_or(0);
    return {{"stale", days >= WORTH_A_WARNING
                          ? json(fill(t("upd_stale_warn"), {{"n", std::to_string(days)}}))
                          : json(nullptr)}};
}

void check_for_update() {
    if (UPDATE_DISABLED) throw ValueError(t("upd_check_disabled"));
    if (!update::update_check(true)) throw ValueError(t("upd_check_failed"));
    // Whoever put this release off asks for it now: any page leads to it from here.
    if (update_available()) return session().remove("upd_skip");
    flash(fill(t("upd_check_uptodate"), {{"v", APP_VERSION}}));
}

}  // namespace

const Card cards::update{
    .icon = "refresh",
    .title = "upd_check_title",
    .values = update_values,
    .forms = {{"check_update", check_for_update}},
};

}  // namespace zarn::settings
