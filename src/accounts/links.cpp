#include "accounts/links.h"

#include <unistd.h>

#include "core/settings.h"
#include "platform/addresses.h"
#include "platform/fetch.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

std::string machine_name() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return lower(name);
}

}  // namespace

std::string base_for(const std::string& host, int port) {
    return format(host.find(':') == host.npos ? "https://%s:%d" : "https://[%s]:%d", host, port);
}

std::string public_base() {
    std::string base = CONFIG.text("public_url");
    while (base.ends_with('/')) base.pop_back();
    return base;
}

std::set<std::string> known_hosts() {
    std::set<std::string> hosts = global_ipv6_addrs();
    hosts.insert({lower(trim(CONFIG.text("le_domain"))), primary_ipv4()});
    if (const auto base = parse_url(public_base())) hosts.insert(base->host);
    if (const std::string name = machine_name(); name.find('.') != name.npos) hosts.insert(name);
    hosts.erase("");
    return hosts;
}

std::string fallback_base() {
    const std::string address = primary_ipv4();
    if (!address.empty()) return base_for(address);
    const auto others = global_ipv6_addrs();
    return base_for(others.empty() ? "127.0.0.1" : *others.begin());
}

std::string ext_url(const std::string& endpoint, const Values& values) {
    std::string base = public_base();
    if (base.empty()) {
        base = request().root_url();
        base.pop_back();
    }
    return base + url_for(endpoint, values);
}

std::string mail_url(const std::string& endpoint, const Values& values) {
    const std::string path = url_for(endpoint, values);
    if (const std::string base = public_base(); !base.empty()) return base + path;
    const std::string host = has_request() ? lower(request().host_name()) : "";
    if (!host.empty() && known_hosts().contains(host)) return base_for(host) + path;
    const std::string fallback = fallback_base();
    if (!host.empty())
        log_warning("mail_url: refusing unrecognised Host %r for %s — using %s instead", host,
                    endpoint, fallback);
    return fallback + path;
}

}  // namespace zarn::accounts
