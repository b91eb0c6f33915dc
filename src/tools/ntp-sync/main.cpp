// Sets the clock to what the configured time servers say, once, however far it is out: openntpd
// only corrects a clock that is nearly right.
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <cmath>
#include <future>
#include <thread>

#include "../companion.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/sntp.h"
#include "platform/text.h"
#include "step.h"

namespace zarn {
namespace {

using namespace std::chrono_literals;

constexpr const char* NTP_CONF = "/etc/openntpd/ntpd.conf";

// The panel waits 30 seconds: the servers and three commands have to fit in.
constexpr auto SERVERS_LIMIT = 12s, COMMAND_LIMIT = 5s;

struct Answer {
    std::string host;
    int64_t time;
    double came;  // on the clock that never jumps
    int64_t time_now() const { return time + std::llround(steady_now() - came); }
};

// All at once, so that a silent server holds up none of the others. In the order of `hosts`.
std::vector<Answer> ask_all(const std::vector<std::string>& hosts) {
    std::vector<std::future<std::optional<Answer>>> asked;
    for (auto& host : hosts) {
        std::packaged_task<std::optional<Answer>()> ask([host]() -> std::optional<Answer> {
            const auto time = ntp_time(host);
            if (!time) return {};
            return Answer{host, *time, steady_now()};
        });
        asked.push_back(ask.get_future());
        std::thread(std::move(ask)).detach();  // nobody can stop a look-up of a name
    }
    std::vector<Answer> answers;
    const auto end = std::chrono::steady_clock::now() + SERVERS_LIMIT;
    for (auto& one : asked) {
        if (one.wait_until(end) != std::future_status::ready) continue;
        if (auto answer = one.get()) answers.push_back(*answer);
    }
    return answers;
}

int fail(const std::string& reason) {
    std::fprintf(stderr, "%s\n", reason.c_str());
    return 1;
}

// The clock is right without these two.
void try_to(const std::vector<std::string>& command) {
    try {
        run(command, {.timeout = COMMAND_LIMIT});
    } catch (const std::exception&) {
    }
}

// A host whose battery is dead, or that has none, starts on the day on which its service manager was
// built.
bool never_set() {
    constexpr double DAY = 86400;
    const auto manager = stat_of("/usr/lib/systemd/systemd");
    const double started = now() - steady_now();
    return manager && std::fabs(started - double(manager->st_mtime)) < DAY;
}

int synchronise(bool force) {
    const auto answers = ask_all(configured_servers(NTP_CONF));
    if (answers.empty())
        return fail("no configured NTP server answered (or none answered verifiably)");

    const Answer& best = answers.front();
    const int64_t time = best.time_now();
    if (const int days = days_too_far(time, now()); days && !force && !never_set())
        return fail(format(
            "refusing to move the clock by %d days (use --force if this is intended)", days));

    try {
        const auto date = run({"date", "-s", format("@%d", time)}, {.timeout = COMMAND_LIMIT});
        if (!date.ok()) return fail("date -s failed: " + date.err);
    } catch (const std::runtime_error& error) {
        return fail(format("date -s failed: %s", error));
    }
    try_to({"hwclock", "-w"});
    try_to({"systemctl", "restart", "openntpd"});
    std::printf("%s\n", format("clock stepped to unix %d from %s (%d server(s) answered)", time,
                               best.host, answers.size())
                            .c_str());
    return 0;
}

}  // namespace
}  // namespace zarn

int main(int argc, char** argv) {
    std::setlocale(LC_CTYPE, "C.UTF-8");  // names of servers in any script
    const int status = zarn::run_companion("zarn-ntp-sync", argc, argv, [](auto& arguments) {
        return zarn::synchronise(std::ranges::count(arguments, "--force") > 0);
    });
    std::fflush(stdout);
    ::_exit(status);  // nothing is taken apart under threads that still look up names
}
