#include "accounts/links.h"
#include "core/settings.h"
#include "core/texts.h"
#include "media/streaming.h"
#include "settings/settings_page.h"

namespace zarn::settings {

json_object cast_values() {
    return {{"id", CONFIG.text("cast_app_id")}, {"receiver", accounts::ext_url("cast_receiver")}};
}

void save_cast() {
    CONFIG.set("cast_app_id", json(sent("cast_app_id")));
    save_config();
    flash("Cast settings saved.");
}

json_object streaming_values() {
    return {{"on", media::streaming_enabled()}};
}

void save_streaming() {
    const bool on = ticked("streaming_enable");
    CONFIG.set("streaming_enabled", on);
    save_config();
    flash(t(on ? "stream_feat_on" : "stream_feat_off"));
}

}  // namespace zarn::settings
