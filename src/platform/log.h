// The log: one line a record, written whole to standard error and to a file that is rotated by
// size. Patterns are those of format(). Line breaks inside values are escaped, so that no outside
// text can forge a line.
#pragma once

#include "platform/text.h"

namespace zarn {

struct LogSetup {
    std::string name;  // stands in every line
    std::string file;  // "" for standard error alone; a file that can't be opened is done without
    uint64_t max_bytes = 100 << 20;
    int old_files = 3;
};
void open_log(const LogSetup& setup);
void set_logging(bool on);  // off silences everything, errors included
bool logging_on();

// One record. `detail` follows on lines of its own.
void write_log(const char* level, const std::string& message, const std::string& detail = "");

template <class... Values>
void log_info(std::string_view pattern, const Values&... values) {
    write_log("INFO", format(pattern, values...));
}
template <class... Values>
void log_warning(std::string_view pattern, const Values&... values) {
    write_log("WARNING", format(pattern, values...));
}
template <class... Values>
void log_error(std::string_view pattern, const Values&... values) {
    write_log("ERROR", format(pattern, values...));
}

// Inside a catch block: the message, then what was caught, on lines of their own.
std::string describe_exception();
template <class... Values>
void log_exception(std::string_view pattern, const Values&... values) {
    write_log("ERROR", format(pattern, values...), describe_exception());
}

}  // namespace zarn
