// Recovery points: where decoding goes on after malformed data or, as a last net, after a hardware fault.
//
// Malformed data arrives as an exception and unwinds properly. A fault (SIGFPE, SIGSEGV, SIGBUS, SIGILL)
// leaves by siglongjmp: the frames in between are dropped without their destructors, so guarded code holds no
// lock. Nothing may rely on that net: tests demand that caught_fault_count() stays 0.
#pragma once

#include <csetjmp>
#include <cstdint>

// Runs work() under a recovery point of this thread. False when the data was malformed or the work faulted;
// every other exception passes through. Whatever waits or calls the host on failure runs after this has
// returned.
template <class Work> bool run_guarded(Work&& work);

// The same for the bottom frame of a coroutine, below which nobody can catch: false for every exception.
template <class Work> bool run_guarded_noexcept(Work&& work) noexcept;

// Each decoder holds one. The handlers go in with the first and out with the last; the host's handlers still
// get every fault that happens outside guarded code. Built with HEVCIN_NO_FAULT_HANDLERS, this does nothing.
class fault_handler_user {
public:
    fault_handler_user();
    ~fault_handler_user();
    fault_handler_user(const fault_handler_user&) = delete;
    fault_handler_user& operator=(const fault_handler_user&) = delete;
};

// Faults that ended in a recovery point since the library was loaded.
uint32_t caught_fault_count() noexcept;

// The rest is for whoever switches stacks. A coroutine may go on with another thread than the one it left, so
// it brings its innermost recovery point along: read it before the switch, set it after. These functions are
// never inlined, or the compiler could keep a slot's address across the switch.
struct jump_buffer_record {
    sigjmp_buf context;
    jump_buffer_record* enclosing;
};

[[gnu::noinline]] jump_buffer_record* get_jump_buffer() noexcept;
[[gnu::noinline]] void set_jump_buffer(jump_buffer_record* innermost) noexcept;

[[gnu::noinline]] void* get_current_coroutine() noexcept;
[[gnu::noinline]] void set_current_coroutine(void* coroutine) noexcept;

namespace recovery_detail {
bool run(void (*function)(void*), void* argument);
bool run_noexcept(void (*function)(void*), void* argument) noexcept;
} // namespace recovery_detail

template <class Work> bool run_guarded(Work&& work) {
    auto call = [&work] { work(); };
    return recovery_detail::run([](void* c) { (*static_cast<decltype(call)*>(c))(); }, &call);
}

template <class Work> bool run_guarded_noexcept(Work&& work) noexcept {
    auto call = [&work] { work(); };
    return recovery_detail::run_noexcept([](void* c) { (*static_cast<decltype(call)*>(c))(); }, &call);
}
