#include "platform/errors.h"

#include <cerrno>
#include <cstring>

namespace zarn {

OsError::OsError(int code, const std::string& path)
    : std::runtime_error("[Errno " + std::to_string(code) + "] " + std::strerror(code) +
                         (path.empty() ? "" : ": '" + path + "'")),
      code(code) {}

std::string OsError::reason() const {
    return std::strerror(code);
}

void throw_errno(const std::string& path) {
    throw OsError(errno, path);
}

}  // namespace zarn
