#include "files/sent_paths.h"

#include "platform/files.h"
#include "storage/datastores.h"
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
    std::string path = sent_path(field);
    try {
        path = storage::safe_subpath(path);
    } catch (const ValueError&) {
        fail(400);
    }
    if (!exists(path)) storage::require_disk(path);
    return path;
}

}  // namespace zarn::files
