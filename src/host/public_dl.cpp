#include "host/public_dl.h"

#include "core/settings.h"
#include "platform/text.h"

namespace zarn::host {

bool public_dl_enabled() {
    return CONFIG.on("public_dl_enabled");
}

int public_dl_port() {
    const json stored = CONFIG.get("public_dl_port");
    const int64_t port =
        stored.is_string() ? parse_int(stored.get_string()).value_or(0) : int_of(stored);
    return port >= 1 && port <= 65535 ? int(port) : 8444;
}

}  // namespace zarn::host
