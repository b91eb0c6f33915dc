#include "platform/clock.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <limits>

namespace zarn {
namespace {

// The zone is changed in a mount namespace of a process of its own.
TEST(Clock, FollowsTheHostsTimeZone) {
    auto tell = [](const std::string& zone) {
        const std::string file = "/usr/share/zoneinfo/" + zone;
        if (mount(file.c_str(), "/etc/localtime", nullptr, MS_BIND, nullptr) != 0) _exit(2);
        return local_time(1800000000, "%Y-%m-%d %H:%M %Z").value_or("none");
    };
    EXPECT_EXIT(
        {
            if (unshare(CLONE_NEWNS) != 0) _exit(2);
            if (mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) _exit(2);
            use_host_time_zone();
            const std::string told =
                tell("Europe/Bucharest") + ", " + tell("Asia/Tokyo") + ", " + tell("America/Lima");
            fprintf(stderr, "%s\n", told.c_str());
            _exit(0);
        },
        ::testing::ExitedWithCode(0),
        "2027-01-15 10:00 EET, 2027-01-15 17:00 JST, 2027-01-15 03:00 -05");
}

TEST(Clock, HasNoTextForWhatIsNoTime) {
    for (double ts : {1e18, -1e18, 1e12, std::numeric_limits<double>::infinity(),
                      std::numeric_limits<double>::quiet_NaN()})
        EXPECT_EQ(local_time(ts, "%Y"), std::nullopt) << ts;
}

TEST(Clock, SpeaksTheDatesOfHttp) {
    EXPECT_EQ(http_date(1798020000.9), "Wed, 23 Dec 2026 10:00:00 GMT");
    EXPECT_EQ(parse_http_date("Wed, 23 Dec 2026 10:00:00 GMT"), 1798020000);
    for (auto text : {"", "yesterday", "Wed, 23 Dec 2026 10:00:00 GMT; length=5"})
        EXPECT_EQ(parse_http_date(text), std::nullopt) << text;
}

}  // namespace
}  // namespace zarn
