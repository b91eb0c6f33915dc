#include "host/firewall.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "core/constants.h"
#include "core/settings.h"
#include "core/this_host.h"
#include "host/address_forms.h"
#include "host/certificates.h"
#include "host/ipv6.h"
#include "host/packet_filter.h"
#include "host/privileged.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::host {
namespace {

using List = std::vector<std::string>;

constexpr const char* BUSY = "a Let's Encrypt renewal is in progress — try again shortly";
// The rules to go back to, should the panel end while a list waits. They live as long as the
// kernel's own rules: until the host starts anew.
constexpr const char* UNDO_FILE = "/run/zarnstorage-firewall";

// A list that holds but isn't confirmed.
struct Pending {
    std::string token;
    List list;
    Rules rules;
    Rules before;
    double ends = 0;  // of steady_now()
};
struct State {
    std::mutex lock;  // held from the first look at the rules to the last change
    std::optional<Pending> pending;
};
State& state() {
    static State& only = *new State;
    return only;
}

bool was_made_elsewhere() {
    return CONFIG.has("fw_host") && CONFIG.text("fw_host") != this_host();
}

Rules rules_of_settings() {
    return CONFIG.on("fw_enabled") ? allow_only(fw_list()) : allow_everybody();
}

bool needs_ipv6_rules() {
    return ipv6_enabled() || ipv6_stack_up();
}

// IPv6 is covered also while the host doesn't use it: an address can arrive at any time. Only then
// may that fail.
void load(const Rules& rules) {
    prefix_refusal("iptables: ", [&] { load_rules("iptables", *rules.v4); });
    try {
        if (!can_load("ip6tables"))
            throw ValueError(
                "this box has IPv6 but ip6tables-restore is missing — refusing to leave IPv6 "
                "unfiltered (install iptables, or switch IPv6 off)");
        prefix_refusal("ip6tables: ", [&] { load_rules("ip6tables", *rules.v6); });
    } catch (const ValueError&) {
        if (needs_ipv6_rules()) throw;
    }
}

// Loads earlier rules, or opens the host. Where a tool is missing there is nothing to undo.
void go_back(const Rules& before) {
    // A family that never had rules saves an empty text, and loading that would change nothing.
    const auto whole = [](const std::string& saved, const std::optional<std::string>& open) {
        return is_complete(saved) ? saved : saved + *open;
    };
    const Rules open = allow_everybody();
    std::exception_ptr refusal;  // of one family: the other goes back all the same
    try {
        if (before.v6 && can_load("ip6tables")) load_rules("ip6tables", whole(*before.v6, open.v6));
    } catch (const ValueError&) {
        // Without IPv6 that may fail here, too, unless it leaves a list for the day when there is.
        if (needs_ipv6_rules() || input_policy(rules_in_force().v6.value_or("")) == "DROP")
            refusal = std::current_exception();
    }
    if (before.v4 && can_load("iptables")) load_rules("iptables", whole(*before.v4, open.v4));
    if (refusal) std::rethrow_exception(refusal);
}

// Whether the rules are again what they were.
bool undo(const Rules& before) {
    try {
        go_back(before);
        return true;
    } catch (const ValueError& error) {
        log_error("firewall: could not restore the previous rules: %s", error);
        return false;
    }
}

void keep_undo(const Rules& before) {
    json_object saved;
    if (before.v4) saved["v4"] = json(*before.v4);
    if (before.v6) saved["v6"] = json(*before.v6);
    replace_file(UNDO_FILE, dump_json(saved), 0600);
}

void forget_pending() {
    state().pending.reset();
    remove_file(UNDO_FILE);
}

// Waits for the end of one change, whoever confirms or replaces it meanwhile.
void watch(const std::string& token) {
    for (double left = 0;; std::this_thread::sleep_for(std::chrono::duration<double>(left))) {
        std::lock_guard guard(state().lock);
        auto& pending = state().pending;
        if (!pending || pending->token != token) return;
        left = pending->ends - steady_now();
        if (left > 0) continue;
        if (undo(pending->before)) {
            forget_pending();
            log_warning("firewall: no confirmation within %ds — reverted to previous rules",
                        FW_REVERT_SECS);
            return;
        }
        left = 10;  // somebody may be locked out: again, until it works
        pending->ends = steady_now() + left;
    }
}

// For the next start of the host, which loads them before there is a network.
void write_files(const Rules& rules) {
    try {
        replace_file(FW_RULES_V4, *rules.v4, 0600);
        replace_file(FW_RULES_V6, *rules.v6, 0600);
    } catch (const OsError& error) {  // the panel's start brings the list, somewhat later
        log_warning("firewall: could not persist rules: %s", error);
    }
}

bool forget_files() {  // false when there were none
    const bool had_v4 = remove_file(FW_RULES_V4), had_v6 = remove_file(FW_RULES_V6);
    return had_v4 || had_v6;
}

// A unit that the host may have, to follow the firewall.
void tell_host(const char* action) {
    failure_of({"systemctl", "start", format("zarn-fw-%s.service", action)},
               {.timeout = std::chrono::seconds(20)});
}

// False when it is worth another attempt.
bool holds(const std::string& tool, const std::string& rules, const char* family,
           const char* failed) {
    try {
        load_rules(tool, rules);
    } catch (const ValueError& error) {
        log_error(failed, error);
        return false;
    }
    log_info("firewall: %s rules restored at boot", family);
    return true;
}

// Undoes what the panel's end has left unconfirmed.
bool undo_leftover() {
    if (!exists(UNDO_FILE)) return true;
    const json before = parse_json(read_file(UNDO_FILE));
    const auto part = [&](const char* name) {
        const json& text = member(before, name);
        return text.is_string() ? std::optional(text_of(text)) : std::nullopt;
    };
    if (!undo({part("v4"), part("v6")})) return false;
    remove_file(UNDO_FILE);
    log_warning("firewall: the panel ended before a change was confirmed — reverted it");
    return true;
}

// Older settings may have been put back: a newer list, or an older one, can be in force or in the files.
bool let_everybody_in() {
    const bool was_loaded = forget_files();  // with the host, perhaps as an older panel wrote it
    if (!was_loaded && !holds_list(rules_in_force())) return true;
    log_warning("firewall: the settings say that it is off — letting everybody in");
    return undo(allow_everybody());
}

bool follow_settings() {
    const bool undone = undo_leftover();
    if (!CONFIG.on("fw_enabled")) return let_everybody_in() && undone;

    if (was_made_elsewhere())
        log_warning(
            "firewall: the list comes from another host — private networks are let in until "
            "an administrator applies it here");
    const List list = fw_list();
    if (list.empty()) {
        log_error(
            "firewall: enabled but an empty allowlist — leaving the rules as found; re-apply "
            "the firewall to fix");
        return undone;
    }
    const Rules rules = allow_only(list);
    const bool v4 =
        holds("iptables", *rules.v4, "IPv4", "firewall: IPv4 restore FAILED at boot: %s");
    const bool v6 =
        holds("ip6tables", *rules.v6, "IPv6",
              "firewall: IPv6 rules NOT restored (%s) — this box has IPv6 and is UNFILTERED on it");
    write_files(rules);
    return undone && v4 && (v6 || !needs_ipv6_rules());
}

}  // namespace

