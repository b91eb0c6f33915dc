#include "accounts/links.h"
#include "core/settings.h"
#include "core/texts.h"
#include "media/streaming.h"
#include "settings/settings_page.h"

namespace zarn::settings {
namespace {

json_object cast_values() {
    return {{"id", CONFIG.text("cast_app_id")}, {"receiver", accounts::ext_url("cast_receiver")}};
}

void save_cast() {
    save_config({{"cast_app_id", json(sent("cast_app_id"))}});
    flash("Cast settings saved.");
}

json_object streaming_values() {
    return {{"on", media::streaming_enabled()}};
}

void save_streaming() {
    const bool on = ticked("streaming_enable");
    save_config({{"streaming_enabled", on}});
    flash(t(on ? "stream_feat_on" : "stream_feat_off"));
}

}  // namespace

const Card cards::cast{
    .icon = "tv",
    .title = "cast_receiver",
    .values = cast_values,
    .forms = {{"cast", save_cast}},
};
const Card cards::streaming{
    .icon = "tv",
    .title = "stream_feat_title",
    .values = streaming_values,
    .forms = {{"streaming_feat", save_streaming}},
};

}  // namespace zarn::settings
