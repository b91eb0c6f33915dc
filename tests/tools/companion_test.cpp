/*
 * Checks that both programs beside the panel print their version even when --force is given too,
 * call no tool meanwhile and stay free of the panel's heavy libraries.
 */
#include "tools/companion.h"

#include <gtest/gtest.h>

using namespace zarn;
using namespace zarn::testing;

TEST(Companions, AnswerForTheirVersionAndNeedNoLibraryOfThePanel) {
    for (const std::string name : {"watchdog", "ntp-sync"}) {
        const std::string folder = name == "watchdog" ? name : "ntp", program = "zarn-" + name;
        const Companion companion("deploy/" + folder + "/" + program + ".dist/" + program);
        for (auto tool : {"systemctl", "date"}) companion.tool(tool);
        const auto result = companion.run({"--force", "--version", "--version"});
        EXPECT_EQ(result.out, "zarnstorage " + program + "\n");
        EXPECT_EQ(result.err, "");
        EXPECT_EQ(result.status, 0);
        EXPECT_EQ(companion.calls(), "");

        const std::string libraries = run({"ldd", companion.program}).out;
        // Shows that ldd listed something; on empty output the checks below would pass as well.
        EXPECT_NE(libraries.find("libc.so"), libraries.npos);
        for (auto heavy : {"libcrypto", "libssl", "libcurl", "libsqlite", "libutf8proc"})
            EXPECT_EQ(libraries.find(heavy), libraries.npos) << heavy;
    }
}
