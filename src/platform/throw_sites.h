// Remembers where exceptions are thrown, for the log entries of those that nobody expected.
#pragma once

#include <string>

namespace zarn {

void trace_exceptions();  // once, at the start: log_exception tells the place from then on

// "open_file < browse" for an exception that is being handled; none before trace_exceptions().
extern std::string (*tell_place_of)(const void* exception);

}  // namespace zarn
