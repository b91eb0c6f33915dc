// A change touches the disk in this order: copies of the files in force, the marker of a change
// that waits, the new files. Whenever the panel ends in between, the marker at the next start tells
// whether there is something to revert.
#include <unistd.h>

#include <mutex>
#include <thread>
#include <utility>

#include "accounts/links.h"
#include "core/constants.h"
#include "host/network.h"
#include "host/privileged.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "web/globals.h"

namespace zarn::host {
namespace {

struct Change {
    std::mutex lock;                // also over the files
    std::string token;              // of the one whose timer runs
    bool old_address_gone = false;  // before, a confirmation would only tell that it still answers
    std::string kept;               // the last one: its page may ask again, or hear of it late
} change;

json read_marker() {
    try {
        return parse_json(read_file(NET_MARKER));
    } catch (const std::exception&) {
        return nullptr;  // none, or nothing that one of ours could be
    }
}

// A link stays a link; a file keeps its mode, for it may hold the password of a wireless network.
void copy_entry(const std::string& from, const std::string& to) {
    const auto entry = lstat_of(from);
    if (!entry) throw OsError(ENOENT, from);
    if (S_ISLNK(entry->st_mode)) {
        std::string target(size_t(entry->st_size) + 1, '\0');
        const ssize_t size = ::readlink(from.c_str(), target.data(), target.size());
        if (size < 0) throw_errno(from);
        replace_link(to, target.substr(0, size_t(size)));
    } else {
        replace_file(to, read_file(from), entry->st_mode & 07777);
    }
}

// Where systemd-networkd runs the network, it would bring its own address back at each start. This leaves
// it only the card's IPv6.
std::string networkd_file(std::string_view iface) {
    return format("/etc/systemd/network/00-zarnstorage-%s.network", iface);
}

std::string networkd_text(const std::string& iface) {
    std::string text = format(
        "# Managed by ZarnStorage (Settings -> Network).\n[Match]\nName=%s\n"
        "[Network]\nKeepConfiguration=yes\n",
        iface);
    for (const FixedIpv6& fixed : fixed_ipv6())
        if (fixed.iface == iface)
            text += fixed.address.empty() ? "Gateway=" + fixed.gateway + "\n"
                                          : "Address=" + fixed.address + "\n";
    return text;
}

bool networkd_runs() {
    return exists("/run/systemd/netif/state");
}

// Whether it brings up this card.
bool networkd_has(const std::string& iface) {
    if (!networkd_runs() || find_program("networkctl").empty()) return false;
    const RunResult card =
        run({"networkctl", "--no-legend", "list", iface}, {.timeout = std::chrono::seconds(10)});
    return card.ok() && card.out.find("unmanaged") == std::string::npos;
}

void save_copies() {
    copy_entry(NET_CONF, NET_BAK);
    if (lstat_of(RESOLV_CONF))
        copy_entry(RESOLV_CONF, RESOLV_BAK);
    else
        remove_file(RESOLV_BAK);  // of an earlier change
}

void restore_copies(const json& marker) {
    if (!lstat_of(NET_BAK)) return;
    copy_entry(NET_BAK, NET_CONF);
    if (const json& taken = member(marker, "taken"); taken.is_array())
        for (const json& iface : taken.get_array()) remove_file(networkd_file(text_of(iface)));
    const auto saved = lstat_of(RESOLV_BAK);
    try {
        // Some protect their resolvers against every change: what is the same already stays alone.
        if (saved && (S_ISLNK(saved->st_mode) || !is_file(RESOLV_CONF) ||
                      read_file(RESOLV_BAK) != read_file(RESOLV_CONF)))
            copy_entry(RESOLV_BAK, RESOLV_CONF);
    } catch (const OsError& error) {  // the address matters more
        log_warning("network: revert write failed: %s", error);
    }
}

// What a file of the host's says beyond the new settings of one interface: of the others, and of its IPv6.
std::string others_in(const std::string& file, const NetConfig& config) {
    const std::string& iface = config.iface;
    const auto address_of = [](const std::string& cidr) { return cidr.substr(0, cidr.find('/')); };
    std::string kept, name;  // of the interface whose lines are kept, from `start` on
    size_t start = 0;
    bool keep = false;
    for (const std::string& line : split(file, "\n")) {
        auto words = split_words(line);
        const std::string first = words.empty() ? "#" : words[0];
        if (first == "auto" || first == "no-auto-down" || first.starts_with("allow-")) {
            keep = false;
            // "auto" stays: nobody acts on "allow-hotplug" in a container without a device manager.
            std::erase_if(words, [&](const std::string& word) {
                return word == "lo" || (word == iface && first == "allow-hotplug");
            });
            if (words.size() > 1) kept += "\n" + join(words, " ") + "\n";
        } else if (first.starts_with("source")) {
            keep = false;
            // Read twice, its interfaces would get each address twice, and fail.
            const std::string files = words.size() > 1 ? words[1] : "interfaces.d";
            if (!files.starts_with("/etc/network/interfaces.d") &&
                !files.starts_with("interfaces.d"))
                kept += line + "\n";
        } else if (first == "iface" || first == "mapping") {
            const bool rewritten =
                words.size() > 2 && words[2] == "inet" && (words[1] == iface || words[1] == "lo");
            keep = !rewritten;
            name = words.size() > 1 ? words[1] : "";
            start = kept.size();
            if (keep) kept += line + "\n";
        } else if (keep && first == "address" && words.size() > 1 &&
                   address_of(words[1]) == address_of(config.cidr)) {
            // A former card, or the port where the cable was: answers would leave through there.
            kept.replace(start, kept.npos, format("iface %s inet manual\n", name));
            keep = false;
        } else if (keep && first[0] != '#') {
            kept += line + "\n";
        }
    }
    return kept;
}

void write_resolv_conf(const std::string& dns) {
    std::string text = "# Managed by ZarnStorage (Settings -> Network).\n";
    auto servers = split_words(dns);
    if (servers.empty()) return;
    servers.resize(std::min<size_t>(servers.size(), 3));  // as many as resolvers look at
    for (const std::string& server : servers) text += "nameserver " + server + "\n";
    try {
        replace_file(RESOLV_CONF, text);
    } catch (const OsError& error) {
        log_warning("network: resolv.conf write failed: %s", error);
    }
}

// Waits for each step, but not for ever: a network without an answer keeps its restart busy for
// minutes.
bool attempt(const std::vector<std::string>& command,
             std::chrono::minutes patience = std::chrono::minutes(1)) {
    const auto why = failure_of(command, {.timeout = patience});
    if (why) log_warning("network: restart failed: %s", *why);
    return !why;
}

void tell_networkd() {
    if (networkd_runs()) attempt({"networkctl", "reload"});
}

// ifupdown takes an interface down by its new settings, and so leaves behind what the former ones
// brought up: an address that would confirm a change which has none of its own, or a DHCP client
// that takes the new address away when its lease ends. Both go first.
void restart_network(const std::string& iface, const std::string& token = "") {
    static std::mutex& one_at_a_time = *new std::mutex;
    std::lock_guard hold(one_at_a_time);
    std::string unit = iface;
    try {
        unit = trim(run({"systemd-escape", iface}).out);
    } catch (const OsError&) {  // most names are the same
    }
    attempt({"systemctl", "stop", format("ifup@%s.service", unit)});
    // The service of the network does nothing once it has failed, be it for another interface. This one
    // would count as brought up, and stay without any address.
    attempt({"ifdown", iface});
    if (attempt({"ip", "-4", "addr", "flush", "dev", iface})) {
        std::lock_guard hold_change(change.lock);
        if (token == change.token) change.old_address_gone = true;
    }
    attempt({"systemctl", "restart", "networking"});
    // The restart leaves out what it hadn't started itself. A DHCP client asks for a minute before it
    // goes on in the background, and must not end with the panel there.
    const std::chrono::minutes patience(2);
    attempt({"systemd-run", "--scope", "--quiet", "ifup", iface}, patience) ||
        attempt({"ifup", iface}, patience);
}

// Of an interface that ifupdown hasn't brought up: what it loses with a change, nobody else gives
// back. Null for all others.
json address_to_keep(const std::string& iface) {
    constexpr const char* BROUGHT_UP = "/run/network/ifstate";
    if (is_file(BROUGHT_UP))
        for (const std::string& line : split(read_file(BROUGHT_UP), "\n"))
            if (line.starts_with(iface + "=")) return nullptr;
    const NetStatus now = net_status();
    if (now.iface != iface || now.ip.empty()) return nullptr;
    return json_object{{"ip", now.ip}, {"gateway", now.gateway}};
}

void go_back(const json& marker) {
    const std::string iface = text_of(member(marker, "iface"));
    restart_network(iface);
    tell_networkd();
    const json kept = member(marker, "keep");
    if (!truthy(kept)) return;
    attempt({"ip", "addr", "replace", text_of(member(kept, "ip")), "dev", iface});
    if (const std::string gateway = text_of(member(kept, "gateway")); !gateway.empty())
        attempt({"ip", "route", "replace", "default", "via", gateway, "dev", iface});
}

// Somebody may be locked out: again, until it works.
void revert_for_sure(const std::string& token) {
    for (;; std::this_thread::sleep_for(std::chrono::seconds(10))) {
        try {
            if (net_revert(token))
                log_warning("network: no confirmation within %ds — reverted", NET_REVERT_SECS);
            return;
        } catch (const OsError& error) {
            log_warning("network: revert write failed: %s", error);
        }
    }
}

void in_background(const std::string& name, std::chrono::milliseconds after,
                   std::function<void()> work) {
    start_thread(name, [after, work = std::move(work)] {
        std::this_thread::sleep_for(after);
        work();
    });
}

// `known` is one of those in `change`.
bool is_token_of(const std::string& known, const std::string& token) {
    std::lock_guard hold(change.lock);
    return !token.empty() && same_secret(token, known);
}

}  // namespace

bool net_change_pending() {
    return truthy(read_marker());
}

std::string net_apply_with_deadman(const NetConfig& config) {
    const std::string token = random_token(16);
    {
        std::lock_guard hold(change.lock);
        std::string old;
        try {
            old = read_file(NET_CONF);
        } catch (const OsError& error) {
            throw ValueError(format("cannot read %s: %s", NET_CONF, error));
        }
        const json waiting = read_marker();
        const bool replaces = truthy(waiting) && lstat_of(NET_BAK);
        json taken = replaces ? member(waiting, "taken") : json_array();  // from systemd-networkd
        const bool takes = !exists(networkd_file(config.iface)) && networkd_has(config.iface);
        if (takes && taken.is_array()) taken.get_array().push_back(json(config.iface));
        auto write_marker = [](const json& marker) { replace_file(NET_MARKER, dump_json(marker)); };
        try {
            if (!replaces) save_copies();
            write_marker(json_object{
                {"token", token},
                {"iface", config.iface},
                {"mode", config.mode},
                {"ts", now()},
                {"taken", taken},
                {"keep", replaces ? member(waiting, "keep") : address_to_keep(config.iface)}});
            if (takes) replace_file(networkd_file(config.iface), networkd_text(config.iface));
            replace_file(NET_CONF, net_render(config) + others_in(old, config));
        } catch (const OsError& error) {
            try {  // the marker last: without it nobody reverts what stays of the change
                if (read_file(NET_CONF) != old) replace_file(NET_CONF, old);
                if (takes) remove_file(networkd_file(config.iface));
                replaces ? write_marker(waiting) : void(remove_file(NET_MARKER));
            } catch (const OsError& again) {
                log_warning("network: revert write failed: %s", again);
            }
            throw ValueError(format("cannot write network config: %s", error));
        }
        write_resolv_conf(config.dns);
        change.token = token;
        change.old_address_gone = false;
    }
    in_background("net-revert", std::chrono::seconds(NET_REVERT_SECS),
                  [token] { revert_for_sure(token); });
    // The answer to whoever asked for it leaves over the old address.
    in_background("net-apply", std::chrono::milliseconds(1300), [iface = config.iface, token] {
        tell_networkd();
        restart_network(iface, token);
    });
    log_warning("network: applied %s on %s (%ds to confirm)", config.mode, config.iface,
                NET_REVERT_SECS);
    return token;
}

bool net_revert(const std::string& token) {
    json marker;
    {
        std::lock_guard hold(change.lock);
        if (token != change.token) return false;
        marker = read_marker();
        restore_copies(marker);
        change.token.clear();
    }
    go_back(marker);
    // Last: should the panel end meanwhile, its next start does the rest.
    std::lock_guard hold(change.lock);
    if (change.token.empty()) remove_file(NET_MARKER);
    return true;
}

bool net_confirm(const std::string& token) {
    {
        std::lock_guard hold(change.lock);
        if (!change.old_address_gone || token.empty() || !same_secret(token, change.token))
            return false;
        remove_file(NET_MARKER);
        flush_disk(DATA_DIR);  // it must not come back with a power cut
        change.kept = std::exchange(change.token, "");
        ::unlink(NET_BAK);
    }
    log_warning("network: change confirmed and persisted");
    return true;
}

Response net_confirm_route() {
    const std::string token = request().query.get("token");
    const bool ok = net_confirm(token);
    const bool early = !ok && is_token_of(change.token, token);
    if (!request().query.get("ajax").empty())
        return json_response(
            {{"ok", ok}, {"early", early}, {"kept", is_token_of(change.kept, token)}});
    return web::render(
        "NET_CONFIRMED",
        {{"ok", ok}, {"early", early}, {"base", accounts::base_for(request().host_name())}});
}

void net_restore_on_boot() {
    const json marker = read_marker();
    if (!truthy(marker)) return;
    const std::string token = text_of(member(marker, "token"));
    try {
        if (lstat_of(NET_BAK)) {
            change.token = token;
            change.old_address_gone = true;
            net_revert(token);
            log_warning("network: reverted an unconfirmed change at boot");
        }
        for (const std::string& file : {NET_MARKER, std::string(NET_BAK), std::string(RESOLV_BAK)})
            remove_file(file);
    } catch (const OsError& error) {
        log_warning("network: boot revert failed: %s", error);
        start_thread("net-revert", [token] { revert_for_sure(token); });
    }
}

}  // namespace zarn::host
