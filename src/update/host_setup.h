// What a release needs on the host beside its own folder: deploy/set-up-host lists it. A package's
// installation puts it there; after an update from the network the panel does.
#pragma once

#include <string>

namespace zarn::update {

// The Debian packages that the release in a folder needs, and this host lacks. False, and logged, when
// some can't be had.
bool install_packages(const std::string& release);

// All the rest, too, once an update has come into place for good. What can't be done now, perhaps without
// the network, is tried again at the next start.
void set_up_host();

}  // namespace zarn::update
