// The switches of the job scheduler.
#pragma once

#include <optional>

#include "platform/http.h"

namespace zarn::scheduler {

bool scheduler_enabled();
std::optional<Response> scheduler_gate();  // 404 while the feature is off

}  // namespace zarn::scheduler
