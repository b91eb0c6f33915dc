#include "host/packet_filter.h"

#include <algorithm>
#include <future>

#include "core/constants.h"
#include "host/address_forms.h"
#include "host/privileged.h"
#include "host/public_dl.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

using std::chrono::seconds;

// Answers of the network's own DHCP server: the question goes to a whole group, so they don't count
// as replies.
constexpr const char* DHCPV6 = "-s fe80::/10 -p udp -m udp --dport 546 -j ACCEPT";

// An empty chain: these rules are the panel's list, not somebody's own.
constexpr const char* LIST_MARK = ":zarnstorage-list ";

constexpr int MOST_CONNECTIONS = 300;  // of one address: plenty for an office
constexpr int MOST_OF_JOBS = 4000;

std::optional<std::string> save(const std::string& tool, seconds patience) {
    try {
        const RunResult saved = run({tool}, {.timeout = patience});
        if (saved.ok()) return saved.out;
    } catch (const std::runtime_error&) {  // missing, or it hangs
    }
    return {};
}

std::string rules_for(int family, const std::vector<std::string>& networks) {
    std::string rules =
        "*filter\n"
        ":INPUT DROP [0:0]\n"
        ":FORWARD DROP [0:0]\n"
        ":OUTPUT ACCEPT [0:0]\n" +
        std::string(LIST_MARK) +
        "- [0:0]\n"
        "-A INPUT -i lo -j ACCEPT\n"
        "-A INPUT -m conntrack --ctstate ESTABLISHED,RELATED -j ACCEPT\n";
    if (family == 4) rules += "-A INPUT -p icmp --icmp-type timestamp-request -j DROP\n";
    rules += format("-A INPUT -p %s -j ACCEPT\n", family == 4 ? "icmp" : "ipv6-icmp");
    if (family == 6) rules += format("-A INPUT %s\n", DHCPV6);
    if (public_dl_enabled())
        rules += format("-A INPUT -p tcp --dport %d -j ACCEPT\n", public_dl_port());
    for (const std::string& network : networks)
        if (addr_family(network) == family) rules += format("-A INPUT -s %s -j ACCEPT\n", network);
    return rules + "COMMIT\n";
}

// The lines of the filter table, from "*filter" to "COMMIT"; the other tables have an INPUT chain
// too.
std::vector<std::string> filter_table(const std::string& rules) {
    const std::vector<std::string> lines = split(rules, "\n");
    const auto begin = std::ranges::find(lines, "*filter");
    const auto end = std::find(begin, lines.end(), "COMMIT");
    return end == lines.end() ? std::vector<std::string>() : std::vector(begin, end + 1);
}

// A chain of the filter, or "CHAIN -t TABLE". A kernel that doesn't know the rule does without.
bool change_rule(const std::string& name, const char* how, const std::string& chain,
                 const std::string& rule) {
    const std::string tool = find_program(name);
    const std::string command = format("%s %s %s %s", tool, how, chain, rule);
    return !tool.empty() && !failure_of(split_words(command), {.timeout = seconds(15)});
}

// Puts a rule before all others of its chain, unless there is one like it.
void ensure_first(const std::string& name, const std::string& chain, const std::string& rule) {
    change_rule(name, "-C", chain, rule) || change_rule(name, "-I", chain, rule);
}

int client_bits(const std::string& tool) {  // as in platform/clients.h
    return tool == "iptables" ? 32 : 48;
}

// All but the FTP service, which counts its own clients.
std::string other_ports() {
    return format("-m multiport ! --dports 21,%d:%d", FTP_PASV_MIN, FTP_PASV_MAX);
}

std::string refuse_above_limit(const std::string& tool) {
    return format(
        "-m connlimit --connlimit-above %d --connlimit-mask %d -j REJECT --reject-with tcp-reset",
        MOST_CONNECTIONS, client_bits(tool));
}

}  // namespace

Rules allow_only(const std::vector<std::string>& networks) {
    return {rules_for(4, networks), rules_for(6, networks)};
}

