#include <algorithm>
#include <mutex>

#include "core/constants.h"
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

// A form that is sent twice would find its own port in use.
std::mutex& changing_port() {
    static std::mutex& lock = *new std::mutex;
    return lock;
}

void store_port(bool on, const json& port) {
    CONFIG.update([&](json_object& all) {
        all["public_dl_enabled"] = on;
        remove_member(all, "public_dl_port");
        if (!port.is_null()) all["public_dl_port"] = port;
    });
    save_config();
}

// Changes settings and host together, or says why neither has changed.
std::string change_port(bool on, const json& port) {
    const bool was_on = host::public_dl_enabled();
    const json former = CONFIG.get("public_dl_port");
    store_port(on, port);
    try {
        host::apply_public_dl();
        return "";
    } catch (const std::runtime_error& error) {
        store_port(was_on, former);
        try {
            host::apply_public_dl();  // it may have come half the way
        } catch (const std::runtime_error& again) {
            log_warning("public-dl: the former settings don't apply either: %s", again);
        }
        return error.what();
    }
}

json_object download_link_values() {
    return {{"hours", files::dl_hours_display()}};
}

void save_download_links() {
    constexpr Setting HOURS = "dl_link_hours";
    const double hours = parse_real(sent("hours")).value_or(0);
    if (hours != HOURS->within(hours))
        return flash(format("%s: %g–%g.", t("dl_settings_hours"), HOURS->least, HOURS->most),
                     "err");
    CONFIG.set(HOURS, shown_number(hours));
    save_config();
    flash(t("dl_settings_saved"));
}

json_object public_port_values() {
    return {{"on", host::public_dl_enabled()},
            {"port", host::public_dl_port()},
            {"uploads_on", files::upload_links_enabled()},
            {"hours", files::upload_link_hours_default()}};
}

void save_public_port() {
    std::lock_guard guard(changing_port());
    const bool on = ticked("public_dl_enable");
    std::string typed = sent("public_dl_port");
    if (typed.empty()) typed = std::to_string(host::public_dl_port());
    if (on && !(host::public_dl_enabled() && parse_int(typed) == host::public_dl_port()))
        if (const std::string error = host::public_dl_port_error(typed); !error.empty())
            return flash(format("Port not allowed: %s.", error), "err");
    // When it is switched off, the port is kept for the next time.
    const json port = on ? json(*parse_int(typed)) : CONFIG.get("public_dl_port");
    if (const std::string error = change_port(on, port); !error.empty())
        return flash("Could not apply the public link port: " + error, "err");
    flash(
        format("Public link port %s on :%d.", on ? "ENABLED" : "disabled", host::public_dl_port()));
    log_warning("public-dl port %s on :%d by %s", on ? "enabled" : "disabled",
                host::public_dl_port(), session().text("user"));
}

void save_upload_links() {
    const double hours = sent_number("upload_link_hours");
    const bool on = ticked("upload_links_enable");
    CONFIG.update([&](json_object& all) {
        all["upload_links_enabled"] = on;
        all["upload_link_hours"] = shown_number(hours);
    });
    save_config();
    flash(format("Upload links %s (default %s h).", on ? "ENABLED" : "disabled",
                 dump_json(files::upload_link_hours_default())));

    std::lock_guard guard(changing_port());
    if (!on || host::public_dl_enabled()) return;
    if (const std::string error = change_port(true, CONFIG.get("public_dl_port")); !error.empty())
        return flash(
            "Upload links are on, but the public link port could not be opened "
            "automatically: " +
                error,
            "err");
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

}  // namespace

const Card cards::downloads{
    .icon = "link",
    .title = "dl_settings_title",
    .values = download_link_values,
    .forms = {{"dllink", save_download_links}},
};
const Card cards::public_port{
    .icon = "lock",
    .title = "Public temp-link port",  // the same in every language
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
