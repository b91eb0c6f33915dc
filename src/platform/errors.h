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
// Does the work. When that is refused, these words come before the reason: "iptables: it is busy".
template <class Work>
auto prefix_refusal(const std::string& words, Work work) {
    try {
        return work();
    } catch (const ValueError& error) {
        throw ValueError(words + error.what());
    }
}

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
