#include "host/privileged.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files.h"
#include "support/panel.h"

namespace zarn::host {
namespace {

using std::chrono::seconds;
using testing::TempFolder;

// The stand-ins of the private host write down their calls and run a unit's command directly.
class Privileged : public ::testing::Test {
  protected:
    void SetUp() override {
        mkdir((folder_ / "answers").c_str(), 0755);
        setenv("ZARN_COMMANDS", (folder_ / "commands").c_str(), 1);
        setenv("ZARN_ANSWERS", (folder_ / "answers").c_str(), 1);
        make_folders("/run/systemd/system");
    }
    void TearDown() override { rmdir("/run/systemd/system"); }
    std::string commands() {
        return exists(folder_ / "commands") ? read_file(folder_ / "commands") : "";
    }
    void answer(const std::string& program, const std::string& script) {
        replace_file(folder_ / ("answers/" + program), "#!/bin/sh\n" + script + "\n", 0755);
    }
    TempFolder folder_;
};

TEST_F(Privileged, CommandsAreUnitsWhereTheServiceManagerRuns) {
    EXPECT_EQ(run_priv({"sh", "-c", "exit 3"}).status, 3);
    const std::string
        call = commands(),
        begin = "systemd-run --quiet --wait --collect --service-type=oneshot --unit=zarn-priv-";
    ASSERT_EQ(call.substr(0, begin.size()), begin);
    EXPECT_EQ(call.substr(begin.size()).find_first_not_of("0123456789abcdef"), 8u);
    EXPECT_EQ(call.substr(begin.size() + 8), " sh -c exit 3\n");
    EXPECT_EQ(disk_priv({"cat"}, "from the panel").out, "from the panel");
    EXPECT_NE(commands().find("systemd-run --quiet --pipe --wait --collect --unit=zarn-disk-"),
              std::string::npos);

    rmdir("/run/systemd/system");
    const std::string before = commands();
    EXPECT_EQ(run_priv({"echo", "hello"}).out, "hello\n");
    EXPECT_EQ(commands(), before);
}

TEST_F(Privileged, ACommandThatTakesTooLongIsEndedWithItsUnit) {
    EXPECT_THROW(disk_priv({"sleep", "60"}, "", seconds(1)), TimeoutError);
    EXPECT_NE(commands().find("systemctl kill --signal=KILL zarn-disk-"), std::string::npos);
}

TEST_F(Privileged, KernelParametersAreSetAlsoWhereSysctlFails) {
    const std::string file = "/proc/sys/net/ipv4/tcp_sack";
    sysctl_set({{"net.ipv4.tcp_sack", "0"}});
    EXPECT_NE(commands().find("sysctl -e -w net.ipv4.tcp_sack=0\n"), std::string::npos);
    EXPECT_EQ(read_file(file), "1\n") << "the stand-in sets nothing";

    answer("sysctl", "exit 1");
    const std::string error = testing::refusal_of([] {
        sysctl_set({{"net.no.such", "1"}, {"net.ipv4.tcp_sack", "0"}});
    });
    EXPECT_NE(error.find("/proc/sys/net/no/such"), std::string::npos);
    EXPECT_EQ(read_file(file), "0\n") << "the later ones are set all the same";

    ASSERT_TRUE(run({"ip", "link", "add", "eth0.5", "type", "veth"}).ok());
    sysctl_set({{"net.ipv4.conf.eth0/5.forwarding", "0"}});
}

}  // namespace
}  // namespace zarn::host
