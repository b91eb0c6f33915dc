// Root's command, beside a running panel and without one.
#include "admin/fixture.h"
#include "platform/folder.h"
#include "platform/local_socket.h"
#include "support/trouble.h"

namespace zarn::admin {
namespace {

using testing::Reply;

// Runs the panel's program a second time with --rescue, pointed by its environment at the data
// folder and port of the panel under test, so that it works on the same settings whether that
// panel runs or not.
struct Rescue : Admin {
    RunResult rescue(std::vector<std::string> words = {}) const {
        words.insert(words.begin(), {panel.program, "--rescue"});
        return run(words, {.env = {{"QUENLO_DIR", panel.data},
                                   {"ZARN_BIND_PORT", std::to_string(panel.port)}}});
    }
    // 302 means signed in; 200 is the login page again, so the password was refused.
    int sign_in(const std::string& user, const std::string& password) const {
        return panel.client().post("/login", {{"username", user}, {"password", password}}).status;
    }
    // The first line that -S prints for a chain is its default policy, such as "-P INPUT DROP".
    static std::string policy(const char* tool = "iptables") {
        return split(run({tool, "-S", "INPUT"}).out, "\n").at(0);
    }
};

TEST_F(Rescue, GivesAnyUserANewPassword) {
    // Whoever has forgotten his password tries others first.
    for (int i = 0; i < 8; i++) sign_in("admin", "perhaps-" + std::to_string(i));
    for (const std::string user : {"admin", "alice"}) {
        // The administrator is helped beside the running panel, alice while it is stopped; both
        // must end the same.
        if (user == "alice") panel.kill();
        const RunResult said = rescue({user});
        EXPECT_EQ(said.status, 0) << said.err;
        if (user == "alice") panel.start();
        // The new password is the last word of the output, so everything after the last space is
        // taken.
        const std::string password = trim(said.out.substr(said.out.rfind(' ')));
        // A session from before the change has ended too, not just the old password.
        EXPECT_EQ((user == "admin" ? admin : alice).get("/").location(), "/login?next=/");
        EXPECT_EQ(sign_in(user, Panel::password_of(user)), 200);
        // What the panel saves next takes nothing back.
        Client client = panel.client();
        client.post("/login", {{"username", user}, {"password", password}});
        EXPECT_EQ(client.get("/").location(), "/change-password") << said.out;
        EXPECT_TRUE(truthy(panel.settings()["web_users"].at(user).at("must_change_pw")));
        EXPECT_EQ(panel.log().find(password), std::string::npos);
    }
}

TEST_F(Rescue, HelpsRootAlone) {
    const std::string socket = format("/run/zarnstorage-%d-rescue.sock", panel.port);
    ASSERT_TRUE(exists(socket));
    // As a user without root's rights or groups, "test -w" must end with 1: whoever could write to
    // the socket could ask for a new password.
    EXPECT_EQ(run({"setpriv", "--reuid=65534", "--clear-groups", "test", "-w", socket}).status, 1);
}

TEST_F(Rescue, ChangesNothingWhereItCant) {
    // Runs the command, checks that it failed, printed nothing to standard output and left the
    // settings equal, and returns its error text for the caller to look into.
    const auto refusal = [&](const std::vector<std::string>& words) {
        const json_object before = panel.settings();
        const RunResult said = rescue(words);
        EXPECT_NE(said.status, 0);
        EXPECT_EQ(said.out, "");
        EXPECT_EQ(panel.settings(), before);
        return said.err;
    };
    for (const bool running : {true, false}) {
        if (!running) panel.kill();
        EXPECT_NE(refusal({"nobody"}).find("no user \"nobody\"; its administrators: admin"),
                  std::string::npos);
        // An empty name isn't the same as no name: without this refusal an unset variable in a
        // script would open the firewall.
        EXPECT_NE(refusal({""}).find("switches access filtering off"), std::string::npos);
        testing::make_read_only(panel.data);
        EXPECT_NE(refusal({"admin"}).find("readonly"), std::string::npos);
        // Takes the read-only mount away again, or the next round and the restart below would meet
        // it.
        run({"umount", "-l", panel.data});
    }
    panel.start();
    EXPECT_EQ(sign_in("admin", Panel::password_of("admin")), 302);
    panel.kill();
    // An empty data folder must stay empty: the command may not create settings just by looking
    // for them.
    run({"find", panel.data, "-mindepth", "1", "-delete"});
    EXPECT_EQ(rescue({"admin"}).err,
              "zarnstorage-rescue: there are no settings in " + panel.data + "\n");
    EXPECT_EQ(list_folder(panel.data).size(), 0u);
}

// The list was made in another network.
TEST_F(Rescue, LetsEverybodyInAgain) {
    for (const bool running : {true, false}) {
        const Reply page = admin.post(
            "/settings", {{"form", "firewall"}, {"fw_enable", "on"}, {"allow", "192.0.2.0/24"}});
        const std::string begin = "encodeURIComponent(\"";
        // The token is the 22 characters after the opening quote in the page's script.
        const std::string token = page.body.substr(page.body.find(begin) + begin.size(), 22);
        // With the panel running, the rules are in force but not yet saved as enabled. In the
        // other round they are confirmed, so the command has to change the saved settings as well.
        if (!running) admin.get("/settings/fw/confirm?token=" + token);  // else it still waits
        ASSERT_EQ(truthy(member(panel.settings(), "fw_enabled")), !running);
        ASSERT_EQ(policy(), "-P INPUT DROP");
        // Somebody pressed Ctrl-C before he had asked.
        connect_to(format("/run/zarnstorage-%d-rescue.sock", panel.port));
        EXPECT_EQ(rescue({"nobody"}).status, 1);
        EXPECT_EQ(policy(), "-P INPUT DROP");
        if (!running) panel.kill();
        const RunResult said = rescue();
        EXPECT_EQ(said.status, 0) << said.err;
        EXPECT_TRUE(said.out.starts_with("Access filtering is off")) << said.out;
        for (const char* tool : {"iptables", "ip6tables"})
            EXPECT_EQ(policy(tool), "-P INPUT ACCEPT") << running;
        // The restart proves that the filter is off in the settings too; otherwise the panel would
        // set DROP again.
        panel.kill();
        panel.start();
        EXPECT_EQ(policy(), "-P INPUT ACCEPT");
    }
}

}  // namespace
}  // namespace zarn::admin
