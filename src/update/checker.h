// Looks for a newer release, once a day and whenever an administrator asks. What it finds is kept
// in the settings, where core/release.h reads it.
#pragma once

#include <optional>

#include "update/manifest.h"

namespace zarn::update {

// Asks the feed now, and keeps what it says. Throws what a person may be shown.
Manifest newest_release();

// False when updates are switched off or the feed couldn't be asked; true also when the last look
// is recent enough and `force` is not set.
bool update_check(bool force = false);

// For how many whole days checks have been failing; nothing while they succeed.
std::optional<int> update_check_stale_days();

void start_update_checker();

}  // namespace zarn::update
