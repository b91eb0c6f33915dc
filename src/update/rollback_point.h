// The release that ran before an update waits beside the program folder, under its name and ".bak",
// until the new one has proved itself. Until then a marker in the data directory tells the watchdog
// how to take the update back: {old, new, version, ts}.
#pragma once

#include <string>

namespace zarn::update {

// Exchanges the program folder for a new one in a single step. At every moment a whole program is
// in place, and from the first one on the watchdog can take the new one back. Throws, with the old
// program in place, when that isn't possible.
void install_release(const std::string& folder, const std::string& version);

// First boot step. After an update it keeps the former release until the boot repairs are through,
// or for half an hour.
void update_finalize_boot();

// Lets go of the former release once this panel answers requests. Does nothing without an update of
// this version that waits for it.
void finalize_update();

}  // namespace zarn::update
