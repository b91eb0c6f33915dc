// The watchdog's own log, /var/log/zarn-watchdog.log: a dated line for everything that it does.
#pragma once

#include <string>

namespace zarn {

void logline(const std::string& message);  // a line that can't be written is lost

}  // namespace zarn
