#include "platform/event.hpp"

#include <chrono>

void event_t::set() {
    // Waking under the lock keeps the event alive: no waiter returns, and destroys it, before the lock is
    // free.
    std::lock_guard lock(mutex_);
    signalled_ = true;
    changed_.notify_all();
}

void event_t::reset() {
    std::lock_guard lock(mutex_);
    signalled_ = false;
}

wait_result event_t::wait(int64_t timeout) {
    std::unique_lock lock(mutex_);
    if (timeout == 0) return signalled_ ? wait_result::signalled : wait_result::timed_out;

    const auto signalled = [this] { return signalled_; };
    if (timeout < 0)
        changed_.wait(lock, signalled);
    else if (!changed_.wait_for(lock, std::chrono::milliseconds(timeout), signalled))
        return wait_result::timed_out;

    if (!manual_reset_) signalled_ = false;
    return wait_result::signalled;
}
