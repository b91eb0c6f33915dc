#include "core/this_host.h"

#include "platform/files.h"
#include "platform/text.h"

namespace zarn {

std::string this_host() {
    constexpr const char* ID = "/etc/machine-id";
    return exists(ID) ? trim(read_file(ID)) : "";
}

}  // namespace zarn
