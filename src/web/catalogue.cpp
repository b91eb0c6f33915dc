#include "web/catalogue.h"

#include "core/embedded.h"
#include "platform/json.h"

namespace zarn::web {
namespace {

const json& entry_of(std::string_view key) {
    static const json catalogue = parse_json(embedded("web/catalogue.json"));
    return member(catalogue, key);
}

}  // namespace

std::string text_in(std::string_view key, std::string_view lang) {
    const json& entry = entry_of(key);
    for (std::string_view language : {lang, std::string_view("en")})
        if (std::string text = text_of(member(entry, language)); !text.empty()) return text;
    return std::string(key);
}

bool has_text(std::string_view key) {
    return entry_of(key).is_object();
}

}  // namespace zarn::web
