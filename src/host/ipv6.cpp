#include "host/ipv6.h"

#include <net/if.h>

#include <algorithm>
#include <memory>

#include "core/settings.h"
#include "core/texts.h"
#include "host/address_forms.h"
#include "host/apache.h"
#include "host/network.h"
#include "host/privileged.h"
#include "platform/addresses.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr const char* HEADER =
    "# Managed by ZarnStorage (Settings -> Firewall). Do not edit by hand.\n";

// The kernel forgets them with IPv6. As commands of "ip", by then for the cards that are there.
const std::string ADDRESSES = std::string(NET_CONF) + ".ipv6";

void keep_addresses() {
    std::string commands;
    for (const FixedIpv6& fixed : fixed_ipv6())
        commands +=
            fixed.address.empty()
                ? format("route replace default via %s dev %s\n", fixed.gateway, fixed.iface)
                : format("addr replace %s dev %s\n", fixed.address, fixed.iface);
    if (commands.empty()) return;  // as at each start until it is switched on
    try {
        make_folders(parent_path(ADDRESSES));
        replace_file(ADDRESSES, commands);
    } catch (const OsError& error) {
        log_warning("ipv6: could not keep the addresses: %s", error);
    }
}

void give_addresses_back() {
    if (!exists(ADDRESSES)) return;
    try {
        run({"ip", "-6", "-force", "-batch", ADDRESSES}, {.timeout = std::chrono::seconds(10)});
        remove_file(ADDRESSES);
    } catch (const std::runtime_error& error) {
        log_warning("ipv6: could not give the addresses back: %s", error);
    }
}

// One for every interface: "all" alone doesn't reach those that come later.
std::vector<std::string> ipv6_keys() {
    std::vector<std::string> interfaces;
    const std::unique_ptr<struct if_nameindex, void (*)(struct if_nameindex*)> all(
        if_nameindex(), if_freenameindex);
    for (auto at = all.get(); at && at->if_name; at++) interfaces.push_back(at->if_name);
    if (interfaces.empty()) interfaces = {"lo"};
    std::ranges::sort(interfaces);
    interfaces.insert(interfaces.begin(), {"all", "default"});
    for (std::string& name : interfaces)
        name = "net.ipv6.conf." + replace_all(name, ".", "/") + ".disable_ipv6";
    return interfaces;
}

// For the next start of the host.
void write_files(bool enable, const std::vector<std::pair<std::string, std::string>>& values) {
    std::string settings = HEADER;
    for (const auto& [key, value] : values) settings += key + " = " + value + "\n";
    try {
        make_folders(parent_path(IPV6_SYSCTL));
        replace_file(IPV6_SYSCTL, settings);
    } catch (const OsError& error) {
        log_warning("ipv6: could not write %s: %s", IPV6_SYSCTL, error);
    }
    try {
        if (enable)
            remove_file(IPV6_MODPROBE);
        else if (is_folder(parent_path(IPV6_MODPROBE)))  // else nothing here loads modules
            replace_file(IPV6_MODPROBE, std::string(HEADER) + "options ipv6 disable=1\n");
    } catch (const OsError& error) {
        log_warning("ipv6: could not write %s: %s", IPV6_MODPROBE, error);
    }
}

}  // namespace

bool ipv6_enabled() {
    return CONFIG.has("ipv6_enabled") ? CONFIG.on("ipv6_enabled") : ipv6_stack_up();
}

bool ipv6_stack_up() {
    return !global_ipv6_addrs().empty();
}

void apply_ipv6_state() {
    const bool enable = ipv6_enabled();
    std::vector<std::pair<std::string, std::string>> values;
    for (const std::string& key : ipv6_keys()) values.emplace_back(key, enable ? "0" : "1");
    write_files(enable, values);
    try {
        if (!enable) keep_addresses();
        sysctl_set(values);
        if (enable) give_addresses_back();
        log_info("ipv6: %s (%d interface knobs)", enable ? "enabled" : "disabled", values.size());
    } catch (const ValueError& error) {
        log_warning("ipv6: could not %s IPv6: %s", enable ? "enable" : "disable", error);
        throw;
    }
    if (enable && !find_program("modprobe").empty()) {
        try {
            run_priv({"modprobe", "ipv6"});
        } catch (const std::exception& error) {
            log_warning("ipv6: %s", error);
        }
    }
    if (enable) bring_ipv6_to_apache();
}

void apply_ipv6_state_at_boot() {
    if (!CONFIG.has("ipv6_enabled"))
        return log_info("ipv6: no stored setting — leaving the kernel as found");
    if (!ipv6_enabled() && net_status().ip.empty())
        return log_warning(
            "ipv6: refusing to disable — this box has no IPv4 address, so IPv6 is the only way to "
            "reach it");
    apply_ipv6_state();
}

void set_ipv6_enabled(bool enable, const std::string& admin_ip) {
    if (!enable && addr_family(admin_ip) == 6) throw ValueError(t("ipv6_refuse_self"));
    if (!enable && net_status().ip.empty()) throw ValueError(t("ipv6_refuse_only_path"));
    save_config({{"ipv6_enabled", enable}});
    apply_ipv6_state();
}

}  // namespace zarn::host
