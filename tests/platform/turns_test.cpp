#include "platform/turns.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/clock.h"

namespace zarn {
namespace {

TEST(Turns, AreCountedForEachKey) {
    Turns turns{.most = 2, .patience = 0};
    const Turn first(turns, "alice");
    std::optional<Turn> second(std::in_place, turns, "alice");
    EXPECT_TRUE(first && *second);
    EXPECT_FALSE(Turn(turns, "alice"));
    EXPECT_TRUE(Turn(turns, "bob"));
    second.reset();
    EXPECT_TRUE(Turn(turns, "alice"));
}

TEST(Turns, AreWaitedFor) {
    for (const auto& [patience, held_up, found] : std::vector<std::tuple<double, double, bool>>{
             {0.1, Turns::FOREVER, false},
             {Turns::FOREVER, 0.1, true},
         }) {
        Turns turns{.patience = patience, .held_up = held_up};
        const Turn never_ends(turns, "");
        EXPECT_EQ(bool(Turn(turns, "")), found);
    }
    Turns turns;
    int inside = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++)
        threads.emplace_back([&] {
            const Turn alone(turns, "");
            EXPECT_EQ(++inside, 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            inside--;
        });
    for (auto& thread : threads) thread.join();
}

TEST(Turns, DontTakeLongerForThoseWhoWait) {
    Turns turns{.patience = 0};
    const Turn going_on(turns, "");
    for (int i = 0; i < 100'000; i++) turns.begun.emplace("", Turns::FOREVER);
    const double begun = steady_now();
    for (int i = 0; i < 1000; i++) EXPECT_FALSE(Turn(turns, ""));
    EXPECT_LT(steady_now() - begun, 1);
}

}  // namespace
}  // namespace zarn
