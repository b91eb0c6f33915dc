#include "core/constants.h"
#include "core/settings.h"
#include "core/texts.h"
#include "files/download_links.h"
#include "files/hours.h"
#include "files/upload_links.h"
#include "platform/fetch.h"
#include "platform/text.h"
#include "settings/settings_page.h"

namespace zarn::settings {

json_object download_link_values() {
    return {{"hours", files::dl_hours_display()}};
}

void save_download_links() {
    const double hours = parse_real(sent("hours")).value_or(0);
    if (!(hours >= 1 && hours <= 8760)) return flash(t("dl_settings_hours") + ": 1–8760.", "err");
    CONFIG.set("dl_link_hours", files::shown_hours(hours));
    save_config();
    flash(t("dl_settings_saved"));
}

json_object upload_link_values() {
    return {{"on", files::upload_links_enabled()}, {"hours", files::upload_link_hours_default()}};
}

void save_upload_links() {
    double hours = parse_real(sent("upload_link_hours")).value_or(UPLOAD_HOURS_DEFAULT);
    if (!std::isfinite(hours)) hours = UPLOAD_HOURS_DEFAULT;
    hours = std::clamp<double>(hours, 1, UPLOAD_LINK_MAX_HOURS);
    CONFIG.update([&](json_object& all) {
        all["upload_links_enabled"] = ticked("upload_links_enable");
        all["upload_link_hours"] = files::shown_hours(hours);
    });
    save_config();
    flash(format("Upload links %s (default %s h).",
                 files::upload_links_enabled() ? "ENABLED" : "disabled",
                 dump_json(files::upload_link_hours_default())));
}

json_object public_address_values() {
    return {{"public_url", CONFIG.text("public_url")}};
}

void save_public_address() {
    std::string address = sent("public_url");
    while (address.ends_with('/')) address.pop_back();
    if (!address.empty()) {
        const auto parts = parse_url(address);
        if (!parts || parts->scheme != "https" || parts->host.empty())
            return flash(t("pub_bad"), "err");
    }
    CONFIG.update([&](json_object& all) {
        if (address.empty())
            remove_member(all, "public_url");
        else
            all["public_url"] = json(address);
    });
    save_config();
    flash(t("pub_saved"));
}

}  // namespace zarn::settings
