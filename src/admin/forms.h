// What the form handlers of this room share.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "platform/http.h"
#include "platform/text.h"

namespace zarn::admin {

inline std::string field(std::string_view name) {
    return trim(request().form().get(name));
}

// One message, and the page to show it on.
inline Response back(const std::string& to, const std::string& text,
                     const std::string& category = "err") {
    flash(text, category);
    return redirect(to);
}

// A long list of accounts says no more than its start.
inline std::string first_six(std::vector<std::string> names) {
    names.resize(std::min<size_t>(names.size(), 6));
    return join(names, ", ");
}

}  // namespace zarn::admin
