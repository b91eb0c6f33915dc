#include "web/globals.h"

#include "accounts/users.h"
#include "accounts/validate.h"
#include "core/constants.h"
#include "core/embedded.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/http.h"
#include "platform/router.h"
#include "platform/strict.h"
#include "platform/templates.h"
#include "platform/text.h"
#include "web/csrf.h"
#include "web/icons.h"
#include "web/sessions.h"

namespace zarn::web {
namespace {

constexpr const char* LOGO =
    "<img src=\"/static/logo_icon.png\" alt=\"ZarnStorage\" height=\"30\""
    " style=\"vertical-align:middle;flex:none\">";

Templates& templates() {
    static Templates& all = *new Templates(STRICT);
    return all;
}

std::string my_email() {
    return text_of(accounts::user_value(session().text("user"), "email"));
}

json languages() {
    json_object all;
    for (const auto& [code, name] : LANGS) all[code] = name;
    return all;
}

// url_for('dl', token=..., page=2); a value that is null counts as not given.
json template_url_for(const json_array& arguments, const json_object& named) {
    Values values;
    for (const auto& [name, value] : named)
        if (!value.is_null()) values.add(name, format("%s", value));
    return json(url_for(text_of(arguments.at(0)), values));
}

// Texts alone, or pairs of category and text.
json get_flashed_messages(const json_array& arguments, const json_object& named) {
    const bool with_categories =
        truthy(arguments.empty() ? member(named, "with_categories") : arguments[0]);
    json_array messages;
    for (const auto& [category, text] : session().take_flashes())
        messages.push_back(with_categories ? json{category, text} : json(text));
    return messages;
}

// A form asks still_shows() about it when it is sent.
json shows(const json_array& arguments, const json_object&) {
    return json(format(R"(<input type="hidden" name="shown" value="%s">)",
                       escape_html(format("%s", arguments.at(0)))));
}

template <class Result>
TemplateFunction plain(Result (*function)()) {
    return [function](const json_array&, const json_object&) { return json(function()); };
}

TemplateFunction lookup(std::string (*function)(std::string_view)) {
    return [function](const json_array& arguments, const json_object&) {
        return json(function(text_of(arguments.at(0))));
    };
}

// For a field in which people type that setting.
std::string bounds(std::string_view key) {
    for (const SettingInfo& setting : SETTINGS)
        if (setting.key == key) return format(R"(min="%g" max="%g")", setting.least, setting.most);
    throw ValueError(format("no setting %r", key));
}

void add_globals(Templates& to) {
    to.add_value("LOGO", LOGO);
    to.add_value("VERSION", APP_VERSION);
    to.add_function("is_admin", plain(accounts::is_admin));
    to.add_function("demo_mode", plain(demo_mode));
    to.add_value("DEFAULT_QUOTA_GB", DEFAULT_QUOTA_GB);
    to.add_value("MIN_PASSWORD_LEN", accounts::MIN_PASSWORD_LEN);
    to.add_function("csrf_token", plain(csrf_token));
    to.add_function("my_email", plain(my_email));
    to.add_function("session_timeout_on", plain(session_timeout_enabled));
    to.add_function("bounds", lookup(bounds));
    to.add_function("icon", lookup(icon), has_icon);
    to.add_function("t", lookup(t), has_text);
    to.add_function("current_lang", plain(current_lang));
    to.add_value("LANGS", languages());
    to.add_function("url_for", template_url_for, has_endpoint);
    to.add_function("shows", shows);
    to.add_function("get_flashed_messages", get_flashed_messages);
}

}  // namespace

void load_templates(const std::map<std::string, TemplateFunction>& of_features) {
    constexpr std::string_view FOLDER = "web/templates/";
    add_globals(templates());
    for (const auto& [name, function] : of_features) templates().add_function(name, function);
    for (const EmbeddedFile& file : embedded_files()) {
        if (!file.name.starts_with(FOLDER)) continue;
        std::string_view name = file.name.substr(FOLDER.size());
        if (name.ends_with(".html")) name.remove_suffix(5);
        templates().add_template(std::string(name), file.text);
    }
    templates().compile();
}

std::string render(std::string_view name, json_object values) {
    values["request"] = {{"endpoint", request().endpoint}};
    values["session"] = session().values();
    return templates().render(name, values);
}

}  // namespace zarn::web
