/*
 * Pins the exact text that people are shown for byte counts, points in time and file names, mostly
 * with values at the edges.
 */
#include "core/show.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zarn {
namespace {

TEST(Show, SizesInBase1024) {
    // The unit is chosen before rounding, so 1048575 stays in KB and reads 1024.0. EB is the last
    // unit, so 2^70 is 1024.0 EB. 1280 is exactly 1.25 KB, a tie that goes to the even digit: 1.2.
    const std::vector<std::pair<double, std::string>> cases = {{0, "0 B"},
                                                               {-5, "-5 B"},
                                                               {1023, "1023 B"},
                                                               {1024, "1.0 KB"},
                                                               {1280, "1.2 KB"},
                                                               {1331, "1.3 KB"},
                                                               {999999, "976.6 KB"},
                                                               {1048575, "1024.0 KB"},
                                                               {1048576, "1.0 MB"},
                                                               {10737418240, "10.0 GB"},
                                                               {std::pow(2, 60), "1.0 EB"},
                                                               {std::pow(2, 70), "1024.0 EB"}};
    for (const auto& [bytes, text] : cases) EXPECT_EQ(human(bytes), text);
}

TEST(Show, TimesToTheMinute) {
    // This is 08:00:59 UTC on the 15th. The local zone can make it the 14th, so the last digit of
    // the day stays open below.
    const std::string then = fmt_ts(1800000059);
    EXPECT_EQ(then.size(), 16U);
    EXPECT_TRUE(then.starts_with("2027-01-1")) << then;
    for (const json& same : {json(1800000000), json(1800000000.9), json("1.80000001e9")})
        EXPECT_EQ(fmt_ts(same), then);
    for (const json& none :
         {json(), json(""), json("soon"), json(json_array()), json("nan"), json(1e300)})
        EXPECT_EQ(fmt_ts(none), "—");
}

TEST(Show, NamesOfRawBytes) {
    EXPECT_EQ(disp("raport ă.pdf"), "raport ă.pdf");
    // The lone first byte and the cut-off sequence of two bytes become one replacement character
    // each.
    EXPECT_EQ(disp("\xff\xe2\x82.txt"), "\ufffd\ufffd.txt");
}

}  // namespace
}  // namespace zarn
