#include "core/settings.h"
#include "core/show.h"
#include "core/texts.h"
#include "files/download_links.h"
#include "files/upload_links.h"
#include "host/public_dl.h"
#include "platform/fetch.h"
#include "platform/log.h"
#include "platform/text.h"
#include "settings/settings_page.h"

namespace zarn::settings {
namespace {

json_object download_link_values() {
    return {{"hours", files::dl_hours_display()}};
}

void save_download_links() {
    constexpr Setting HOURS = "dl_link_hours";
    const double hours = parse_real(sent("hours")).value_or(0);
    if (hours != HOURS->within(hours))
        throw ValueError(format("%s: %g–%g.", t("dl_settings_hours"), HOURS->least, HOURS->most));
    save_config({{HOURS, shown_number(hours)}});
    flash(t("dl_settings_saved"));
}

json_object public_port_values() {
    return {{"on", host::public_dl_enabled()},
            {"port", host::public_dl_port()},
            {"uploads_on", files::upload_links_enabled()},
            {"hours", files::upload_link_hours_default()}};
}

void save_public_port() {
    const bool on = ticked("public_dl_enable");
    std::string typed = sent("public_dl_port");
    if (typed.empty()) typed = std::to_string(host::public_dl_port());
    const int port = on ? host::free_public_port(typed) : 0;
    prefix_refusal("Could not apply the public link port: ",
                   [&] { on ? host::open_public_dl(port) : host::close_public_dl(); });
    flash(
        format("Public link port %s on :%d.", on ? "ENABLED" : "disabled", host::public_dl_port()));
    log_warning("public-dl port %s on :%d by %s", on ? "enabled" : "disabled",
                host::public_dl_port(), session().text("user"));
}

void save_upload_links() {
    const double hours = sent_number("upload_link_hours");
    const bool on = ticked("upload_links_enable");
    save_config({{"upload_links_enabled", on}, {"upload_link_hours", shown_number(hours)}});
    flash(format("Upload links %s (default %s h).", on ? "ENABLED" : "disabled",
                 dump_json(files::upload_link_hours_default())));

    if (!on || host::public_dl_enabled()) return;
    prefix_refusal(
        "Upload links are on, but the public link port could not be opened automatically: ",
        [] { host::open_public_dl(); });
    flash(format("Public link port turned on automatically on :%d.", host::public_dl_port()));
    log_warning("public-dl port auto-enabled on :%d by %s (upload links)", host::public_dl_port(),
                session().text("user"));
}

json_object public_address_values() {
    return {{"public_url", CONFIG.text("public_url")}};
}

void save_public_address() {
    std::string address = sent("public_url");
    while (address.ends_with('/')) address.pop_back();
    if (!address.empty()) {
        const auto parts = parse_url(address);
        if (!parts || parts->scheme != "https") throw ValueError(t("pub_bad"));
    }
    save_config({{"public_url", address.empty() ? json() : json(address)}});
    flash(t("pub_saved"));
}

}  // namespace

const Card cards::downloads{
    .icon = "link",
    .title = "dl_settings_title",
    .values = download_link_values,
    .forms = {{"dllink", save_download_links}},
};
const Card cards::public_port{
    .icon = "lock",
    .title = "pub_port_title",
    .also = {"ul_feat_title"},
    .values = public_port_values,
    .forms = {{"public_dl", save_public_port}, {"upload_links", save_upload_links}},
};
const Card cards::public_address{
    .icon = "link",
    .title = "pub_title",
    .values = public_address_values,
    .forms = {{"publicurl", save_public_address}},
};

}  // namespace zarn::settings
