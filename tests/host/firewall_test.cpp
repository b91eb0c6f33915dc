#include "host/firewall.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <set>
#include <thread>

#include "core/db.h"
#include "core/settings.h"
#include "host/packet_filter.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::host {
namespace {

using std::chrono::seconds;
using testing::refusal_of;
using testing::TempFolder;

constexpr int PORT = 4711, PUBLIC_PORT = 8444;

void sh(const std::string& script) {
    const RunResult result = run({"sh", "-ec", script});
    if (!result.ok()) throw std::runtime_error(script + ": " + result.err);
}

sockaddr_in6 address_of(std::string text, int port) {
    if (text.find(':') == text.npos) text = "::ffff:" + text;
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(uint16_t(port));
    inet_pton(AF_INET6, text.c_str(), &address.sin6_addr);
    return address;
}

// The host and its rules are real. What counts is who gets a connection from the network outside,
// where 10.9.0.2 and fd09::2 are friends and the addresses ending in 3 strangers.
class Firewall : public ::testing::Test {
  protected:
    void SetUp() override {
        // A network whose kernel has never seen a rule.
        if (unshare(CLONE_NEWNET) != 0) throw_errno("unshare");
        sh("ip netns del outside 2>/dev/null || true; ip netns add outside\n"
           "ip link add inner type veth peer name outer netns outside\n"
           "ip addr add 10.9.0.1/24 dev inner; ip addr add fd09::1/64 dev inner nodad\n"
           "ip link set lo up; ip link set inner up; ip -n outside link set outer up\n"
           "for i in 2 3; do ip -n outside addr add 10.9.0.$i/24 dev outer\n"
           "ip -n outside addr add fd09::$i/64 dev outer nodad; done");
        remove_file(DB_FILE);
        make_folders(DATA_DIR);
        init_db();
        CONFIG.update([](json_object& all) { all = {{"secret_key", "s"}}; });
        for (const std::string& file : {FW_RULES_V4, FW_RULES_V6, LE_INFLIGHT}) remove_file(file);
        for (const int port : {80, PORT, PUBLIC_PORT}) {
            listeners_.emplace_back(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
            const int yes = 1;
            setsockopt(listeners_.back().get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
            const auto all = address_of("::", port);
            ASSERT_EQ(
                bind(listeners_.back().get(), reinterpret_cast<const sockaddr*>(&all), sizeof all),
                0);
            listen(listeners_.back().get(), 1000);
        }
    }
    void TearDown() override {
        setenv("PATH", path_.c_str(), 1);
        fw_disable();
        setns(outer_network_.get(), CLONE_NEWNET);
    }
    static void restart_host() {
        sh("for tool in iptables ip6tables; do $tool -P INPUT ACCEPT; $tool -F; done");
    }

    // From now on the tool refuses what makes this shell command succeed, which sees $rules.
    void refuse(const std::string& tool, const std::string& when) const {
        setenv("PATH", (tools_.path + ":" + path_).c_str(), 1);
        replace_file(
            tools_ / tool,
            format("#!/bin/sh\nPATH=%s\nrules=$(cat)\nif %s; then echo no way >&2; exit 1; fi\n"
                   "echo \"$rules\" | %s\n",
                   path_, when, tool),
            0755);
    }
    void accept(const std::string& tool) const { remove_file(tools_ / tool); }

    static bool reaches(const std::string& from, int port = PORT) {
        bool connected = false;
        std::thread([&] {
            const Fd outside = open_file("/run/netns/outside", O_RDONLY);
            if (setns(outside.get(), CLONE_NEWNET) != 0) throw_errno("setns");
            const Fd client(socket(AF_INET6, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
            const auto own = address_of(from, 0),
                       host =
                           address_of(from.find(':') == from.npos ? "10.9.0.1" : "fd09::1", port);
            if (bind(client.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0)
                throw_errno(from);
            connect(client.get(), reinterpret_cast<const sockaddr*>(&host), sizeof host);
            pollfd answer{client.get(), POLLOUT, 0};
            connected = poll(&answer, 1, 500) == 1 && !(answer.revents & POLLERR);
        }).join();
        return connected;
    }
    // Whether the host hears a DHCPv6 server of its network. It asks a group, so no such answer is
    // the reply to anything.
    static bool hears_dhcpv6() {
        const Fd client(socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const auto own = address_of("::", 546);
        if (bind(client.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0)
            throw_errno("port 546");
        sh("ip addr replace fe80::1/64 dev inner nodad\n"
           "ip -n outside addr replace fe80::2/64 dev outer nodad\n"
           "ip netns exec outside python3 -c 'import socket\n"
           "s = socket.socket(socket.AF_INET6, socket.SOCK_DGRAM)\n"
           "s.sendto(b\"address\", (\"fe80::1%outer\", 546))'");
        pollfd answer{client.get(), POLLIN, 0};
        return poll(&answer, 1, 1000) == 1;
    }
    // The ends of all addresses that get in: "2 3 2 3", the first two over IPv4.
    static std::string guests(int port = PORT) {
        std::string in;
        for (const char* from : {"10.9.0.2", "10.9.0.3", "fd09::2", "fd09::3"})
            if (reaches(from, port)) in += std::string(in.empty() ? "" : " ") + from;
        return in;
    }
    static constexpr const char* EVERYBODY = "10.9.0.2 10.9.0.3 fd09::2 fd09::3";
    static constexpr const char* FRIENDS = "10.9.0.2 fd09::2";

    static void wait_for_guests(const std::string& wanted) {
        for (const double end = steady_now() + 20; steady_now() < end && guests() != wanted;)
            usleep(100'000);
        EXPECT_EQ(guests(), wanted);
    }

    const TempFolder tools_;  // before those of the host
    const std::string path_ = getenv("PATH");
    const Fd outer_network_ = open_file("/proc/thread-self/ns/net", O_RDONLY);
    std::vector<Fd> listeners_;
};

TEST_F(Firewall, AnUnconfirmedListIsGoneAfterItsTimeInBothFamilies) {
    const std::string token = fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2", seconds(4));
    EXPECT_EQ(guests(), FRIENDS) << "the list, and whoever applies it";
    wait_for_guests(EVERYBODY);
    EXPECT_FALSE(fw_confirm(token));
    EXPECT_FALSE(CONFIG.on("fw_enabled"));
}

TEST_F(Firewall, AConfirmedListStaysThoughItWasSentThreeTimesAtOnce) {
    std::set<std::string> tokens;
    std::mutex lock;
    std::vector<std::thread> requests;
    for (int i = 0; i < 3; i++)
        requests.emplace_back([&] {
            const auto token =
                fw_apply_with_deadman({"10.9.0.2/32", "fd09::2/128"}, "?", seconds(3));
            std::lock_guard guard(lock);
            tokens.insert(token);
        });
    for (auto& request : requests) request.join();
    ASSERT_EQ(tokens.size(), 1u) << "the browser shows only one of the answers";

    sh("iptables -I INPUT 1 -p tcp --dport 80 -j ACCEPT");  // a certificate is being renewed
    EXPECT_FALSE(fw_confirm(""));
    EXPECT_TRUE(fw_confirm(*tokens.begin()));
    EXPECT_FALSE(fw_confirm(*tokens.begin()));
    std::this_thread::sleep_for(seconds(4));
    EXPECT_EQ(guests(), FRIENDS);
    // The host itself reaches everybody: this stranger's answer is that nothing listens there.
    EXPECT_EQ(run({"timeout", "3", "bash", "-c", "</dev/tcp/10.9.0.3/9"}).status, 1);
    EXPECT_EQ(run({"timeout", "3", "bash", "-c", format("</dev/tcp/127.0.0.1/%d", PORT)}).status,
              0);

    restart_host();
    fw_restore_on_boot();
    EXPECT_EQ(guests(), FRIENDS);
    EXPECT_EQ(guests(80), FRIENDS);
}

TEST_F(Firewall, OlderSettingsThatArePutBackCountInBothDirections) {
    const auto before = *CONFIG.snapshot();
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2")));
    const auto first = *CONFIG.snapshot();
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.3/32"}, "fd09::3")));
    const auto start_with = [](const json_object& settings) {
        CONFIG.update([&](json_object& all) { all = settings; });
        fw_restore_on_boot();
    };
    // What the host loads by itself before the panel runs.
    const auto load_files = [] { return run({"iptables-restore", FW_RULES_V4}).ok(); };
    start_with(first);
    EXPECT_EQ(guests(), FRIENDS);
    sh("iptables -P INPUT ACCEPT; iptables -F");
    EXPECT_TRUE(load_files());
    EXPECT_EQ(guests(), FRIENDS);
    start_with(before);
    EXPECT_EQ(guests(), EVERYBODY);
    EXPECT_FALSE(load_files());

    sh("iptables -A INPUT -s 10.9.0.3 -j DROP");  // somebody's own
    start_with(before);
    EXPECT_EQ(guests(), "10.9.0.2 fd09::2 fd09::3");
}

TEST_F(Firewall, SettingsRestoredOnAnotherHostLeaveAWayInUntilTheListIsAppliedThere) {
    const std::string id = "/etc/machine-id";
    replace_file(id, "one\n");
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"203.0.113.0/24", "10.9.0.2/32"}, "?")));
    const auto start_on = [&](const std::string& host) {
        restart_host();
        replace_file(id, host);
        fw_restore_on_boot();
    };
    CONFIG.remove("fw_host");  // an older panel's
    start_on("one\n");
    EXPECT_EQ(guests(), "10.9.0.2");
    start_on("two\n");
    EXPECT_EQ(guests(), EVERYBODY) << "all of them come from private networks";
    EXPECT_EQ(input_policy(run({"iptables-save"}).out), "DROP") << "and nobody else";
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    start_on("two\n");
    EXPECT_EQ(guests(), "10.9.0.2");
}

TEST_F(Firewall, AnAddressFromDHCPv6CanBeRenewed) {
    ASSERT_TRUE(hears_dhcpv6());
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    EXPECT_TRUE(hears_dhcpv6());
}

TEST_F(Firewall, APanelThatEndsBeforeTheConfirmationLocksNobodyOut) {
    fw_apply_with_deadman({"10.9.0.2/32"}, "?");
    EXPECT_EQ(guests(), "10.9.0.2");
    fw_restore_on_boot();  // of the next panel
    EXPECT_EQ(guests(), EVERYBODY);
}

TEST_F(Firewall, ANewerListReplacesTheWaitingOneAndGoesBackToTheConfirmed) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    const auto first = fw_apply_with_deadman({"10.9.0.3/32"}, "?", seconds(2));
    fw_apply_with_deadman({"fd09::3/128"}, "?", seconds(8));
    std::this_thread::sleep_for(seconds(3));
    EXPECT_EQ(guests(), "fd09::3") << "the time of the first one is over, but not that of this one";
    EXPECT_FALSE(fw_confirm(first));
    EXPECT_THROW(fw_reapply_persist(), ValueError) << "one change at a time";
    wait_for_guests("10.9.0.2");
    EXPECT_EQ(CONFIG.get("fw_allow"), (json{"10.9.0.2/32"}));
}

TEST_F(Firewall, ThePublicPortIsOpenToStrangersWhileItIsOn) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2")));
    EXPECT_EQ(guests(PUBLIC_PORT), FRIENDS);
    CONFIG.set("public_dl_enabled", true);
    refuse("ip6tables-restore", "echo \"$rules\" | grep -q 8444");
    EXPECT_EQ(refusal_of(fw_reapply_persist),
              "firewall re-apply failed (rolled back): ip6tables: no way");
    EXPECT_EQ(guests(PUBLIC_PORT), FRIENDS);
    accept("ip6tables-restore");
    fw_reapply_persist();
    EXPECT_EQ(guests(PUBLIC_PORT), EVERYBODY);
    EXPECT_EQ(guests(), FRIENDS);
    restart_host();
    fw_restore_on_boot();
    EXPECT_EQ(guests(PUBLIC_PORT), EVERYBODY);

    // Also while the first list of all waits: confirmed, it would keep them out.
    fw_disable();
    CONFIG.set("public_dl_enabled", false);
    const std::string first = fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2");
    CONFIG.set("public_dl_enabled", true);
    EXPECT_THROW(fw_reapply_persist(), ValueError);
    ASSERT_TRUE(fw_confirm(first));
    fw_reapply_persist();
    EXPECT_EQ(guests(PUBLIC_PORT), EVERYBODY);

    replace_file(LE_INFLIGHT, "");
    CONFIG.set("public_dl_enabled", false);
    EXPECT_THROW(fw_reapply_persist(), ValueError) << "port 80 is open right now";
    EXPECT_THROW(fw_apply_with_deadman({"10.9.0.3/32"}, "?"), ValueError);
    remove_file(LE_INFLIGHT);
    fw_reapply_persist();
    EXPECT_EQ(guests(PUBLIC_PORT), FRIENDS);
}

TEST_F(Firewall, WhatCantBeLoadedChangesNothingAndIsSaid) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2")));
    for (const char* tool : {"iptables-restore", "ip6tables-restore"}) {
        // Only opening the host fails, as when a tool is too busy just then.
        refuse(tool, "echo \"$rules\" | grep -q -e 'INPUT ACCEPT' -e 10.9.0.3");
        EXPECT_EQ(refusal_of(fw_disable), "no way") << tool;
        EXPECT_EQ(guests(), FRIENDS) << tool;
        EXPECT_TRUE(CONFIG.on("fw_enabled"));
        EXPECT_TRUE(exists(FW_RULES_V4) && exists(FW_RULES_V6));
        if (tool == std::string("iptables-restore")) {
            EXPECT_EQ(refusal_of([] { fw_apply_with_deadman({"10.9.0.3/32"}, "?"); }),
                      "iptables: no way");
        }
        EXPECT_EQ(guests(), FRIENDS) << tool;
        accept(tool);
    }
    fw_disable();
    EXPECT_EQ(guests(), EVERYBODY);
    EXPECT_FALSE(CONFIG.on("fw_enabled") || CONFIG.has("fw_allow") || exists(FW_RULES_V4));
}

TEST_F(Firewall, ARevertThatFailsIsTriedAgain) {
    fw_apply_with_deadman({"10.9.0.2/32"}, "?", seconds(1));
    replace_file("/run/busy", "");
    refuse("iptables-restore", "rm /run/busy 2>/dev/null");
    wait_for_guests(EVERYBODY);
    EXPECT_FALSE(exists("/run/busy")) << "it never failed";
}

TEST_F(Firewall, AFilterThatIsBusyWhenTheHostStartsKeepsStrangersOutSoonAfter) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32", "fd09::2/128"}, "?")));
    restart_host();
    replace_file("/run/busy", "");
    refuse("iptables-restore", "[ -e /run/busy ]");
    fw_restore_on_boot();
    EXPECT_EQ(guests(), "10.9.0.2 10.9.0.3 fd09::2");
    remove_file("/run/busy");
    wait_for_guests(FRIENDS);
}

TEST_F(Firewall, AListThatGoesBackLocksNobodyOutWhereTheFormerRulesCouldntBeRead) {
    refuse("ip6tables-save", "true");
    fw_apply_with_deadman({"10.9.0.2/32"}, "fd09::2", seconds(2));
    EXPECT_EQ(guests(), FRIENDS);
    wait_for_guests(EVERYBODY);
}

TEST_F(Firewall, NoListComesBackAfterItWasSwitchedOff) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    const std::string waiting = fw_apply_with_deadman({"10.9.0.3/32"}, "?", seconds(2));
    fw_disable();
    std::this_thread::sleep_for(seconds(3));
    EXPECT_EQ(guests(), EVERYBODY);
    EXPECT_FALSE(fw_confirm(waiting));
    fw_restore_on_boot();
    EXPECT_EQ(guests(), EVERYBODY);
}