Rules allow_everybody() {
    const std::string open =
        "*filter\n:INPUT ACCEPT [0:0]\n:FORWARD ACCEPT [0:0]\n:OUTPUT ACCEPT [0:0]\nCOMMIT\n";
    return {open, open};
}

Rules rules_in_force(seconds patience) {
    auto v6 = std::async(std::launch::async, save, "ip6tables-save", patience);
    auto v4 = save("iptables-save", patience);
    return {std::move(v4), v6.get()};
}

void load_rules(const std::string& tool, const std::string& rules) {
    if (const auto why = failure_of({tool + "-restore"}, {.input = rules, .timeout = seconds(15)}))
        throw ValueError(*why);
    guard(tool);
}

bool can_load(const std::string& tool) {
    return !find_program(tool + "-restore").empty();
}

std::string input_policy(const std::string& rules) {
    for (const std::string& line : filter_table(rules))
        if (const auto words = split_words(line); words.size() > 1 && words[0] == ":INPUT")
            return words[1];
    return "";
}

bool holds_list(const Rules& rules) {
    const auto has_mark = [](const std::optional<std::string>& text) {
        return text && text->find(LIST_MARK) != text->npos;
    };
    return has_mark(rules.v4) || has_mark(rules.v6);
}

bool is_complete(const std::string& rules) {
    return !filter_table(rules).empty();
}

OpenPort::OpenPort(int port) : rule_(format("-p tcp --dport %d -j ACCEPT", port)) {
    for (const char* tool : {"iptables", "ip6tables"})
        if (change_rule(tool, "-I", "INPUT", rule_)) opened_.push_back(tool);
    if (!opened_.empty())
        log_info("le: temporarily opened tcp/%s through the firewall for validation", port);
}

OpenPort::~OpenPort() {
    // Other rules may have been loaded since, and then there is nothing to close.
    for (const std::string& tool : opened_) change_rule(tool, "-D", "INPUT", rule_);
}

void guard(const std::string& tool) {
    if (tool == "iptables")
        ensure_first(tool, "INPUT", "-p icmp --icmp-type timestamp-request -j DROP");
    // One client can't take the places of all others in Apache.
    ensure_first(tool, "INPUT",
                 format("! -i lo -p tcp %s -m conntrack --ctstate NEW %s", other_ports(),
                        refuse_above_limit(tool)));
    // The kernel remembers every connection, also each single packet of a script that asks many addresses,
    // and lets nobody in when it can't remember more. Scripts run in this group.
    ensure_first(tool, "OUTPUT",
                 format("-m owner --gid-owner %s --suppl-groups -m conntrack --ctstate NEW "
                        "-m connlimit --connlimit-above %d --connlimit-mask 0 -j DROP",
                        JOB_NET_GROUP, MOST_OF_JOBS));
}

// Only for programs of this host that listen. What it passes on, to containers or other ports, has to be
// remembered to get there, and an owner's own rules may let in nothing else: so it begins far above what
// people do. Backups open a connection for each file.
void count_only_who_answers(const std::string& tool) {
    const std::string chain = "PREROUTING -t raw";
    const char* rule =
        "! -i lo -p tcp --syn %s -m addrtype --dst-type LOCAL -m socket --nowildcard "
        "-m hashlimit --hashlimit-above %s --hashlimit-name %s -j CT --notrack";
    const std::string ports = format("-m multiport ! --dports %d:%d", FTP_PASV_MIN, FTP_PASV_MAX);
    ensure_first(tool, chain, format(rule, ports, "20/sec --hashlimit-burst 100", "unanswered"));
    // Those of older panels: one kept a table of all senders, which forged ones filled, and one counted
    // them all.
    change_rule(tool, "-D", chain,
                format(rule, other_ports(), "2/sec --hashlimit-burst 20",
                       format("half-open --hashlimit-mode srcip --hashlimit-srcmask %d",
                              client_bits(tool))));
    change_rule(tool, "-D", "INPUT",
                format("! -i lo -p tcp --syn %s %s", other_ports(), refuse_above_limit(tool)));
}

}  // namespace zarn::host
