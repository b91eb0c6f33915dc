// Root's way back in, for a box that lets nobody in: "zarnstorage-rescue" on its command line.
//
// One program at a time may change the settings. While the panel has them, the command asks it, over
// a socket that only root can open; else it does the same work itself.
#pragma once

#include <string>
#include <vector>

namespace zarn::admin {

// The command, from its arguments to its exit status.
int rescue(const std::vector<std::string>& arguments);

void take_rescue_calls();  // boot step of the panel

}  // namespace zarn::admin
