/*
 * Starts real programs through run and checks what comes back: exit status, both outputs, and
 * errors for programs that can't start or take too long. Small shell scripts play the child and
 * report on their own surroundings, such as open descriptors and signals. The last test does the
 * same for start_and_wait, which limits the time spent waiting for work in a thread.
 */
#include "platform/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <fstream>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/threads.h"
#include "support/panel.h"

using namespace zarn;
using namespace std::chrono_literals;

TEST(Process, ReturnsStatusAndBothOutputs) {
    auto result = run({"sh", "-c", "cat; echo \"$WORD\" >&2; pwd >&2; exit 3"},
                      {.input = "in\r\nput\xff", .env = {{"WORD", "added"}}, .folder = "/usr"});
    EXPECT_EQ(result.status, 3);
    // Line ends become plain \n and the broken byte becomes U+FFFD, so the output is always valid
    // text.
    EXPECT_EQ(result.out, "in\nput\xEF\xBF\xBD");
    EXPECT_EQ(result.err, "added\n/usr\n");
    // Death by a signal shows as the negative signal number, which no exit status can be.
    EXPECT_EQ(run({"sh", "-c", "kill -TERM $$"}).status, -SIGTERM);
}

// A pipe holds 64 KB: whoever writes or reads in the wrong order hangs here.
TEST(Process, LargeInputAndOutputsDontBlockEachOther) {
    std::string megabytes(4 << 20, 'x');
    // The shell fills standard error before cat reads any input. A parent that first wrote its 4
    // MiB would wait for the child while the child waited for it.
    auto result = run({"sh", "-c", "head -c 3000000 /dev/zero | tr '\\0' e >&2; cat"},
                      {.input = megabytes, .timeout = 20s});
    EXPECT_EQ(result.out, megabytes);
    EXPECT_EQ(result.err.size(), 3000000u);
    EXPECT_TRUE(run({"true"}, {.input = megabytes}).ok()) << "a program may ignore its input";
}

TEST(Process, WhatCantStartIsAnErrorThatNamesIt) {
    auto text = [](const std::string& program) {
        try {
            // The whole message is compared below, so the argument "secret" can't slip into it.
            run({program, "secret"});
        } catch (const OsError& error) {
            return std::string(error.what());
        }
        return std::string("started");
    };
    EXPECT_EQ(text("no-such-program"), "[Errno 2] No such file or directory: 'no-such-program'");
    EXPECT_EQ(text("/etc/passwd"), "[Errno 13] Permission denied: '/etc/passwd'");
    EXPECT_EQ(find_program("no-such-program"), "");
    EXPECT_TRUE(find_program("sh").ends_with("/sh"));
    // C strings end at the zero byte: without a check, this would start plain sh.
    EXPECT_THROW(run({std::string("sh\0x", 4)}), ValueError);
    EXPECT_THROW(run({"echo", std::string("a\0b", 3)}), ValueError);
}

TEST(Process, TimeOutEndsTheWholeGroup) {
    double start = steady_now();
    zarn::testing::TempFolder folder;
    std::string pid_file = folder / "pid";
    // The shell puts sleep in the background and notes its number. Ending the shell alone would
    // leave sleep running for a minute.
    EXPECT_THROW(
        run({"sh", "-c", "sleep 60 & echo $! > " + pid_file + "; wait"}, {.timeout = 300ms}),
        TimeoutError);
    EXPECT_LT(steady_now() - start, 5);
    auto grandchild = pid_t(std::stoi(read_file(pid_file)));
    auto command_line =
        "/proc/" + std::to_string(grandchild) + "/cmdline";  // empty once it is dead
    auto runs = [&] { return std::ifstream(command_line).peek() != EOF; };
    // Waits up to a second, as a killed process takes a moment to disappear.
    for (int i = 0; i < 100 && runs(); i++) ::usleep(10'000);
    EXPECT_FALSE(runs());
}

TEST(Process, PassesOnNoDescriptorAndNoIgnoredSignal) {
    int leak = ::open("/etc/passwd", O_RDONLY);  // without O_CLOEXEC, as a library might
    ::signal(SIGPIPE, SIG_IGN);
    // $$ is the shell itself, so ls lists the shell's descriptors and not its own. An ignored
    // signal is inherited by a new program, and the shell would then survive the kill and exit
    // normally.
    auto result = run({"sh", "-c", "ls /proc/$$/fd; kill -PIPE $$"});
    ::signal(SIGPIPE, SIG_DFL);
    ::close(leak);
    EXPECT_EQ(result.out, "0\n1\n2\n");
    EXPECT_EQ(result.status, -SIGPIPE);
}

TEST(Process, OutputsCanBeTakenAsTheyCome) {
    std::string taken;
    const auto take = [&](std::string_view more) { taken += more; };
    const auto result = run({"sh", "-c", "echo out; echo err >&2"}, {.on_out = take});
    // What goes to on_out isn't collected a second time.
    EXPECT_EQ(result.out, "");
    EXPECT_EQ(result.err, "err\n");
    EXPECT_EQ(taken, "out\n");
}

TEST(Threads, WaitingEndsWithTheWorkOrAfterItsTime) {
    auto waited = [](std::function<void()> work) {
        const double start = steady_now();
        start_and_wait("work", std::move(work), 2s);
        return steady_now() - start;
    };
    EXPECT_LT(waited([] {}), 1);
    EXPECT_LT(waited([] { throw ValueError("failed at once"); }), 1);
    // The work sleeps longer than the limit and goes on after the wait, so it captures nothing
    // from here.
    EXPECT_GE(waited([] { std::this_thread::sleep_for(3s); }), 2);
}