TEST_F(Firewall, OneAddressCantTakeThePlacesOfAllWhetherItIsOnOrOff) {
    const std::string is_limited =
        "for tool in iptables ip6tables; do test $($tool -S INPUT | grep -c connlimit) = 1; "
        "test $($tool -t raw -S | grep -c notrack) = 1; done";
    for (const auto& [tool, bits] :
         {std::pair("iptables", 32), {"ip6tables", 48}})  // an older panel's
        sh(format(
            "%s -A INPUT ! -i lo -p tcp --syn -m multiport ! --dports 21,40000:40100 -m connlimit "
            "--connlimit-above 300 --connlimit-mask %d -j REJECT --reject-with tcp-reset",
            tool, bits));
    sh("iptables -t raw -A PREROUTING ! -i lo -p tcp --syn -m multiport ! --dports 21,40000:40100 "
       "-m addrtype --dst-type LOCAL -m socket --nowildcard -m hashlimit --hashlimit-above 2/sec "
       "--hashlimit-burst 20 --hashlimit-mode srcip --hashlimit-srcmask 32 "
       "--hashlimit-name half-open -j CT --notrack");
    apply_net_hardening();
    EXPECT_EQ(refusal_of([&] { sh(is_limited); }), "");
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    EXPECT_EQ(refusal_of([&] { sh(is_limited); }), "");
    restart_host();
    fw_restore_on_boot();
    EXPECT_EQ(refusal_of([&] { sh(is_limited); }), "");
    fw_disable();
    EXPECT_EQ(refusal_of([&] { sh(is_limited); }), "");
}

