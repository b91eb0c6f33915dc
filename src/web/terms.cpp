#include "web/terms.h"

#include "core/embedded.h"
#include "platform/crypto.h"
#include "platform/text.h"

namespace zarn::web {

std::string_view terms_text(std::string_view lang) {
    return embedded(lang == "ro" ? "web/templates/TERMS_RO.html" : "web/templates/TERMS_EN.html");
}

const std::string& terms_version() {
    static const std::string version =
        hex(sha256(std::string(terms_text("en")) + std::string(terms_text("ro")))).substr(0, 12);
    return version;
}

}  // namespace zarn::web
