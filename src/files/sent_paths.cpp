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

}  // namespace zarn::files
