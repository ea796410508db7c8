#include "platform/recovery.hpp"

#include "platform/bitstream_error.hpp"
#include "platform/process_mutex.hpp"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace {

// Nothing in this file is ever destroyed. Handlers, threads that end and workers that still run while the
// process exits read it, and so may handlers of the host that call ours long after the last decoder.

// Keys of the thread library and not thread_local: the fault handler reads them, and the first use of a
// thread_local in a library that was opened at run time may allocate.
struct thread_keys {
    pthread_key_t recovery = 0, coroutine = 0;
    std::atomic<bool> exist{false};

    void create() {
        if (exist) return;
        if (pthread_key_create(&recovery, nullptr)) throw std::bad_alloc();
        if (pthread_key_create(&coroutine, nullptr)) {
            pthread_key_delete(recovery);
            throw std::bad_alloc();
        }
        exist = true;
    }
};

constinit thread_keys keys;
std::atomic<uint32_t> caught_faults{0};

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

struct handled_signal {
    int number;
    struct sigaction previous {}; // the handler that ours stands on
    bool reachable = false;       // ours is installed, or somebody who came later may call it
};

constinit std::array<handled_signal, 4> handled_signals{{{SIGFPE}, {SIGSEGV}, {SIGBUS}, {SIGILL}}};

bool is_function(const struct sigaction& action) {
    return action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN;
}

void pass_on(int signal, siginfo_t* info, void* context) {
    const struct sigaction& previous =
        std::ranges::find(handled_signals, signal, &handled_signal::number)->previous;
    if (!is_function(previous)) {
        ::signal(signal, SIG_DFL);
        raise(signal);
    } else if (previous.sa_flags & SA_SIGINFO) {
        previous.sa_sigaction(signal, info, context);
    } else {
        previous.sa_handler(signal);
    }
}

void fault_signal_handler(int signal, siginfo_t* info, void* context) {
    // Here or in the host's handler, a jump may be the way out, and that does not bring the signal mask back.
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signal);
    pthread_sigmask(SIG_UNBLOCK, &only, nullptr);

    jump_buffer_record* const innermost = get_jump_buffer();
    if (!innermost) return pass_on(signal, info, context);
    caught_faults.fetch_add(1, std::memory_order_relaxed);
    siglongjmp(innermost->context, 1);
}

// Lets the calling thread survive the overflow of its own stack. What it has already will do if there is room
// for the registers and some calls. Else it gets a stack of ours, and keeps it until it ends.
void provide_alternate_stack() noexcept {
    constexpr size_t size = 131072;
    static constinit pthread_key_t key;
    static constinit bool has_key = false;
    const auto end = [](void* ours) {
        stack_t current{}, none{};
        none.ss_flags = SS_DISABLE;
        sigaltstack(nullptr, &current);
        if (current.ss_sp != ours || sigaltstack(&none, nullptr) == 0) std::free(ours);
    };

    stack_t current{};
    sigaltstack(nullptr, &current);
    const auto registers = size_t(sysconf(_SC_MINSIGSTKSZ));
    if (!(current.ss_flags & SS_DISABLE) && current.ss_size >= registers + 4096) return;

    has_key = has_key || pthread_key_create(&key, end) == 0;
    if (!has_key) return;
    stack_t ours{};
    ours.ss_sp = pthread_getspecific(key);
    ours.ss_size = size;
    if (!ours.ss_sp) {
        ours.ss_sp = std::malloc(size);
        if (!ours.ss_sp || pthread_setspecific(key, ours.ss_sp)) return std::free(ours.ss_sp);
    }
    sigaltstack(&ours, nullptr);
}

void install_fault_handlers() noexcept {
    provide_alternate_stack();
    struct sigaction ours {};
    ours.sa_sigaction = fault_signal_handler;
    ours.sa_flags = SA_ONSTACK | SA_SIGINFO;
    sigemptyset(&ours.sa_mask);
    for (handled_signal& handled : handled_signals) {
        struct sigaction current;
        sigaction(handled.number, nullptr, &current);
        if (current.sa_sigaction != fault_signal_handler) {
            // Whoever came after us may call us as the one before. To stand on it would close a circle.
            if (handled.reachable && is_function(current)) continue;
            handled.previous = current; // first: the handler may need it from its first moment on
            sigaction(handled.number, &ours, nullptr);
        }
        handled.reachable = true;
    }
}

void uninstall_fault_handlers() noexcept {
    for (handled_signal& handled : handled_signals) {
        struct sigaction current;
        sigaction(handled.number, nullptr, &current);
        if (current.sa_sigaction != fault_signal_handler) continue; // whoever came after us stays
        sigaction(handled.number, &handled.previous, nullptr);
        handled.reachable = false;
    }
}

#else

void install_fault_handlers() noexcept {}
void uninstall_fault_handlers() noexcept {}

#endif

uint32_t users = 0; // behind process_mutex

} // namespace

fault_handler_user::fault_handler_user() {
    std::lock_guard lock(process_mutex);
    keys.create();
    if (users++ == 0) install_fault_handlers();
}

fault_handler_user::~fault_handler_user() {
    std::lock_guard lock(process_mutex);
    if (--users == 0) uninstall_fault_handlers();
}

uint32_t caught_fault_count() noexcept { return caught_faults.load(std::memory_order_relaxed); }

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
