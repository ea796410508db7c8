#include "platform/coroutine.hpp"

#include "platform/recovery.hpp"
#include "platform/sanitizers.hpp"

#include <boost/context/detail/fcontext.hpp>

#include <new>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

#if HEVCIN_ASAN
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#endif
#if HEVCIN_TSAN
#include <sanitizer/tsan_interface.h>
#endif

namespace {

// Sanitizers make frames several times larger.
#if HEVCIN_ASAN || HEVCIN_TSAN
constexpr size_t stack_size = 1024 * 1024;
#else
constexpr size_t stack_size = 128 * 1024;
#endif

size_t page_size() { return size_t(sysconf(_SC_PAGESIZE)); }

} // namespace

namespace fcontext = boost::context::detail;

// Lies at the upper end of a stack, which has been written to already.
struct coroutine_stacks::unused {
    std::byte* stack;
    unused* next;
};

coroutine_stacks::~coroutine_stacks() {
    while (first_) munmap(take(), stack_size + page_size());
}

std::byte* coroutine_stacks::take() {
    if (first_) return std::exchange(first_, first_->next)->stack;
    const size_t size = stack_size + page_size();
    void* const block =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    if (block == MAP_FAILED) throw std::bad_alloc();
    if (mprotect(block, page_size(), PROT_NONE) != 0) {
        munmap(block, size);
        throw std::bad_alloc();
    }
    return static_cast<std::byte*>(block);
}

void coroutine_stacks::give_back(std::byte* stack) noexcept {
    first_ = new (stack + page_size() + stack_size - sizeof(unused)) unused{stack, first_};
}

coroutine::coroutine(coroutine_stacks& stacks, function body, void* argument)
    : stacks_(stacks), body_(body), argument_(argument), stack_(stacks.take()) {
    other_side_ = fcontext::make_fcontext(stack_ + page_size() + stack_size, stack_size,
                                          [](fcontext::transfer_t from) { enter(from.data, from.fctx); });
#if HEVCIN_TSAN
    fibers_[1] = __tsan_create_fiber(0);
#endif
}

coroutine::~coroutine() {
#if HEVCIN_TSAN
    __tsan_destroy_fiber(fibers_[1]);
#endif
#if HEVCIN_ASAN
    // The frames that are dropped here must not haunt the next coroutine.
    __asan_unpoison_memory_region(stack_ + page_size(), stack_size);
#endif
    stacks_.give_back(stack_);
}

void coroutine::resume() { switch_to(true); }
void coroutine::suspend() { switch_to(false); }

void coroutine::enter(void* argument, void* caller) {
    coroutine& self = *static_cast<coroutine*>(argument);
#if HEVCIN_ASAN
    __sanitizer_finish_switch_fiber(nullptr, &self.caller_stack_, &self.caller_stack_size_);
#endif
    self.other_side_ = caller;
    self.body_(self.argument_);
}

// The only place that changes stacks. Each side keeps its recovery point, since the thread may have changed.
void coroutine::switch_to([[maybe_unused]] bool inside) {
    jump_buffer_record* const leaving = get_jump_buffer();
    set_jump_buffer(std::exchange(recovery_, leaving));
#if HEVCIN_ASAN
    void* fake_stack;
    if (inside)
        __sanitizer_start_switch_fiber(&fake_stack, stack_ + page_size(), stack_size);
    else
        __sanitizer_start_switch_fiber(&fake_stack, caller_stack_, caller_stack_size_);
#endif
#if HEVCIN_TSAN
    if (inside) fibers_[0] = __tsan_get_current_fiber();
    __tsan_switch_to_fiber(fibers_[inside], 0);
#endif
    other_side_ = fcontext::jump_fcontext(other_side_, this).fctx;
#if HEVCIN_ASAN
    if (inside)
        __sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr);
    else
        __sanitizer_finish_switch_fiber(fake_stack, &caller_stack_, &caller_stack_size_);
#endif
}
