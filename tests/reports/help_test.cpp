// The help book, made by a real panel in a "static/help" of its own.
#include <gtest/gtest.h>

#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::reports {
namespace {

using testing::Client;
using testing::Panel;
using testing::TempFolder;

struct HelpBook : ::testing::Test {
    const std::string folder =
        parent_path(parent_path(real_path("/proc/self/exe"))) + "/static/help";
    const std::string book = format("zarnstorage-help-%s.pdf", APP_VERSION);

    void mount(const std::vector<std::string>& what) {
        std::vector<std::string> command{"mount"};
        command.insert(command.end(), what.begin(), what.end());
        command.push_back(folder);
        ASSERT_EQ(run(command).status, 0);
    }
    void TearDown() override { run({"umount", "-l", folder}); }

    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const Entry& entry : list_folder(folder)) names.push_back(entry.name);
        return names;
    }
    static void wait_until(const std::function<bool()>& done) {
        for (const double end = steady_now() + 60; !done() && steady_now() < end;) usleep(10000);
        EXPECT_TRUE(done());
    }
};

TEST_F(HelpBook, IsMadeOnceForAVersionAndKept) {
    const TempFolder own;
    for (const char* name : {"zarnstorage-help-2.54.pdf", "notes.pdf"})
        replace_file(own / name, "");
    mount({"--bind", own.path});
    Panel panel;
    Client client = panel.signed_in("admin");  // the panel answers while the book is made
    wait_until([&] { return exists(own / book); });
    EXPECT_EQ(names().size(), 2u);
    EXPECT_TRUE(exists(own / "notes.pdf"));

    const auto reply = client.get("/help.pdf");
    EXPECT_EQ(reply.headers.get("Content-Disposition"), "inline; filename=zarnstorage-help.pdf");
    EXPECT_TRUE(reply.body.starts_with("%PDF-"));
    EXPECT_EQ(reply.body, read_file(own / book));
    panel.kill();
    replace_file(own / book, "kept");
    panel.start();
    EXPECT_EQ(client.get("/help.pdf").body, "kept");
}

TEST_F(HelpBook, ADamagedPictureStopsOnlyTheBook) {
    const std::string picture = read_file(folder + "/login.png");
    std::string bent = picture;
    bent[bent.size() / 2] ^= 1;
    const TempFolder own;
    mount({"--bind", own.path});
    for (const std::string& damaged :
         {picture.substr(0, picture.size() / 2), bent, std::string("?")}) {
        replace_file(own / "login.png", damaged);
        Panel panel;
        panel.may_fail = true;
        wait_until([&] {
            return panel.log().find("WARNING help pdf prewarm: login.png can't be shown") !=
                   std::string::npos;
        });
        Client client = panel.signed_in("admin");
        EXPECT_EQ(client.get("/help.pdf").status, 500);
        EXPECT_EQ(client.get("/help").status, 200);
        replace_file(own / "login.png", picture);
        EXPECT_EQ(client.get("/help.pdf").status, 200);
        remove_file(own / book);
    }
}

TEST_F(HelpBook, AFullDiskKeepsNothingOfIt) {
    mount({"-t", "tmpfs", "-o", "size=64k", "tmpfs"});
    const Panel panel;
    EXPECT_TRUE(panel.signed_in("admin").get("/help.pdf").body.starts_with("%PDF-"));
    EXPECT_EQ(names(), std::vector<std::string>());
}

// An address of IPv6 stands in brackets where a port follows.
TEST(Help, NamesThisHostAsTheBrowserDoes) {
    const Panel panel;
    Client client = panel.signed_in("admin");
    for (const auto& [host, shown, in_address] :
         {std::tuple{"192.0.2.10:8443", "192.0.2.10", "192.0.2.10"},
          std::tuple{"[2001:db8::1]:8443", "2001:db8::1", "[2001:db8::1]"},
          std::tuple{"box.example", "box.example", "box.example"}}) {
        const auto page = client.get("/help", {{"X-Forwarded-Host", host}});
        EXPECT_TRUE(page.has(format("<code>%s</code>", shown))) << host;
        EXPECT_TRUE(page.has(format("ftp://%s:21\n", in_address))) << host;
    }
}

}  // namespace
}  // namespace zarn::reports
