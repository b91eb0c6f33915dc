// The line icons of navigation and buttons, 24 by 24, in the colour of the text around them.
#include "web/icons.h"

#include "core/embedded.h"
#include "platform/json.h"

namespace zarn::web {

namespace {

std::string drawing_of(std::string_view name) {
    static const json& drawings = *new json(parse_json(embedded("web/icons.json")));
    return text_of(member(drawings, name));
}

}  // namespace

bool has_icon(std::string_view name) {
    return !drawing_of(name).empty();
}

std::string icon(std::string_view name) {
    const std::string drawing = drawing_of(name);
    if (drawing.empty()) return "";
    return "<svg viewBox=\"0 0 24 24\" width=\"19\" height=\"19\" fill=\"none\" "
           "stroke=\"currentColor\" stroke-width=\"1.9\" stroke-linecap=\"round\" "
           "stroke-linejoin=\"round\" style=\"flex:none\">" +
           drawing + "</svg>";
}

}  // namespace zarn::web
