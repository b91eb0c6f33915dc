#include "files/guest_url.h"

#include "accounts/links.h"
#include "host/public_dl.h"
#include "platform/fetch.h"

namespace zarn::files {

std::string guest_url(const std::string& endpoint, const Values& values) {
    const std::string url = accounts::ext_url(endpoint, values);
    const auto parts = parse_url(url);
    if (!host::public_dl_enabled() || !parts) return url;
    return accounts::base_for(parts->host, host::public_dl_port()) + parts->path;
}

}  // namespace zarn::files
