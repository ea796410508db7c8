#include "platform/event.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace {

constexpr auto signalled = wait_result::signalled;
constexpr auto timed_out = wait_result::timed_out;

TEST(Event, HostVisibleCodes) {
    EXPECT_EQ(int(signalled), 4);
    EXPECT_EQ(int(timed_out), 60);
}

TEST(Event, ManualResetStaysSignalled) {
    event_t event(true);
    EXPECT_EQ(event.wait(0), timed_out);
    event.set();
    for (int timeout : {0, 1, -1, -1}) EXPECT_EQ(event.wait(timeout), signalled);
    event.reset();
    EXPECT_EQ(event.wait(1), timed_out);
}

TEST(Event, AutoResetSatisfiesOneWaitAndPollsClearNothing) {
    event_t event(false, true);
    for (int timeout : {0, 0, 1}) EXPECT_EQ(event.wait(timeout), signalled);
    EXPECT_EQ(event.wait(0), timed_out);
}

TEST(Event, TimeOutIsInMilliseconds) {
    event_t event(false);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(event.wait(30), timed_out);
    const auto waited = std::chrono::steady_clock::now() - start;
    EXPECT_GE(waited, std::chrono::milliseconds(30));
    EXPECT_LT(waited, std::chrono::seconds(20));
}

TEST(Event, EachSetOfAnAutoResetEventReleasesOneOfManyWaiters) {
    event_t event(false);
    event_t passed(false);
    std::atomic<int> count{0};
    std::vector<std::thread> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.emplace_back([&] {
            event.wait();
            ++count;
            passed.set();
        });
    for (int i = 1; i <= 4; ++i) {
        event.set();
        passed.wait();
        EXPECT_EQ(count, i);
    }
    for (std::thread& waiter : waiters) waiter.join();
}

} // namespace
