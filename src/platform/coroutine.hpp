// A function on a stack of its own, which can stop in the middle and go on later, maybe on another thread.
#pragma once

#include <cstddef>

struct jump_buffer_record;

// The memory that coroutines run on: new ones take over what others have left. Outlives them, and is for one
// thread at a time.
class coroutine_stacks {
public:
    coroutine_stacks() = default;
    ~coroutine_stacks();
    coroutine_stacks(const coroutine_stacks&) = delete;
    coroutine_stacks& operator=(const coroutine_stacks&) = delete;

private:
    friend class coroutine;
    struct unused;

    std::byte* take(); // throws std::bad_alloc
    void give_back(std::byte* stack) noexcept;

    unused* first_ = nullptr;
};

class coroutine {
public:
    using function = void (*)(void* argument);

    // The function never returns: where it has nothing left to do, it suspends. Throws std::bad_alloc.
    coroutine(coroutine_stacks& stacks, function body, void* argument);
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

    coroutine_stacks& stacks_;
    const function body_;
    void* const argument_;
    std::byte* const stack_;                 // begins with a page that faults
    void* other_side_;                       // where the next switch goes
    jump_buffer_record* recovery_ = nullptr; // innermost recovery point of the side that is not running

    // For the sanitizers only.
    [[maybe_unused]] void* fibers_[2] = {}; // the caller's stack, the own one
    [[maybe_unused]] const void* caller_stack_ = nullptr;
    [[maybe_unused]] size_t caller_stack_size_ = 0;
};
