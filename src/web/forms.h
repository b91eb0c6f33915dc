// What the forms of the pages sent, and the answer that most of them get.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"
#include "platform/text.h"

namespace zarn::web {

inline std::string sent(std::string_view field) {  // without white space around it
    return trim(request().form().get(field));
}
inline bool ticked(std::string_view field) {
    return request().form().get(field) == "on";
}

// Whether the page of this form showed `now`, as it tells with {{ shows(...) }}: an old one must not
// change what has come since. Other programs send no such field, and mean what is there.
inline bool still_shows(std::string_view now) {
    const std::string shown = request().form().get("shown");
    return shown.empty() || shown == now;
}

// One message, and the page to show it on.
inline Response back(const std::string& to, const std::string& text,
                     const std::string& category = "err") {
    flash(text, category);
    return redirect(to);
}

}  // namespace zarn::web
