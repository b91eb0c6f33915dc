// The host's packet filter: iptables for IPv4 and ip6tables for IPv6, each loaded with rules as one
// text. Nothing here decides which rules hold; see firewall.h.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace zarn::host {

// The rules of both families, as their tools save and load them; nothing where they can't be read.
struct Rules {
    std::optional<std::string> v4, v6;
    bool operator==(const Rules&) const = default;
};

// Only these networks reach the host, and everybody the public download port while it is on. Each
// entry counts for its own family.
Rules allow_only(const std::vector<std::string>& networks);
Rules allow_everybody();

Rules rules_in_force(std::chrono::seconds patience = std::chrono::seconds(15));
// By the tool of their family, "iptables" or "ip6tables". A ValueError when the rules don't hold, in the
// tool's own words.
void load_rules(const std::string& tool, const std::string& rules);
bool can_load(const std::string& tool);  // whether it is installed

// The policy for whoever no rule names: "DROP" or "ACCEPT"; "" without any rules.
std::string input_policy(const std::string& rules);
bool holds_list(const Rules& rules);  // of allow_only(), in either family
// Whole rules for incoming connections, to the last line.
bool is_complete(const std::string& rules);

// Opens a TCP port to everybody, in both families, until the end of the block.
class OpenPort {
  public:
    explicit OpenPort(int port);
    ~OpenPort();
    OpenPort(const OpenPort&) = delete;

  private:
    const std::string rule_;
    std::vector<std::string> opened_;  // by these tools
};

// What holds whoever may come, also after each load: strangers aren't told how long the host has been
// up, and neither one address nor all jobs together take the places of others.
void guard(const std::string& tool);
// Anybody can send packets that begin a connection in somebody else's name, and the kernel remembers each
// for a minute. Beyond a few, whoever they come from, it forgets them from now on, so that they fill
// neither his places nor its memory: a connection begins for it, and is counted, when its client has
// answered. Loading rules leaves this as it is.
void count_only_who_answers(const std::string& tool);

}  // namespace zarn::host
