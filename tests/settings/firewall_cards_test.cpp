#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::settings {
namespace {

using testing::Client;
using testing::Panel;

// The values between these two texts on a page.
std::string between(const std::string& page, const std::string& begin, const std::string& end) {
    const size_t at = page.find(begin);
    if (at == page.npos) return "";
    return page.substr(at + begin.size(), page.find(end, at + begin.size()) - at - begin.size());
}

// Its program has no time for anybody: one client waits, and there is no room for more.
struct BusyPort {
    const Fd listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const Fd client{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::string number;
    explicit BusyPort(uint32_t at = INADDR_LOOPBACK, uint16_t port = 0) {
        sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(at)}};
        auto* const address = reinterpret_cast<sockaddr*>(&place);
        socklen_t size = sizeof place;
        if (bind(listener.get(), address, size) != 0 || listen(listener.get(), 0) != 0 ||
            getsockname(listener.get(), address, &size) != 0 ||
            connect(client.get(), address, size) != 0)
            throw_errno("port");
        number = std::to_string(ntohs(place.sin_port));
    }
};

TEST(FirewallCard, AppliesWhatIsValidAndKeepsWhatIsConfirmed) {
    const testing::TempFolder programs;  // before those of the host
    const std::string path = getenv("PATH");
    setenv("PATH", (programs.path + ":" + path).c_str(), 1);
    Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    setenv("PATH", path.c_str(), 1);
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");
    admin.address = "203.0.113.9";
    const auto save = [&](const std::string& list) {
        return admin.submit(admin.get("/settings"), "",
                            {{"form", "firewall"}, {"fw_enable", "on"}, {"allow", list}});
    };
    for (const auto& [list, bad] : std::vector<std::pair<std::string, std::string>>{
             {" , \n", "(empty)"}, {"10.0.0.1, 0.0.0.0/0 box\n::", "0.0.0.0/0, box, ::"}}) {
        EXPECT_EQ(admin.said(save(list)), "Not a valid IP/CIDR: " + bad);
        EXPECT_TRUE(admin.refused);
    }

    const auto yesterday = admin.get("/settings");
    const auto page = save("198.51.100.7/24, 2001:DB8::1");
    const std::string token = between(page.body, "encodeURIComponent(\"", "\"");
    ASSERT_EQ(token.size(), 22u) << page.body;
    const std::string confirm = "/settings/fw/confirm?token=" + token;
    EXPECT_EQ(alice.get(confirm).status, 403);
    EXPECT_EQ(admin.get("/settings/fw/confirm").as_json(), (json{{"ok", false}}));
    EXPECT_EQ(admin.get(confirm).as_json(), (json{{"ok", true}}));
    EXPECT_EQ(member(panel.settings(), "fw_allow"),
              (json{"198.51.100.0/24", "2001:db8::1/128", "203.0.113.9/32"}));
    EXPECT_TRUE(admin.said(admin.submit(yesterday, "", {{"form", "firewall"}}))
                    .starts_with("These settings have been changed since you opened the page."));
    EXPECT_TRUE(admin.get("/settings").has("filtered (allowlist active)"));
    // The list's IPv6 addresses count where the host has IPv6, though nobody has switched it on here.
    const auto idle = [&] {
        return admin.get("/settings").has("they do nothing until it gets one");
    };
    const auto ticked = [&] { return admin.get("/settings").has("name=\"ipv6_enable\" checked"); };
    EXPECT_TRUE(idle() && !ticked());
    run({"ip", "addr", "add", "2001:db8::5/128", "dev", "lo"});
    EXPECT_TRUE(!idle() && ticked());
    run({"ip", "addr", "del", "2001:db8::5/128", "dev", "lo"});

    run({"mount", "-t", "sysfs", "sysfs", "/sys"});  // with the interfaces of this network alone
    // IPv6 stays off while the list can't hold there.
    replace_file(programs / "ip6tables-restore", "#!/bin/sh\necho no way >&2; exit 1\n", 0755);
    EXPECT_EQ(admin.said(admin.post("/settings", {{"form", "firewall"}, {"ipv6_enable", "on"}})),
              "Firewall apply failed: ip6tables: no way");
    EXPECT_FALSE(truthy(member(panel.settings(), "ipv6_enabled")));
    remove_file(programs / "ip6tables-restore");
    // Switching IPv6 on leaves the list in force, whatever is wrong with the new one.
    run({"sh", "-c", "ip6tables -P INPUT ACCEPT; ip6tables -F"});
    EXPECT_EQ(
        admin.said(admin.post(
            "/settings",
            {{"form", "firewall"}, {"fw_enable", "on"}, {"ipv6_enable", "on"}, {"allow", "box"}})),
        "IPv6 enabled on this box.");
    EXPECT_NE(run({"ip6tables-save"}).out.find(":INPUT DROP"), std::string::npos);
    // It is switched off for nobody whose only way in it is.
    for (const auto& [address, why] : std::vector<std::pair<std::string, std::string>>{
             {"2001:db8::1", "You are connected over IPv6"},
             {"203.0.113.9", "This box has no IPv4 address"}}) {
        admin.address = address;
        EXPECT_TRUE(admin.said(admin.post("/settings", {{"form", "firewall"}})).starts_with(why));
        EXPECT_EQ(member(panel.settings(), "ipv6_enabled"), true);
    }

    replace_file(panel.data + "/le-inflight", "");
    EXPECT_TRUE(admin.said(admin.post("/settings", {{"form", "firewall"}, {"ipv6_enable", "on"}}))
                    .starts_with("A certificate renewal is validating right now"));
    remove_file(panel.data + "/le-inflight");
    EXPECT_EQ(admin.said(admin.post("/settings", {{"form", "firewall"}, {"ipv6_enable", "on"}})),
              "Access filtering disabled — all addresses allowed.");
    EXPECT_TRUE(member(panel.settings(), "fw_allow").is_null());
}

