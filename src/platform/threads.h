// Background threads end with the process; whatever escapes one is logged with its name.
#pragma once

#include <functional>
#include <string>

namespace zarn {

void start_thread(const std::string& name, std::function<void()> work);

}  // namespace zarn
