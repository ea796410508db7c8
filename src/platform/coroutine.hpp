// A function on a stack of its own, which can stop in the middle and go on later, maybe on another thread.
#pragma once

#include <cstddef>

struct jump_buffer_record;

class coroutine {
public:
    using function = void (*)(void* argument);

    // The function never returns: where it has nothing left to do, it suspends. Throws std::bad_alloc.
    coroutine(function body, void* argument);
    // Only while it is suspended where its frames own nothing: the stack is dropped, not unwound.
    ~coroutine();
    coroutine(const coroutine&) = delete;
    coroutine& operator=(const coroutine&) = delete;

    // Runs the function until it suspends.
    void resume();
    // From inside: goes back to the latest resume(). Never in a catch block, never with a lock held.
    void suspend();

private:
    static void enter(void* self, void* caller);
    void switch_to(bool inside);

    const function body_;
    void* const argument_;
    std::byte* stack_;                       // begins with a page that faults
    void* other_side_;                       // where the next switch goes
    jump_buffer_record* recovery_ = nullptr; // innermost recovery point of the side that is not running

    // For the sanitizers only.
    [[maybe_unused]] void* fibers_[2] = {}; // the caller's stack, the own one
    [[maybe_unused]] const void* caller_stack_ = nullptr;
    [[maybe_unused]] std::size_t caller_stack_size_ = 0;
};
