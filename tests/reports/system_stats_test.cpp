#include "reports/system_stats.h"

#include <gtest/gtest.h>

#include "platform/errors.h"
#include "platform/text.h"

namespace zarn::reports {
namespace {

TEST(SystemStats, EachCoreTellsHowBusyItWas) {
    std::string before = "cpu  9 9 9 9 9 9\n", after = before;
    // user, nice, system, idle, waiting for a disk
    for (const char* core : {"cpu0 100 0 0 100 0", "cpu1 100 0 0 100 0", "cpu2 100 0 0 100 0",
                             "cpu10 100 0 0 100 0", "cpu9 100 0 0 100 0", "cpu3 100 0 0 100 0"})
        before += std::string(core) + "\n";
    before += "intr 12345 0 9\nbtime 1700000000\n";
    for (const char* core : {"cpu0 200 0 0 100 0",      // worked
                             "cpu1 100 0 0 150 50",     // waited
                             "cpu2 100 0 0 100 0",      // didn't count on
                             "cpu10 110 10 13 133 34",  // a third of the time
                             "cpu9 50 0 0 50 0",        // counted backwards
                             "cpu4 500 0 0 0 0"})       // has just come
        after += std::string(core) + "\n";
    EXPECT_EQ(cpu_per_core(read_cpu_stat(before), read_cpu_stat(after)),
              (std::vector<double>{100, 0, 0, 0, 0, 33}));
    EXPECT_THROW(read_cpu_stat("cpu0 1 2\n"), ValueError);
}

TEST(SystemStats, MemoryInUseIsWhatIsNotAvailable) {
    const auto used = [](const char* text) {
        const json_object memory = mem_info(text);
        return format("%s of %s, %s%%", memory.at("used_h"), memory.at("total_h"),
                      memory.at("pct"));
    };
    EXPECT_EQ(used("MemTotal: 8388608 kB\nMemFree: 1 kB\nMemAvailable: 6291456 kB\n"),
              "2.0 GB of 8.0 GB, 25.0%");
    EXPECT_EQ(used("MemTotal: 8388608 kB\nMemFree: 2097152 kB\n"), "6.0 GB of 8.0 GB, 75.0%");
    EXPECT_EQ(used(""), "0 B of 0 B, 0.0%");
}

}  // namespace
}  // namespace zarn::reports