TEST(NetworkCard, SparesWhatChangedSinceAndLinksToAnIPv6Host) {
    run({"sh", "-ec",
         "ip link add eth7 type veth peer name eth8; ip addr add 192.0.2.10/24 dev eth7\n"
         "ip link set eth8 up; ip link set eth7 up; ip route add default via 192.0.2.1\n"
         "mkdir -p /etc/network; echo 'iface eth7 inet dhcp' >/etc/network/interfaces"});
    Panel panel;
    Client admin = panel.signed_in("admin");
    const auto yesterday = admin.get("/settings");
    run({"ip", "route", "replace", "default", "via", "192.0.2.2"});
    EXPECT_TRUE(admin.said(admin.submit(yesterday, "", {{"form", "network"}}))
                    .starts_with("These settings have been changed since you opened the page."));
    const auto page = admin.post(
        "/settings", {{"form", "network"}, {"mode", "static"}, {"address", "192.0.2.20/24"}},
        {{"X-Forwarded-Host", "[fd09::1]:8443"}});
    EXPECT_TRUE(page.has("href=\"https://[fd09::1]:8443/net/confirm?token=")) << page.body;
}

TEST(PublicPortCard, RefusesPortsOfTheBoxAndGoesBackWhenApacheDoesntFollow) {
    run({"rm", "-rf", "/etc/apache2"});
    Panel panel;
    Client admin = panel.signed_in("admin");
    const auto save = [&](const char* on, const std::string& port) {
        return admin.said(admin.post(
            "/settings",
            {{"form", "public_dl"}, {"public_dl_enable", on}, {"public_dl_port", port}}));
    };
    const std::string own = std::to_string(panel.port);
    for (const auto& [port, why] : std::vector<std::pair<std::string, std::string>>{
             {"x", "not a number"},
             {"65536", "must be between 1 and 65535"},
             {"22", "port 22 is used by this box (panel/SSH/FTP/HTTP)"},
             {own, "port " + own + " is used by this box (panel/SSH/FTP/HTTP)"},
             {"40100", "port 40100 is in the passive-FTP range"}})
        EXPECT_EQ(save("on", port), "Port not allowed: " + why + ".");

    const BusyPort busy, on_one_address(INADDR_LOOPBACK + 1);
    for (const std::string& port : {busy.number, on_one_address.number})
        EXPECT_EQ(save("on", port), "Port not allowed: port " + port + " is already in use.");

    const Values links{{"form", "upload_links"}, {"upload_links_enable", "on"}};
    const std::string missing =
        "Apache is not installed on this box. Links work all the same, at the address of the "
        "panel.";
    EXPECT_EQ(save("on", "8600"), "Could not apply the public link port: " + missing);
    EXPECT_TRUE(admin.follow(admin.post("/settings", links)).has(missing));

    make_folders("/etc/apache2/sites-enabled");
    const std::string site = "/etc/apache2/sites-enabled/zarn-public-dl.conf";
    panel.answer("apache2ctl", "exit 1");
    EXPECT_EQ(save("on", "8600"),
              "Could not apply the public link port: Apache rejected the vhost — reverted (check "
              "the TLS certificate exists).");
    EXPECT_FALSE(exists(site));
    EXPECT_FALSE(truthy(member(panel.settings(), "public_dl_enabled")));

    // Apache as far as it matters here: it listens where its site says.
    panel.answer("apache2ctl", "exit 0");
    panel.answer("systemctl", R"([ "$2" = apache2 ] || exit 0
cd /run
listens() { grep -q "$(printf :%04X $1) 0*:0000 0A" /proc/net/tcp; }
if [ -e apache ]; then
    kill $(cat apache); rm apache
    while listens $(cat apache-port); do sleep 0.1; done
fi
port=$(sed -n 's/^Listen //p' /etc/apache2/sites-enabled/zarn-public-dl.conf 2>/dev/null)
if [ -n "$port" ] && [ "$port" != 8602 ]; then
    python3 -c 'import socket, sys, time
here = socket.create_server(("127.0.0.1", int(sys.argv[1])), backlog=4000)
time.sleep(600)' $port >/dev/null 2>&1 &
    echo $! >apache; echo $port >apache-port
    until listens $port; do sleep 0.1; done
fi)");
    {
        const BusyPort usual(INADDR_LOOPBACK, 8444);
        EXPECT_TRUE(admin.follow(admin.post("/settings", links))
                        .has("opened automatically: port 8444 is already in use."));
        EXPECT_FALSE(exists(site)) << "Apache would end, and nobody reach the panel";
    }
    EXPECT_EQ(save("on", "8600"), "Public link port ENABLED on :8600.");
    EXPECT_EQ(save("on", "8600"), "Public link port ENABLED on :8600.") << "in its own way";
    EXPECT_EQ(save("on", "8602"),
              "Could not apply the public link port: Apache did not start listening on port 8602.");
    EXPECT_NE(read_file(site).find("Listen 8600\n"), std::string::npos);
    EXPECT_EQ(member(panel.settings(), "public_dl_port"), 8600);
    const std::string follows = read_file(panel.data + "/../answers/systemctl");
    panel.answer("apache2ctl", "exit 1");  // there is a mistake in another site
    panel.answer("systemctl", "[ \"$1\" != restart ] || touch /run/restarted; exit 1");
    EXPECT_EQ(save("", "x"),
              "Could not apply the public link port: Apache did not stop listening on port 8600.");
    EXPECT_FALSE(exists("/run/restarted")) << "it would have ended, and nobody reach the panel";
    EXPECT_EQ(member(panel.settings(), "public_dl_enabled"), true) << "strangers still get in";
    EXPECT_TRUE(exists(site));
    panel.answer("apache2ctl", "exit 0");
    panel.answer("systemctl", follows);
    EXPECT_EQ(save("", "x"), "Public link port disabled on :8600.");
    EXPECT_FALSE(exists(site));
    EXPECT_EQ(admin.said(admin.post("/settings", links)), "Upload links ENABLED (default 24 h).");
    EXPECT_TRUE(exists(site)) << "guests need the port";

    const auto filter =
        admin.post("/settings", {{"form", "firewall"}, {"fw_enable", "on"}, {"allow", "10.0.0.1"}});
    const std::string token = between(filter.body, "encodeURIComponent(\"", "\"");
    ASSERT_EQ(admin.get("/settings/fw/confirm?token=" + token).as_json(), (json{{"ok", true}}));
    // The panel ends before Apache and the filter follow, and before Apache alone has.
    for (const auto& [program, port, otherwise] :
         std::vector<std::tuple<std::string, std::string, std::string>>{
             {"a2enmod", "8601", "exit 0"}, {"systemctl", "8603", follows}}) {
        panel.answer(program, "kill -9 $PPID");
        EXPECT_THROW(save("on", port), std::runtime_error);
        panel.kill();
        panel.answer(program, otherwise);
        panel.start();
        EXPECT_NE(read_file(site).find("Listen " + port + "\n"), std::string::npos);
        EXPECT_NE(run({"iptables-save"}).out.find("--dport " + port + " -j ACCEPT"),
                  std::string::npos);
        EXPECT_TRUE(run({"bash", "-c", "</dev/tcp/127.0.0.1/" + port}).ok()) << port;
    }
    panel.kill();
    run({"sh", "-c", "kill $(cat /run/apache)"});
}

}  // namespace
}  // namespace zarn::settings
