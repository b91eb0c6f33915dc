// The release that waits, as the last check of the update feed found it.
#pragma once

#include <string_view>

namespace zarn {

bool ver_newer(std::string_view a, std::string_view b);  // "2.55.1" is newer than "2.55"
bool update_available();
bool update_mandatory();  // an available one that administrators can't put off
// It was installed here without success. Then it isn't mandatory any more: nobody could do anything
// on a host on which it can't be installed, such as making room for it.
bool update_tried();

}  // namespace zarn
