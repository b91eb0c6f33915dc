#include "files/sent_paths.h"

#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "web/forms.h"

namespace zarn::files {

std::string sent_path(std::string_view field) {
    try {
        return storage::detok(web::sent(field));
    } catch (const ValueError&) {
        fail(400);
    }
}

std::string sent_place(std::string_view field) {
    try {
        return storage::safe_entry(sent_path(field));
    } catch (const ValueError&) {
        fail(400);
    }
}

std::string linked_place(const std::string& subpath) {
    const std::string token = request().query.get("t");
    try {
        return storage::safe_subpath(token.empty() ? subpath : storage::detok(token));
    } catch (const ValueError&) {
        fail(404);
    }
}

}  // namespace zarn::files