List fw_list() {
    List list = texts_in(CONFIG.get("fw_allow"));
    if (CONFIG.has("fw_allow") && was_made_elsewhere())
        for (const char* nobody_from_outside :
             {"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "fc00::/7", "fe80::/10"})
            list.push_back(nobody_from_outside);
    return list;
}

std::string fw_apply_with_deadman(const List& entries, const std::string& client,
                                  std::chrono::seconds time_to_confirm) {
    List list = entries;
    const auto own = fw_normalize(client);
    if (own && std::ranges::find(list, *own) == list.end()) list.push_back(*own);

    std::lock_guard guard(state().lock);
    const Rules rules = allow_only(list);
    auto& pending = state().pending;
    Rules before = pending ? pending->before : rules_in_force();
    // Without them the new list would stay for IPv6 when it goes back.
    if (!before.v6) before.v6 = rules_of_settings().v6;
    if (!before.v4)
        throw ValueError(
            "cannot read the current ruleset (iptables-save) — refusing to apply, because the "
            "automatic rollback would have nothing to restore");
    // Only now: what was read above may hold the opening for a certificate that has begun since.
    if (le_renewal_active()) throw ValueError(BUSY);
    keep_undo(before);
    // A form sent twice is one change: the browser knows only one of the answers.
    const bool again = pending && pending->rules == rules;
    const std::string token = again ? pending->token : random_token(16);
    pending = {token, list, rules, before, steady_now() + double(time_to_confirm.count())};
    if (!again) start_thread("firewall revert", [token] { watch(token); });
    try {
        load(rules);
    } catch (const ValueError&) {
        if (undo(before))
            forget_pending();
        else
            pending->ends = steady_now();  // the thread goes on trying
        throw;
    }
    log_warning("firewall: applied allowlist (%d entries), %ds to confirm", entries.size(),
                time_to_confirm.count());
    return token;
}

bool fw_confirm(const std::string& token) {
    std::lock_guard guard(state().lock);
    auto& pending = state().pending;
    if (!pending || !same_secret(token, pending->token)) return false;
    save_config({{"fw_enabled", true},
                 {"fw_allow", boost::json::value_from(pending->list)},
                 {"fw_host", json(this_host())}});
    write_files(pending->rules);
    forget_pending();
    tell_host("tune");
    log_warning("firewall: rules confirmed and persisted");
    return true;
}

Response fw_confirm_route() {
    return json_response({{"ok", fw_confirm(request().query.get("token"))}});
}

void fw_disable() {
    std::lock_guard guard(state().lock);
    const Rules before = rules_in_force();
    try {
        go_back(allow_everybody());
        save_config({{"fw_enabled", false}, {"fw_allow", nullptr}});
    } catch (...) {
        undo(before);
        throw;
    }
    forget_pending();
    forget_files();
    tell_host("unload");
    apply_net_hardening();
}

void fw_reapply_persist() {
    std::lock_guard guard(state().lock);
    // Also the first list of all: it was made for the settings of before.
    if (state().pending)
        throw ValueError("a firewall change is awaiting confirmation — confirm or cancel it first");
    if (!CONFIG.on("fw_enabled")) return;
    const Rules before = rules_in_force(), rules = allow_only(fw_list());
    if (le_renewal_active()) throw ValueError(BUSY);
    try {
        prefix_refusal("firewall re-apply failed (rolled back): ", [&] { load(rules); });
    } catch (const ValueError&) {
        undo(before);
        throw;
    }
    write_files(rules);
}

void fw_cover_ipv6() {
    std::lock_guard guard(state().lock);
    if (!CONFIG.on("fw_enabled")) return;
    const std::string stored = *allow_only(fw_list()).v6;
    auto& pending = state().pending;
    if (pending) {  // an unconfirmed list goes back to the stored one
        pending->before.v6 = stored;
        keep_undo(pending->before);
    }
    const std::string& rules = pending ? *pending->rules.v6 : stored;
    prefix_refusal("ip6tables: ", [&] { load_rules("ip6tables", rules); });
    replace_file(FW_RULES_V6, stored, 0600);
}

json_object fw_status() {
    const auto policy = [](const std::optional<std::string>& rules) {
        if (!rules) return json();
        const std::string word = input_policy(*rules);
        return json(word.empty() ? "ACCEPT" : word);  // no rules at all
    };
    const Rules now = rules_in_force(std::chrono::seconds(3));  // people wait for the page
    return {{"on", CONFIG.on("fw_enabled")},
            {"v4", policy(now.v4)},
            {"v6", policy(now.v6)},
            {"ipv6_on", ipv6_enabled()},
            {"v6_live", ipv6_stack_up()}};
}

void fw_restore_on_boot() {
    const auto follow = [] {  // root may be switching it off at this moment
        std::lock_guard guard(state().lock);
        return follow_settings();
    };
    // Strangers get in, or somebody is locked out: again, until it works.
    if (!follow())
        start_thread("firewall restore", [] {
            for (bool done = false; !done;) {
                std::this_thread::sleep_for(std::chrono::seconds(10));
                std::lock_guard guard(state().lock);
                done = !state().pending && follow_settings();
            }
        });
    if (CONFIG.on("fw_enabled") && !CONFIG.has("fw_host"))  // of an older panel
        save_config({{"fw_host", json(this_host())}});
}

void apply_net_hardening() {
    for (const char* tool : {"iptables", "ip6tables"}) {
        guard(tool);
        count_only_who_answers(tool);
    }
    try {
        // Connections in somebody else's name, as many as aren't forgotten at once, take no more than a
        // part of his places.
        sysctl_set({{"net.ipv4.tcp_timestamps", "0"},
                    {"net.netfilter.nf_conntrack_tcp_timeout_syn_recv", "5"}});
    } catch (const ValueError& error) {
        log_warning("net-hardening: %s", error);
    }
}

}  // namespace zarn::host
