#include "core/embedded.h"

#include "platform/errors.h"

// Triples of name, text and end of the text, made by the build; a null name ends them.
extern "C" const char* const zarn_embedded_files[];

namespace zarn {

const std::vector<EmbeddedFile>& embedded_files() {
    static const auto files = [] {
        std::vector<EmbeddedFile> all;
        for (auto entry = zarn_embedded_files; *entry; entry += 3)
            all.push_back({entry[0], {entry[1], size_t(entry[2] - entry[1])}});
        return all;
    }();
    return files;
}

std::string_view embedded(std::string_view name) {
    for (auto& file : embedded_files())
        if (file.name == name) return file.text;
    throw ValueError("no such part of the program: " + std::string(name));
}

}  // namespace zarn
