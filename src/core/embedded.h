// Data files that are part of the program: page templates, their scripts, the catalogue.
#pragma once

#include <string_view>
#include <vector>

namespace zarn {

struct EmbeddedFile {
    std::string_view name;  // path below src/: "web/templates/BASE.html"
    std::string_view text;
};
const std::vector<EmbeddedFile>& embedded_files();
std::string_view embedded(std::string_view name);  // ValueError for a file that isn't there

}  // namespace zarn
