#include "platform/bitstream_error.hpp"
#include "platform/coroutine.hpp"
#include "platform/recovery.hpp"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace {

TEST(Coroutine, GoesOnWhereItStoppedOnWhicheverThreadResumesIt) {
    const fault_handler_user handlers; // for the recovery points
    struct context {
        coroutine* self = nullptr;
        std::string steps;
    } c;
    coroutine_stacks stacks;
    coroutine fiber(
        stacks,
        [](void* argument) {
            auto& c = *static_cast<context*>(argument);
            for (;;) {
                const bool sound = run_guarded([&] {
                    c.steps += 'a';
                    c.self->suspend();
                    c.steps += 'b';
                    throw_bitstream_error(); // must arrive here, not at the recovery point of the other
                                             // thread
                });
                c.steps += sound ? '?' : 'c';
                c.self->suspend();
            }
        },
        &c);
    c.self = &fiber;

    for (int pass = 0; pass < 2; ++pass) {
        fiber.resume();
        std::thread([&] {
            EXPECT_TRUE(run_guarded([&] { fiber.resume(); }));
            EXPECT_EQ(get_jump_buffer(), nullptr);
        }).join();
    }
    EXPECT_EQ(c.steps, "abcabc");
}

} // namespace
