#include "core/release.h"

#include "core/constants.h"
#include "core/settings.h"
#include "platform/text.h"

namespace zarn {
namespace {

// The digits of each part between dots; "6-rc1" reads as 61, no digits as 0.
std::vector<int64_t> ver_tuple(std::string_view version) {
    std::vector<int64_t> numbers;
    for (std::string part : split(version, ".")) {
        std::erase_if(part, [](char c) { return c < '0' || c > '9'; });
        numbers.push_back(parse_int(part).value_or(0));
    }
    return numbers;
}

}  // namespace

bool ver_newer(std::string_view a, std::string_view b) {
    return ver_tuple(a) > ver_tuple(b);
}

bool update_available() {
    return !UPDATE_DISABLED && CONFIG.on("update_url") && CONFIG.on("update_sha256") &&
           ver_newer(CONFIG.text("update_latest"), APP_VERSION);
}

bool update_mandatory() {
    return update_available() && CONFIG.on("update_mandatory") && !update_tried();
}

bool update_tried() {
    return update_available() && CONFIG.text("update_tried") == CONFIG.text("update_latest");
}

}  // namespace zarn
