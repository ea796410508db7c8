#include "platform/recovery.hpp"

#include "platform/bitstream_error.hpp"

#include <gtest/gtest.h>

#include <signal.h>

#include <cstdlib>
#include <memory>
#include <thread>

namespace {

TEST(Recovery, MalformedDataEndsTheInnermostGuardedWork) {
    fault_handler_user user;
    EXPECT_EQ(get_jump_buffer(), nullptr);
    const auto alive = std::make_shared<int>();
    bool went_on = false;
    EXPECT_TRUE(run_guarded([&] {
        jump_buffer_record* const outer = get_jump_buffer();
        EXPECT_NE(outer, nullptr);
        EXPECT_FALSE(run_guarded([&] {
            const auto dropped = alive;
            EXPECT_EQ(get_jump_buffer()->enclosing, outer);
            throw_bitstream_error();
        }));
        EXPECT_EQ(get_jump_buffer(), outer);
        went_on = true;
    }));
    EXPECT_TRUE(went_on);
    EXPECT_EQ(alive.use_count(), 1);
    EXPECT_EQ(get_jump_buffer(), nullptr);
}

TEST(Recovery, OtherExceptionsPassUnlessNothingMayEscape) {
    fault_handler_user user;
    EXPECT_THROW(run_guarded([] { throw std::bad_alloc(); }), std::bad_alloc);
    EXPECT_EQ(get_jump_buffer(), nullptr);
    EXPECT_FALSE(run_guarded_noexcept([] { throw std::bad_alloc(); }));
    EXPECT_FALSE(run_guarded_noexcept([] { throw_bitstream_error(); }));
    EXPECT_TRUE(run_guarded_noexcept([] {}));
    EXPECT_EQ(get_jump_buffer(), nullptr);
}

#ifndef HEVCIN_NO_FAULT_HANDLERS

int* volatile nowhere = nullptr;

// Nothing can be thrown through this frame.
void write_nowhere() noexcept { *nowhere = 1; }

volatile bool deeper = true;

[[gnu::noinline]] int overflow_stack() {
    volatile char frame[4096];
    frame[0] = 1;
    return deeper ? overflow_stack() + frame[0] : 0;
}

TEST(Faults, EndTheInnermostGuardedWorkAgainAndAgain) {
    fault_handler_user user;
    const uint32_t before = caught_fault_count();
    for (int round = 0; round < 2; ++round) {
        for (int signal : {SIGFPE, SIGSEGV, SIGBUS, SIGILL})
            EXPECT_FALSE(run_guarded([=] { raise(signal); }));
        EXPECT_TRUE(run_guarded([] { EXPECT_FALSE(run_guarded(write_nowhere)); }));
        EXPECT_FALSE(run_guarded([] { overflow_stack(); }));
        std::thread([] { EXPECT_FALSE(run_guarded_noexcept(write_nowhere)); }).join();
    }
    EXPECT_EQ(caught_fault_count() - before, 14u);
    EXPECT_EQ(get_jump_buffer(), nullptr);
}

TEST(FaultsDeathTest, OutsideGuardedCodeReachTheHostsHandlerWithAllArguments) {
    EXPECT_EXIT(
        {
            struct sigaction host {};
            host.sa_flags = SA_SIGINFO;
            host.sa_sigaction = [](int signal, siginfo_t* info, void* context) {
                std::_Exit(signal == SIGSEGV && info->si_addr == nullptr && context ? 42 : 1);
            };
            sigaction(SIGSEGV, &host, nullptr);
            fault_handler_user user;
            run_guarded([] {});
            write_nowhere();
        },
        testing::ExitedWithCode(42), "");
}

TEST(FaultsDeathTest, WithoutAHandlerOfTheHostEndTheProcess) {
    for (auto action : {SIG_DFL, SIG_IGN})
        EXPECT_EXIT(
            {
                signal(SIGSEGV, action);
                fault_handler_user user;
                write_nowhere();
            },
            testing::KilledBySignal(SIGSEGV), "");
}

void hosts_handler(int) {}
void hosts_later_handler(int) {}

void (*installed_handler(int signal))(int) {
    struct sigaction action;
    sigaction(signal, nullptr, &action);
    return action.sa_handler;
}

void* alternate_stack() {
    stack_t stack;
    sigaltstack(nullptr, &stack);
    return stack.ss_flags & SS_DISABLE ? nullptr : stack.ss_sp;
}

TEST(Faults, HandlersStayUntilTheLastUserHasGone) {
    const auto hosts_bus_handler = signal(SIGBUS, hosts_handler);
    const auto hosts_fpe_handler = signal(SIGFPE, hosts_handler);

    auto first = std::make_unique<fault_handler_user>();
    auto second = std::make_unique<fault_handler_user>();
    first.reset();
    EXPECT_FALSE(run_guarded(write_nowhere));

    signal(SIGFPE, hosts_later_handler);
    second.reset();
    EXPECT_EQ(installed_handler(SIGBUS), hosts_handler);
    EXPECT_EQ(installed_handler(SIGFPE), hosts_later_handler);

    signal(SIGBUS, hosts_bus_handler);
    signal(SIGFPE, hosts_fpe_handler);
}

// The last decoder may be closed by another thread, which must not take over this one's stack.
TEST(Faults, AlternateStackStaysWithItsThread) {
    auto user = std::make_unique<fault_handler_user>();
    void* const ours = alternate_stack();
    std::thread([&] {
        void* const other = alternate_stack();
        user.reset();
        EXPECT_EQ(alternate_stack(), other);
    }).join();
    EXPECT_EQ(alternate_stack(), ours);

    fault_handler_user again;
    EXPECT_FALSE(run_guarded([] { overflow_stack(); }));
}

#endif

} // namespace
