// A release's package on its way from the update server to a folder: a tar archive with what the
// program folder holds. It waits in a file without a name, so that nobody can exchange it between
// check and use, and a failed update leaves nothing behind.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/publish.h"
#include "update/manifest.h"

namespace zarn::update {

Spool download_package(const std::string& url, const std::function<void(uint64_t bytes)>& progress);

void check_digest(const Spool& package, const std::string& sha256);  // of what is on the disk

// Judges every member before it writes the first. Links, devices and names that lead out of
// `folder` refuse the whole package. Owners go by their names, since this host has given the
// numbers to other people; a name that it doesn't know becomes root.
void safe_extract(const Spool& package, const std::string& folder);

void sanity_new_dir(const std::string& folder);  // throws when the program isn't in there

}  // namespace zarn::update