// Connections that begin in the name of 10.9.0.3 and are never answered keep nobody out of there, and
// those that are open still count. Nor does the host remember a flood in the names of many.
TEST_F(Firewall, NobodyIsShutOutInHisOwnName) {
    apply_net_hardening();
    const auto outside = [](const char* script) {
        const RunResult done = run({"ip", "netns", "exec", "outside", "python3", "-c", script});
        EXPECT_TRUE(done.ok()) << done.err;
        return trim(done.out);
    };
    sh("ip netns exec outside iptables -A OUTPUT -p tcp --tcp-flags RST RST -j DROP\n"
       "ip -n outside route add local 10.8.0.0/16 dev lo; ip route add 10.8.0.0/16 via 10.9.0.2");
    outside(R"(
import socket, struct, time
for port in range(20000, 22000):
    sender = "10.9.0.3" if port < 21000 else f"10.8.{port % 10}.{port % 250}"
    line = socket.socket(socket.AF_INET, socket.SOCK_RAW, socket.IPPROTO_TCP)
    line.bind((sender, 0))
    ends = socket.inet_aton(sender) + socket.inet_aton("10.9.0.1") + struct.pack("!HH", 6, 20)
    head = lambda check: struct.pack("!HHIIBBHHH", port, 4711, 1, 0, 5 << 4, 2, 1000, check, 0)
    total = sum(struct.unpack("!16H", ends + head(0)))
    total = (total & 0xffff) + (total >> 16)
    line.sendto(head(~(total + (total >> 16)) & 0xffff), ("10.9.0.1", 0))
    time.sleep(0.001)
)");
    const auto remembered =
        parse_int(trim(read_file("/proc/sys/net/netfilter/nf_conntrack_count")));
    EXPECT_LT(remembered.value_or(9999), 300);
    EXPECT_EQ(guests(), EVERYBODY);
    const std::string open = outside(R"(
import socket, time
lines = []
for _ in range(400):
    line = socket.socket()
    line.setblocking(False)
    line.connect_ex(("10.9.0.1", 80))
    lines.append(line)
    time.sleep(0.002)
time.sleep(2)
def is_open(line):
    try:
        line.send(b"x")
        time.sleep(0.001)
        return line.getsockopt(socket.SOL_SOCKET, socket.SO_ERROR) == 0
    except OSError:
        return False
print(sum(map(is_open, lines)))
)");
    // Those that asked before may have a place for a moment longer.
    EXPECT_NEAR(double(parse_int(open).value_or(0)), 296, 4);
}

