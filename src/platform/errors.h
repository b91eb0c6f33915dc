// The ways in which work fails. Anything else that is thrown is a bug: it is logged and answered
// 500.
#pragma once

#include <stdexcept>
#include <string>

namespace zarn {

// Refused input. The text is short English that a caller may show to the person who sent it.
struct ValueError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A refusal of the operating system: "[Errno 2] No such file or directory: 'date'".
struct OsError : std::runtime_error {
    explicit OsError(int code, const std::string& path = "");
    int code;
    std::string reason() const;  // "No such file or directory"
};

// Throws the OsError of the current errno.
[[noreturn]] void throw_errno(const std::string& path = "");

struct TimeoutError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

}  // namespace zarn
