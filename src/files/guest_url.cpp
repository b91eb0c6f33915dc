#include "files/guest_url.h"

#include "accounts/links.h"
#include "host/public_dl.h"
#include "platform/text.h"

namespace zarn::files {

std::string guest_url(const std::string& endpoint, const Values& values) {
    const std::string url = accounts::ext_url(endpoint, values);
    const size_t scheme = url.find("://");
    if (!host::public_dl_enabled() || scheme == url.npos) return url;

    const size_t begin = scheme + 3, end = std::min(url.find_first_of("/?#", begin), url.size());
    std::string host = url.substr(begin, end - begin);
    host.erase(0, host.rfind('@') + 1);
    const size_t port = host.rfind(':');
    if (port != host.npos && host.find(']', port) == host.npos) host.resize(port);
    return format("https://%s:%d%s", lower(host), host::public_dl_port(), url.substr(end));
}

}  // namespace zarn::files
