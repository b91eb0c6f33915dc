// Places that a form names by token, as the pages show them.
#pragma once

#include <string>
#include <string_view>

namespace zarn::files {

// Relative to the user's top folder. What can't be read is a bad request.
std::string sent_path(std::string_view field);
// The real path, if the user may touch it.
std::string sent_place(std::string_view field);

}  // namespace zarn::files
