#include "platform/errors.h"

#include <cerrno>
#include <cstring>

namespace zarn {

OsError::OsError(int code, const std::string& path)
    : std::runtime_error("[Errno " + std::to_string(code) + "] " + std::strerror(code) +
                         (path.empty() ? "" : ": '" + path + "'")),
      code(code) {}

// People read these where something couldn't be saved; the system's own words are for programmers.
std::string OsError::reason() const {
    if (code == ENOSPC || code == EDQUOT) return "The disk is full";
    if (code == ENOMEDIUM) return "Its disk is missing";
    return std::strerror(code);
}

void throw_errno(const std::string& path) {
    throw OsError(errno, path);
}

}  // namespace zarn
