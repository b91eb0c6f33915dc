// Settings can be put back on another machine than the one that wrote them. What they say of their host
// isn't true there.
#pragma once

#include <string>

namespace zarn {

std::string this_host();  // its id; "" where it has none

}  // namespace zarn