TEST_F(Firewall, PortsThatTheHostLeadsElsewhereTakeManyAtOnce) {
    apply_net_hardening();
    sh("iptables -t nat -A PREROUTING -p tcp --dport 7000 -j REDIRECT --to-ports 4711");
    int reached = 0;
    for (int i = 0; i < 60; i++) reached += reaches("10.9.0.3", 7000);
    EXPECT_EQ(reached, 60);
}

TEST_F(Firewall, AnOwnersOwnRulesLetManyInAtOnce) {
    apply_net_hardening();
    sh("iptables -P INPUT DROP; iptables -A INPUT -m conntrack --ctstate ESTABLISHED -j ACCEPT\n"
       "iptables -A INPUT -p tcp --dport 4711 -m conntrack --ctstate NEW -j ACCEPT");
    int reached = 0;
    for (int i = 0; i < 60; i++) reached += reaches("10.9.0.3");
    EXPECT_EQ(reached, 60);
}

TEST_F(Firewall, AFilterForIPv6ThatDoesntWorkIsInNobodysWayWithoutIPv6) {
    sh("ip -6 addr flush dev inner scope global");
    refuse("ip6tables-restore", "true");
    fw_apply_with_deadman({"10.9.0.2/32"}, "?", seconds(1));
    EXPECT_EQ(guests(), "10.9.0.2");
    wait_for_guests("10.9.0.2 10.9.0.3");
    usleep(200'000);
    EXPECT_FALSE(exists("/run/zarnstorage-firewall")) << "it is still being reverted";
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    EXPECT_EQ(refusal_of(fw_disable), "");
    EXPECT_EQ(guests(), "10.9.0.2 10.9.0.3");
}

TEST_F(Firewall, TheStateIsThatOfTheFilterAndNotOfAnotherTable) {
    sh("iptables -t mangle -A INPUT -j ACCEPT");
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"10.9.0.2/32"}, "?")));
    EXPECT_EQ(
        fw_status(),
        (json_object{
            {"on", true}, {"v4", "DROP"}, {"v6", "DROP"}, {"ipv6_on", true}, {"v6_live", true}}));
    fw_disable();
    EXPECT_EQ(fw_status()["v4"], "ACCEPT");
}

TEST_F(Firewall, IPv6IsFilteredBeforeItIsSwitchedOn) {
    ASSERT_TRUE(fw_confirm(fw_apply_with_deadman({"fd09::2/128"}, "10.9.0.2")));
    sh("ip6tables -P INPUT ACCEPT; ip6tables -F");  // a list from before there was IPv6
    fw_apply_with_deadman({"fd09::3/128"}, "10.9.0.2", seconds(3));
    fw_cover_ipv6();
    EXPECT_EQ(guests(), "10.9.0.2 fd09::3");
    wait_for_guests(FRIENDS);
}

}  // namespace
}  // namespace zarn::host
