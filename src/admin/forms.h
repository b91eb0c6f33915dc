// What the form handlers of this room share.
#pragma once

#include <string>
#include <string_view>

#include "platform/http.h"
#include "platform/text.h"

namespace zarn::admin {

inline std::string field(std::string_view name) { return trim(request().form().get(name)); }

// One message, and the page to show it on.
inline Response back(const std::string& to, const std::string& text, const std::string& category = "err") {
    flash(text, category);
    return redirect(to);
}

}  // namespace zarn::admin
