#include "platform/recovery.hpp"

#include "platform/bitstream_error.hpp"

#include <pthread.h>
#include <signal.h>

#include <array>
#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <new>

namespace {

// Keys of the thread library and not thread_local: the fault handler reads them, and the first use of a
// thread_local in a library that was opened at run time may allocate. They live as long as there are
// decoders.
struct thread_keys {
    pthread_key_t recovery;
    pthread_key_t coroutine;
    bool exist = false;

    void create() {
        if (pthread_key_create(&recovery, nullptr)) throw std::bad_alloc();
        if (pthread_key_create(&coroutine, nullptr)) {
            pthread_key_delete(recovery);
            throw std::bad_alloc();
        }
        exist = true;
    }
    void remove() noexcept {
        exist = false;
        pthread_key_delete(recovery);
        pthread_key_delete(coroutine);
    }
};

thread_keys keys;
std::atomic<std::uint32_t> caught_faults{0};

class recovery_point {
public:
    recovery_point() noexcept {
        record.enclosing = get_jump_buffer();
        set_jump_buffer(&record);
    }
    ~recovery_point() { set_jump_buffer(record.enclosing); }
    recovery_point(const recovery_point&) = delete;
    recovery_point& operator=(const recovery_point&) = delete;

    jump_buffer_record record;
};

#ifndef HEVCIN_NO_FAULT_HANDLERS

constexpr std::array handled_signals{SIGFPE, SIGSEGV, SIGBUS, SIGILL};
constexpr std::size_t alternate_stack_size = 131072;

std::array<struct sigaction, handled_signals.size()> previous_actions;

void unblock(int signal) {
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signal);
    pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
}

void pass_on(int signal, siginfo_t* info, void* context) {
    const struct sigaction* previous = previous_actions.data();
    for (int handled : handled_signals) {
        if (handled == signal) break;
        ++previous;
    }
    if (previous->sa_handler == SIG_DFL || previous->sa_handler == SIG_IGN) {
        ::signal(signal, SIG_DFL);
        unblock(signal);
        raise(signal);
    } else if (previous->sa_flags & SA_SIGINFO) {
        previous->sa_sigaction(signal, info, context);
    } else {
        previous->sa_handler(signal);
    }
}

void fault_signal_handler(int signal, siginfo_t* info, void* context) {
    jump_buffer_record* const innermost = get_jump_buffer();
    if (!innermost) return pass_on(signal, info, context);
    caught_faults.fetch_add(1, std::memory_order_relaxed);
    unblock(signal); // the jump does not bring the signal mask back
    siglongjmp(innermost->context, 1);
}

// Lets a thread survive the overflow of its own stack: the one that opens the first decoder.
class alternate_stack {
public:
    void install() noexcept {
        block_.reset(new (std::nothrow) std::byte[alternate_stack_size]);
        stack_t ours{};
        ours.ss_sp = block_.get();
        ours.ss_size = alternate_stack_size;
        if (block_ && sigaltstack(&ours, &previous_)) block_.reset();
    }
    void remove() noexcept {
        if (!block_) return;
        stack_t current{};
        sigaltstack(nullptr, &current);
        if (current.ss_sp == block_.get() && sigaltstack(&previous_, nullptr) == 0)
            block_.reset();
        else
            (void)block_.release(); // another thread has it and may run on it at any time
    }

private:
    std::unique_ptr<std::byte[]> block_;
    stack_t previous_{};
};

alternate_stack fault_stack;

void install_fault_handlers() noexcept {
    fault_stack.install();
    struct sigaction ours {};
    ours.sa_sigaction = fault_signal_handler;
    ours.sa_flags = SA_ONSTACK | SA_SIGINFO;
    sigemptyset(&ours.sa_mask);
    for (std::size_t i = 0; i < handled_signals.size(); ++i) {
        // Read first: the handler may need the previous action from its first moment on.
        sigaction(handled_signals[i], nullptr, &previous_actions[i]);
        sigaction(handled_signals[i], &ours, nullptr);
    }
}

void uninstall_fault_handlers() noexcept {
    for (std::size_t i = 0; i < handled_signals.size(); ++i) {
        struct sigaction current;
        sigaction(handled_signals[i], nullptr, &current);
        // Whoever came after us stays.
        if (current.sa_sigaction == fault_signal_handler)
            sigaction(handled_signals[i], &previous_actions[i], nullptr);
    }
    fault_stack.remove();
}

#else

void install_fault_handlers() noexcept {}
void uninstall_fault_handlers() noexcept {}

#endif

std::mutex users_mutex;
std::uint32_t users = 0;

} // namespace

fault_handler_user::fault_handler_user() {
    std::lock_guard lock(users_mutex);
    if (users == 0) {
        keys.create();
        install_fault_handlers();
    }
    ++users;
}

fault_handler_user::~fault_handler_user() {
    std::lock_guard lock(users_mutex);
    if (--users == 0) {
        uninstall_fault_handlers();
        keys.remove();
    }
}

std::uint32_t caught_fault_count() noexcept { return caught_faults.load(std::memory_order_relaxed); }

jump_buffer_record* get_jump_buffer() noexcept {
    return keys.exist ? static_cast<jump_buffer_record*>(pthread_getspecific(keys.recovery)) : nullptr;
}

void set_jump_buffer(jump_buffer_record* innermost) noexcept {
    if (keys.exist) pthread_setspecific(keys.recovery, innermost);
}

void* get_current_coroutine() noexcept { return keys.exist ? pthread_getspecific(keys.coroutine) : nullptr; }

void set_current_coroutine(void* coroutine) noexcept {
    if (keys.exist) pthread_setspecific(keys.coroutine, coroutine);
}

bool recovery_detail::run(void (*function)(void*), void* argument) {
    recovery_point point;
    if (sigsetjmp(point.record.context, 0)) return false;
    try {
        function(argument);
        return true;
    } catch (const bitstream_error&) {
        return false;
    }
}

bool recovery_detail::run_noexcept(void (*function)(void*), void* argument) noexcept {
    try {
        return run(function, argument);
    } catch (...) {
        return false;
    }
}
