/*
 * Takes changes of the network through apply, waiting, and confirm or revert, on real interfaces
 * and files, first by direct calls and then through the panel's settings form. SetUp gives each
 * test the same starting state, and expect_as_before checks that a revert has brought it back. The
 * token returned by net_apply_with_deadman ties the later net_confirm or net_revert to that one
 * change. Part of applying runs in a background thread, so tests that look at live addresses first
 * wait for it.
 */
#include "host/network.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/constants.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::host {
namespace {

using testing::Client;
using testing::Panel;
using testing::refusal_of;

// With everything that a file written by hand can hold.
constexpr const char* BY_HAND =
    "# by hand\n#iface eth7 inet static\nauto eth7\niface eth7 inet dhcp\n    wpa-psk s\xff"
    "cret\n\n";
// Interface, mode, address with prefix, gateway and DNS servers, in that order; the later ones may
// be left out, as in {"eth7", "dhcp"}.
const NetConfig FIXED{"eth7", "static", "192.0.2.20/24", "192.0.2.1", "192.0.2.53 192.0.2.54"};

// Stands a veth pair in for a network card: eth7 is the card under test and eth8 the far end of
// its cable, so taking eth8 down unplugs eth7.
class Network : public ::testing::Test {
  protected:
    void SetUp() override {
        // Deleting one end removes both. The result goes unchecked because there may be no pair
        // yet.
        run({"ip", "link", "del", "eth7"});
        // The order counts: the kernel accepts the default route only once eth7 is up with an
        // address whose subnet contains 192.0.2.1.
        for (const char* words : {"link add eth7 type veth peer name eth8", "link set eth8 up",
                                  "addr add 192.0.2.10/24 dev eth7", "link set eth7 up",
                                  "route add default via 192.0.2.1"}) {
            auto command = split_words(words);
            command.insert(command.begin(), "ip");
            ASSERT_TRUE(run(command).ok()) << words;
        }
        make_folders(parent_path(NET_CONF));
        for (const std::string file : {NET_BAK, RESOLV_BAK, NET_MARKER.c_str()}) remove_file(file);
        replace_file(NET_CONF, BY_HAND, 0600);
        // A link, so that the tests can tell whether a change replaces resolv.conf itself or
        // writes through to the target.
        replace_link(RESOLV_CONF, "/run/resolv");
        replace_file("/run/resolv", "nameserver 192.0.2.3\n");
    }
    // A change goes on in the background, and would take the next test's address away.
    void TearDown() override {
        // grep succeeds while a thread of this process has exactly this name, so the loop ends
        // when the last such thread is gone. The pid is put in here because the shell is a process
        // of its own.
        const std::string busy = format("grep -qx net-apply /proc/%d/task/*/comm", getpid());
        while (run({"sh", "-c", busy}).ok()) usleep(50'000);
    }
    void expect_as_before() {
        EXPECT_EQ(read_file(NET_CONF), BY_HAND);
        // The mask drops the file type bits, which leaves 0600 of 0100600.
        EXPECT_EQ(stat_of(NET_CONF)->st_mode & 07777, 0600u);
        EXPECT_EQ(real_path(RESOLV_CONF), "/run/resolv");
        EXPECT_EQ(read_file(RESOLV_CONF), "nameserver 192.0.2.3\n");
        EXPECT_FALSE(net_change_pending());
    }
};

TEST_F(Network, IsReadFromTheKernelAndTheHostsFiles) {
    // No file mentions this address or gateway, so they must come from the kernel; the address was
    // added by hand, so "dhcp" must come from NET_CONF.
    const auto now = net_status();
    EXPECT_EQ(now.iface, "eth7");
    EXPECT_EQ(now.ip, "192.0.2.10/24");
    EXPECT_EQ(now.gateway, "192.0.2.1");
    EXPECT_EQ(now.mode, "dhcp") << "what is commented out doesn't count";
    EXPECT_EQ(now.dns, "192.0.2.3");
}

TEST_F(Network, WithoutAGatewayItIsTheCardThatHasItsCable) {
    run({"ip", "route", "del", "default"});
    run({"ip", "link", "set", "eth8", "down"});  // the other end of eth7
    run({"ip", "link", "add", "eth9", "type", "veth", "peer", "name", "eth10"});
    for (const char* end : {"eth9", "eth10"}) run({"ip", "link", "set", end, "up"});
    // The kernel notes a cable within a second.
    for (int i = 0; i < 100 && net_status().iface != "eth10"; i++) usleep(50'000);
    EXPECT_EQ(net_status().iface, "eth10") << "the first of the two";
    // Takes eth10 along. SetUp clears away only eth7 and its peer, so this pair would stay for the
    // next test.
    run({"ip", "link", "del", "eth9"});
}

TEST_F(Network, AChangeRevertsToWhatWasConfirmedLast) {
    const auto first = net_apply_with_deadman(FIXED);
    // The old auto line is kept and follows the new stanza, which has taken the place of the dhcp
    // one.
    EXPECT_TRUE(read_file(NET_CONF).ends_with(
        "\nallow-hotplug eth7\niface eth7 inet static\n    address 192.0.2.20/24\n"
        "    gateway 192.0.2.1\n    dns-nameservers 192.0.2.53 192.0.2.54\n\nauto eth7\n"));
    EXPECT_TRUE(
        read_file(RESOLV_CONF).ends_with("\nnameserver 192.0.2.53\nnameserver 192.0.2.54\n"));
    EXPECT_EQ(read_file("/run/resolv"), "nameserver 192.0.2.3\n");
    EXPECT_EQ(stat_of(NET_BAK)->st_mode & 07777, 0600u) << "it holds a password";

    const auto second = net_apply_with_deadman({"eth7", "static", "192.0.2.30/24"});
    net_revert(first);  // its timer ends while the second one waits
    EXPECT_NE(read_file(NET_CONF).find("192.0.2.30/24"), std::string::npos);
    EXPECT_FALSE(net_confirm(first));
    net_revert(second);
    expect_as_before();
    EXPECT_FALSE(net_confirm(second));
}

TEST_F(Network, OtherInterfacesAndIPv6StayAsTheyAre) {
    // What is left of the file below once eth7's IPv4 part is taken out. eth7 disappears from the
    // allow-hotplug line but old0 stays on it. old0, which had the address and gateway that FIXED
    // gives to eth7, ends up manual with no options, while backup0 keeps its 10.88.0.2.
    const std::string others =
        "\nauto eth7 backup0\niface backup0 inet static\n    address 10.88.0.2/24\n"
        "iface eth7 inet6 static\n    address fd07::2/64\n"
        "\nallow-hotplug old0\niface old0 inet manual\n";
    replace_file(NET_CONF,
                 "source-directory /etc/network/interfaces.d\nauto lo eth7 backup0\n"
                 "iface lo inet loopback\niface backup0 inet static\n"
                 "    address 10.88.0.2/24\niface eth7 inet dhcp\n    hostname box\n"
                 "iface eth7 inet6 static\n    address fd07::2/64\n"
                 "allow-hotplug eth7 old0\niface old0 inet static\n    mtu 1500\n"
                 "    address 192.0.2.20\n    gateway 192.0.2.1\n");
    // The second round starts from the first one's output, so stanzas or auto lines that pile up
    // with each change would show.
    for (int i = 0; i < 2; i++) {
        net_apply_with_deadman(FIXED);
        EXPECT_EQ(read_file(NET_CONF), net_render(FIXED) + others);
    }
}

TEST_F(Network, AnAddressThatNobodyElseGivesBackReturnsWithTheRevert) {
    const auto change = net_apply_with_deadman(FIXED);
    // Called early just to wait for the background thread, which takes the address away.
    TearDown();
    ASSERT_EQ(net_status().ip, "") << "the network never restarted";
    net_revert(change);
    EXPECT_EQ(net_status().ip, "192.0.2.10/24");
    EXPECT_EQ(net_status().gateway, "192.0.2.1");
}

TEST_F(Network, AConfirmedChangeStays) {
    // No change is waiting for this backup, so its text must not come back as the last confirmed
    // state in the revert at the end.
    replace_file(NET_BAK, "left by an earlier change\n");
    const testing::TempFolder answers;
    setenv("ZARN_ANSWERS", answers.path.c_str(), 1);
    // Stands in for systemctl: "stop" hangs until /run/slow exists, which holds the change at the
    // point where the old address is still there. Other commands return at once.
    replace_file(answers / "systemctl",
                 "#!/bin/sh\nwhile [ $1 = stop ] && [ ! -e /run/slow ]; do sleep 0.05; done\n",
                 0755);
    const auto change = net_apply_with_deadman(FIXED);
    EXPECT_FALSE(net_confirm(""));
    EXPECT_FALSE(net_confirm("guessed"));
    for (int i = 0; i < 3; i++, sleep(1))
        EXPECT_FALSE(net_confirm(change)) << "nobody has seen the new address yet";
    // Lets the stop finish. The refusals so far must not have used up the token, as the same one
    // is accepted below.
    replace_file("/run/slow", "");
    while (!net_status().ip.empty()) usleep(10'000);
    // The address goes a little before the background thread is ready for a confirmation.
    usleep(200'000);
    EXPECT_TRUE(net_confirm(change));
    EXPECT_FALSE(net_confirm(change)) << "once";
    const std::string confirmed = read_file(NET_CONF);
    net_revert(change);
    net_restore_on_boot();
    EXPECT_EQ(read_file(NET_CONF), confirmed);

    net_revert(net_apply_with_deadman({"eth7", "dhcp"}));
    EXPECT_EQ(read_file(NET_CONF), confirmed) << "the new last state";
}

TEST_F(Network, AChangeThatCantBeWrittenLeavesTheEarlierOneWaiting) {
    const auto first = net_apply_with_deadman(FIXED);
    const std::string text = read_file(NET_CONF);
    // Even root can't write or replace an immutable file, whereas permission bits wouldn't stop
    // it.
    ASSERT_TRUE(run({"chattr", "+i", NET_CONF}).ok());
    const std::string refusal = refusal_of([] { net_apply_with_deadman({"eth7", "dhcp"}); });
    EXPECT_THROW(net_revert(first), OsError) << "it is tried again";
    // Cleared before the remaining checks, since the revert below and the next SetUp have to write
    // this file.
    run({"chattr", "-i", NET_CONF});
    EXPECT_TRUE(refusal.starts_with("cannot write network config: ")) << refusal;
    EXPECT_EQ(read_file(NET_CONF), text);
    net_revert(first);
    expect_as_before();

    remove_file(NET_CONF);
    EXPECT_TRUE(refusal_of([] {
                    net_apply_with_deadman(FIXED);
                }).starts_with("cannot read /etc/network/interfaces"));
}

TEST_F(Network, AnAdministratorChangesItFromTheSettings) {
    Panel panel;
    Client admin = panel.signed_in("admin");
    // The address by which the browser reached the panel; the confirmation links further down take
    // their port and one of their hosts from it.
    admin.headers.set("Host", "[2001:db8::7]:8443");
    auto post = [&](const std::string& address, const std::string& gateway, const std::string& dns,
                    const std::string& mode = "static") {
        return admin.post("/settings", {{"form", "network"},
                                        {"mode", mode},
                                        {"address", address},
                                        {"gateway", gateway},
                                        {"dns", dns}});
    };
    const std::string address = "Enter a valid address with prefix, e.g. 192.168.1.50/24.",
                      subnet =
                          "The gateway is not in the address's subnet — the server would have "
                          "no route out.";
    // Each row is refused for one reason, except the last, whose two messages are joined by a
    // space. The gateway with a line break would otherwise add a line of its own to NET_CONF.
    for (const auto& [typed, gateway, dns, said] : std::vector<std::array<std::string, 4>>{
             {"192.0.2.20", "", "", address},
             {"2001:db8::1/64", "", "", address},
             {"192.0.2.20/24", "fe80::1%a\n up touch /x", "", "Invalid gateway IP."},
             {"192.0.2.20/24", "192.0.2.20", "", "Invalid gateway IP."},
             {"192.0.2.20/24", "10.0.0.1", "", subnet},
             {"192.0.2.20/24", "2001:db8::1", "", subnet},
             {"x", "", "8.8.8.0/24",
              address + " DNS servers must be plain IPs (e.g. 8.8.8.8), not a CIDR or anything "
                        "else."}})
        EXPECT_EQ(admin.said(post(typed, gateway, dns)), said) << typed << " " << gateway;
    EXPECT_EQ(admin.said(post("", "", "", "dhcp")),
              "No changes — the settings are already active.");
    EXPECT_EQ(read_file(NET_CONF), BY_HAND);

    // Fetched before the DNS server changes, so the form submitted from it describes a state that
    // no longer holds.
    const auto page = admin.get("/settings");
    replace_file("/run/resolv", "nameserver 192.0.2.9\n");  // by somebody else
    EXPECT_TRUE(
        admin
            .said(admin.submit(
                page, "", {{"form", "network"}, {"mode", "static"}, {"address", "192.0.2.10/24"}}))
            .starts_with("These settings have been changed since you opened the page."));
    // Put back because expect_as_before compares with this text.
    replace_file("/run/resolv", "nameserver 192.0.2.3\n");

    // The address that the interface has already; only the file says something else.
    const auto waits = post("192.0.2.10/24", "192.0.2.1", "192.0.2.3");
    ASSERT_EQ(waits.status, 200);
    EXPECT_TRUE(waits.has("https://192.0.2.10:8443/net/confirm?token="));
    EXPECT_TRUE(waits.has("https://[2001:db8::7]:8443/net/confirm?token="));
    const auto again = post("192.0.2.10/24", "192.0.2.1", "192.0.2.3");
    EXPECT_EQ(again.status, 200) << "it would revert otherwise";

    panel.kill();  // and nobody is left to wait for a confirmation
    panel.start();
    expect_as_before();
    EXPECT_FALSE(lstat_of(NET_BAK));
    EXPECT_NE(panel.log().find("network: reverted an unconfirmed change at boot"),
              std::string::npos);
    EXPECT_TRUE(std::ranges::count(panel.commands(), std::string("systemctl restart networking")));

    // The wait below takes the missing address as its signal, so the address has to be there
    // first; "replace" works whether or not it still is.
    run({"ip", "addr", "replace", "192.0.2.10/24", "dev", "eth7"});
    ASSERT_EQ(post("192.0.2.20/24", "192.0.2.1", "").status, 200);
    const json marker = parse_json(read_file(panel.data + "/net-change.json"));
    const std::string link = "/net/confirm?token=" + text_of(member(marker, "token"));
    // Not signed in: the token in the link has to be enough, since a browser has no session at the
    // new address.
    Client stranger = panel.client();
    EXPECT_TRUE(stranger.get("/net/confirm?token=x").has("Link no longer valid"));
    EXPECT_TRUE(stranger.get(link).has("Confirming automatically…")) << "not yet";
    EXPECT_EQ(member(stranger.get(link + "&ajax=1").as_json(), "early"), true);
    while (!net_status().ip.empty()) usleep(10'000);
    usleep(200'000);
    EXPECT_EQ(member(stranger.get(link + "&ajax=1").as_json(), "ok"), true);
    // A used token confirms nothing more, but "kept" still tells a repeated request that the
    // change stands. An unknown token gets false there.
    EXPECT_EQ(stranger.get(link + "&ajax=1").as_json(),
              json({{"ok", false}, {"early", false}, {"kept", true}}));
    EXPECT_EQ(member(stranger.get("/net/confirm?token=x&ajax=1").as_json(), "kept"), false);

    // The card has another name by now, and somebody has just asked for an address by hand.
    replace_file(NET_CONF, "auto old0\niface old0 inet dhcp\n");
    // eth7 has lost its address, so no gateway can be reached through it; a route by device alone
    // still marks it as the card in use.
    run({"ip", "route", "add", "default", "dev", "eth7"});
    ASSERT_EQ(post("", "", "", "dhcp").status, 200) << "the next start would bring up no card";
    EXPECT_NE(read_file(NET_CONF).find("\niface eth7 inet dhcp\n"), std::string::npos);
}

}  // namespace
}  // namespace zarn::host
