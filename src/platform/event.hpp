// An event that threads wait for, with a time-out.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

enum class wait_result : uint32_t { signalled = 4, timed_out = 60 };

class event_t {
public:
    // A manual-reset event stays signalled until reset(); any other is cleared by the one wait that it
    // satisfies.
    explicit event_t(bool manual_reset, bool signalled = false) noexcept
        : manual_reset_(manual_reset), signalled_(signalled) {}

    void set();
    void reset();

    // In milliseconds: 0 only looks and never clears the event, a negative time-out waits without limit.
    // The event may be destroyed as soon as a wait has returned `signalled`.
    wait_result wait(int64_t timeout = -1);

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    const bool manual_reset_;
    bool signalled_;
};
