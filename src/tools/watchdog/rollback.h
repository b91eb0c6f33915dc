// Takes back an update that doesn't run.
#pragma once

#include "platform/json.h"

namespace zarn {

// `marker` is what the panel wrote into `marker_file` when it installed the update: `new` is its
// install folder, `old` the same path with ".bak", where the build from before waits. That build
// returns, the broken one is kept under ".failed", the marker goes and the service restarts. False,
// and logged, when the install folder stays as it was.
bool rollback(const json& marker, const std::string& marker_file);

}  // namespace zarn
