// Places that a form or a link names by token, as the pages show them.
#pragma once

#include <string>
#include <string_view>

namespace zarn::files {

// Relative to the user's top folder. What can't be read is a bad request.
std::string sent_path(std::string_view field);
// The real path, if the user may touch it.
std::string sent_place(std::string_view field);
// The same for a link, whose address holds the path itself wherever that is text.
std::string linked_place(const std::string& subpath);

}  // namespace zarn::files
