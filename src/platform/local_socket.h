// Sockets with a path, between programs of this host.
#pragma once

#include <string>

#include "platform/files.h"

namespace zarn {

Fd listen_at(const std::string& path);   // nobody but root can connect until the file is given away
Fd connect_to(const std::string& path);  // an OsError when nobody listens

}  // namespace zarn
