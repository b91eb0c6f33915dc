/*
 * Runs the clock-setting program against NTP servers inside the test and reads from the recorded
 * tool calls what it did, so the real clock stays untouched. Each test writes the list of servers
 * into /etc/openntpd/ntpd.conf, starts servers on port 123 of loopback addresses and then compares
 * output, exit status or calls. The 400-day limit is also checked directly, through days_too_far.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "platform/clock.h"
#include "support/ntp_server.h"
#include "tools/companion.h"
#include "tools/ntp-sync/step.h"

using namespace zarn;
using namespace zarn::testing;

namespace {

constexpr int DAY = 86400;

class NtpSync : public ::testing::Test, public Companion {
  protected:
    NtpSync() : Companion("deploy/ntp/zarn-ntp-sync.dist/zarn-ntp-sync") {
        for (auto name : {"date", "hwclock", "systemctl"}) tool(name);
    }
    // As the panel writes it, so on a private host.
    void configure(const std::vector<std::string>& hosts) const {
        std::string text = "# Managed by ZarnStorage \u2014 edit under Settings > Time & date.\n";
        for (auto& host : hosts) text += "servers " + host + "\n";
        make_folders("/etc/openntpd");
        replace_file("/etc/openntpd/ntpd.conf", text);
    }
    NtpServer server(const std::string& address, int64_t time) const {
        return {address, 123, [=](auto& request) { return ntp_answer(request, time); }};
    }
};

}  // namespace

TEST_F(NtpSync, SetsWhatTheFirstServerOfTheListSaysNow) {
    const int64_t time = int64_t(now()) + 1000;
    const NtpServer silent("127.0.0.1", 123, [](auto&) { return ""; });
    const NtpServer deaf("127.0.0.2", 123, [](auto&) { return ""; });
    const NtpServer first = server("127.0.0.3", time), second = server("127.0.0.4", time + 500);
    write_all(open_file("/etc/hosts", O_WRONLY | O_APPEND).get(), "127.0.0.3 xn--bcher-kva.test\n");
    configure({"127.0.0.1", "127.0.0.2", "127.0.0.3", "127.0.0.4", "b\u00fccher.test"});

    const double start = steady_now();
    const auto result = run();
    EXPECT_LT(steady_now() - start, 8) << "one silent server waits for the other";
    const auto set = std::to_string(time + 5);  // the answer was 5 seconds old by then
    EXPECT_EQ(result.out,
              "clock stepped to unix " + set + " from 127.0.0.3 (3 server(s) answered)\n");
    EXPECT_EQ(result.err, "");
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(calls(), "date -s @" + set + "\nhwclock -w\nsystemctl restart openntpd\n");
}

TEST_F(NtpSync, AsksBeforeItGoesFar) {
    const std::string refusal =
        "refusing to move the clock by 401 days (use --force if this is intended)\n";
    configure({"127.0.0.1"});
    struct Case {
        int half_days;
        std::vector<std::string> arguments;
        std::string error;
    };
    // Half days keep the seconds that a run takes away from the limit: 799 is 399.5 days and
    // passes, 803 is 401.5 and is reported as 401 whole days, in either direction. Only the exact
    // word --force lifts the refusal, even behind another argument.
    for (const auto& [half_days, arguments, error] :
         std::vector<Case>{{799, {}, ""},
                           {803, {}, refusal},
                           {-803, {"--Force", "--force=yes", "-f"}, refusal},
                           {-803, {"x", "--force"}, ""}}) {
        const NtpServer far = server("127.0.0.1", int64_t(now()) + half_days * (DAY / 2));
        const auto result = run(arguments);
        EXPECT_EQ(result.err, error);
        EXPECT_EQ(result.status, error.empty() ? 0 : 1);
        EXPECT_EQ(calls().empty(), !error.empty());
    }
    // A host without a battery starts at the day on which its service manager was built.
    const TempFolder folder;
    const std::string manager = "/usr/lib/systemd/systemd", built_then = folder / "systemd";
    replace_file(built_then, "");
    // now() - steady_now() is the wall time at which the steady clock stood at 0; the file is
    // dated one minute after that. So a jump of 2000 days passes without --force.
    const timespec start{.tv_sec = time_t(now() - steady_now()) + 60, .tv_nsec = 0};
    const timespec times[] = {start, start};
    ASSERT_EQ(::utimensat(AT_FDCWD, built_then.c_str(), times, 0), 0);
    ASSERT_EQ(::mount(built_then.c_str(), manager.c_str(), "", MS_BIND, ""), 0);
    {
        const NtpServer far = server("127.0.0.1", int64_t(now()) + 2000 * DAY);
        EXPECT_EQ(run().err, "");
    }
    ASSERT_EQ(::umount(manager.c_str()), 0);

    const double today = 1800000000;
    EXPECT_EQ(days_too_far(int64_t(today) + 400 * DAY, today), 0);
    // Exactly 400 days are allowed; half a second more is too far and gives the whole days, 400.
    EXPECT_EQ(days_too_far(int64_t(today) - 400 * DAY, today + 0.5), 400);
    EXPECT_EQ(days_too_far(int64_t(today), 0), 0) << "a clock that was never set";
}

TEST_F(NtpSync, SaysWhyTheClockStaysAsItIs) {
    configure({"127.0.0.9", "no-such-name.test"});
    auto result = run();
    EXPECT_EQ(result.err, "no configured NTP server answered (or none answered verifiably)\n");
    EXPECT_EQ(result.status, 1);
    EXPECT_EQ(calls(), "");

    const NtpServer sound = server("127.0.0.1", int64_t(now()));
    configure({"127.0.0.1"});
    // The shell's printf turns \377 into a byte that is no UTF-8, expected back as U+FFFD. The
    // message keeps its own line break, hence two at the end.
    tool("date", "printf 'date: not \\377 allowed\\n' >&2; exit 1");
    result = run();
    EXPECT_EQ(result.err, "date -s failed: date: not \uFFFD allowed\n\n");
    EXPECT_EQ(result.status, 1);
    EXPECT_TRUE(calls().starts_with("date -s @"));
    EXPECT_EQ(calls(), "");

    // PATH holds only the companion's own folder, so the system's date can't step in.
    no_tool("date");
    result = run();
    EXPECT_EQ(result.err, "date -s failed: [Errno 2] No such file or directory: 'date'\n");
    EXPECT_EQ(result.status, 1);
    EXPECT_EQ(calls(), "");
}

TEST_F(NtpSync, NeedsNeitherHardwareClockNorOpenntpd) {
    const NtpServer sound = server("127.0.0.1", int64_t(now()));
    configure({"127.0.0.1"});
    // Both tools come after the clock has been set, so their failure still leaves the program with
    // status 0.
    tool("systemctl", "exit 1");
    no_tool("hwclock");
    const auto result = run();
    EXPECT_EQ(result.status, 0);
    EXPECT_TRUE(result.out.starts_with("clock stepped to unix "));
}
