// The line icons of navigation and buttons, 24 by 24, in the colour of the text around them.
#include "web/icons.h"

#include "core/embedded.h"
#include "platform/json.h"

namespace zarn::web {

std::string icon(std::string_view name) {
    static const json& drawings = *new json(parse_json(embedded("web/icons.json")));
    const std::string drawing = text_of(member(drawings, name));
    if (drawing.empty()) return "";
    return "<svg viewBox=\"0 0 24 24\" width=\"19\" height=\"19\" fill=\"none\" "
           "stroke=\"currentColor\" stroke-width=\"1.9\" stroke-linecap=\"round\" "
           "stroke-linejoin=\"round\" style=\"flex:none\">" +
           drawing + "</svg>";
}

}  // namespace zarn::web
