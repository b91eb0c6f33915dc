// Programs of the host, run from an argument vector, never through a shell.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"

namespace zarn {

struct RunOptions {
    std::string input = {};  // to standard input, then its end
    std::optional<std::chrono::milliseconds> timeout =
        {};                                       // then the whole process group is killed
    std::map<std::string, std::string> env = {};  // added to the panel's own
    std::string folder = {};                      // working directory
    // These get the outputs piece by piece, in place of the result.
    std::function<void(std::string_view)> on_out = {}, on_err = {};
    uid_t output_owner = 0;  // who may open /dev/stdout and /dev/stderr, besides root
};

struct RunResult {
    int status = 0;  // exit status, or minus the number of the signal that ended it
    std::string out;
    std::string err;  // both as text: bytes that aren't UTF-8 replaced, lines ended by "\n"
    bool ok() const { return status == 0; }
};

// The program is looked up on PATH. A program that can't be started is an OsError that names it; a
// time-out is a TimeoutError; a non-zero exit status is a result like any other.
RunResult run(const std::vector<std::string>& command, const RunOptions& options = {});

// The path that run() would start, or "" when PATH has no such program.
std::string find_program(const std::string& name);

}  // namespace zarn
