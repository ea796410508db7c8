// What the library does to the process around it. Each host runs in a process of its own that opens the
// library at run time; what it expects has to hold up to the exit of that process.
#include "host.hpp"

#include <gtest/gtest.h>

#include <csetjmp>
#include <csignal>
#include <dlfcn.h>
#include <filesystem>
#include <malloc.h>
#include <pthread.h>
#include <sched.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

void* library;

// Instead of linking with the library.
video_stream_t* open_hevcin_Video_stream_ex(get_rc_t get_rc, void* application) {
    if (!library) library = dlopen("libhevcin.so.5", RTLD_NOW);
    if (!library) ADD_FAILURE() << dlerror();
    const auto open = reinterpret_cast<decltype(&open_hevcin_Video_stream_ex)>(
        dlsym(library, "open_hevcin_Video_stream_ex"));
    return open(get_rc, application);
}

namespace {

int* volatile nowhere = reinterpret_cast<int*>(64); // the sanitizers would report null
void crash() { *nowhere = 1; }

void handle(int signal, void (*handler)(int), int flags) {
    struct sigaction action {};
    action.sa_handler = handler;
    action.sa_flags = flags;
    sigaction(signal, &action, nullptr);
}

// ---- Signals and stacks ----

[[maybe_unused]] void recovers_from_its_own_faults() {
    static sigjmp_buf recovery;
    handle(
        SIGSEGV, [](int) { siglongjmp(recovery, 1); }, SA_NODEFER);
    host host;
    static int faults = 0;
    sigsetjmp(recovery, 0);
    if (faults++ < 3) crash();
}

// Each handler calls the one before it; every one of them must get its turn once.
int calls_of_the_later_handler = 0;
struct sigaction earlier_handler;

void install_a_handler_that_ends_well() {
    handle(
        SIGSEGV, [](int) { std::_Exit(calls_of_the_later_handler == 1 ? testing::Test::HasFailure() : 1); },
        0);
}
void install_a_handler_that_calls_the_one_before() {
    sigaction(SIGSEGV, nullptr, &earlier_handler);
    const auto pass_on = [](int signal, siginfo_t* info, void* context) {
        if (++calls_of_the_later_handler > 1) std::_Exit(1);
        earlier_handler.sa_sigaction(signal, info, context);
    };
    struct sigaction action {};
    action.sa_sigaction = pass_on;
    action.sa_flags = SA_SIGINFO;
    sigaction(SIGSEGV, &action, nullptr);
}

void installs_a_handler_between_two_decoders() {
    install_a_handler_that_ends_well();
    {
        host first;
        install_a_handler_that_calls_the_one_before();
    }
    host second;
    crash();
    ADD_FAILURE() << "went on after a fault";
}

void unloads_the_library_below_its_handler() {
    install_a_handler_that_ends_well();
    {
        host host;
        install_a_handler_that_calls_the_one_before();
    }
    dlclose(library);
    crash();
    ADD_FAILURE() << "went on after a fault";
}

// A host that does not want to be interrupted for a moment must not hear of a signal from another thread.
void blocks_a_signal_while_a_decoder_is_open() {
    static bool taken = false;
    handle(
        SIGUSR1, [](int) { taken = true; }, 0);
    host host;
    host.command(CMD_START);
    EXPECT_TRUE(host.next_picture(read_stream("landscape.hevc")));
    sigset_t only, pending;
    sigemptyset(&only);
    sigaddset(&only, SIGUSR1);
    pthread_sigmask(SIG_BLOCK, &only, nullptr);
    kill(getpid(), SIGUSR1);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    sigpending(&pending);
    EXPECT_TRUE(sigismember(&pending, SIGUSR1) && !taken);
}

void exits_with_an_open_decoder() {
    handle(
        SIGTERM, [](int) {}, SA_ONSTACK);
    std::atexit([] { std::raise(SIGTERM); }); // runs when all that came later has been destroyed
    static host* const open = new host;
    open->command(CMD_START);
    EXPECT_TRUE(open->next_picture(read_stream("landscape.hevc")));
}

void opens_and_closes_on_different_threads() {
    const auto memory = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    size_t before = 0;
    for (int round = 0; round < 40; ++round) {
        if (round == 20) before = memory();
        video_stream_t* stream = nullptr;
        const auto open = [&] { stream = open_hevcin_Video_stream_ex(nullptr, nullptr); };
        round % 2 ? open() : std::thread(open).join();
        std::thread([&] { stream->close(stream); }).join();
    }
    EXPECT_LT(memory(), before + 100'000);
}

void has_an_alternate_stack() {
    alignas(16) static std::byte own[16384];
    const stack_t ours{.ss_sp = own, .ss_flags = 0, .ss_size = sizeof own};
    sigaltstack(&ours, nullptr);
    host host;
    stack_t now{};
    sigaltstack(nullptr, &now);
    EXPECT_EQ(now.ss_sp, own);
}

// ---- Threads ----

size_t threads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"),
                         std::filesystem::directory_iterator{});
}

size_t threads_of_a_decoder(uint32_t wanted) {
    const size_t before = threads();
    host host;
    host.command(CMD_SET_THREADS, wanted);
    host.command(CMD_START);
    EXPECT_TRUE(host.next_picture(read_stream("landscape.hevc")));
    return threads() - before;
}

void pins_the_thread_of_its_first_decoder() {
    cpu_set_t usable;
    sched_getaffinity(0, sizeof usable, &usable);
    std::thread([] {
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        sched_setaffinity(0, sizeof one, &one);
        EXPECT_EQ(threads_of_a_decoder(0), 1u);
    }).join();
    EXPECT_EQ(threads_of_a_decoder(0), std::min<size_t>(CPU_COUNT(&usable), 256));
}

void asks_for_as_many_threads_as_it_can() {
    // With a process's first thread, the thread sanitizer brings one of its own.
    std::thread([] { EXPECT_EQ(threads_of_a_decoder(0xFFFF), 256u); }).join();
}

void cancels_the_thread_that_decodes() {
    const auto decode = [](void* finished) -> void* {
        const auto data = read_stream("landscape.hevc");
        pthread_cancel(pthread_self()); // works at the first function that looks for it
        {
            host host;
            host.command(CMD_START);
            while (host.next_picture(data)) {
            }
        }
        *static_cast<bool*>(finished) = true;
        pthread_testcancel();
        return nullptr;
    };
    bool finished = false;
    pthread_t thread;
    void* result = nullptr;
    pthread_create(&thread, nullptr, decode, &finished);
    pthread_join(thread, &result);
    EXPECT_TRUE(finished);
    EXPECT_EQ(result, PTHREAD_CANCELED);
}

void forks_with_an_open_decoder() {
    host host;
    host.command(CMD_START);
    EXPECT_TRUE(host.next_picture(read_stream("landscape.hevc")));
    const pid_t child = fork();
    if (child == 0) {
        alarm(10);
        host.stream->close(host.stream);
        std::_Exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

[[maybe_unused]] void forks_while_others_open_decoders() {
    { host loads_the_library; }
    std::atomic<bool> ended = false;
    std::vector<std::thread> others;
    for (int i = 0; i < 4; ++i)
        others.emplace_back([&] {
            while (!ended) host();
        });
    for (int i = 0; i < 50 && !testing::Test::HasFailure(); ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(10);
            host host;
            std::_Exit(!host.stream);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << i;
    }
    ended = true;
    for (std::thread& other : others) other.join();
}

// ---- Pictures ----

void hands_the_same_record_back() {
    const auto data = read_stream("landscape.hevc");
    host fresh, keeping;
    fresh.command(CMD_START);
    keeping.command(CMD_START);
    frame_record kept{};
    while (fresh.next_picture(data)) {
        ASSERT_TRUE(keeping.next_picture(data));
        frame_record frame{};
        fresh.command(CMD_GET_FRAME, 0, &frame, sizeof frame);
        EXPECT_EQ(keeping.command(CMD_GET_FRAME, 0, &kept, sizeof kept), 0u);
        for (uint32_t y = 0; y < frame.height; ++y)
            ASSERT_EQ(std::memcmp(frame.planes[0] + size_t{y} * frame.strides[0],
                                  kept.planes[0] + size_t{y} * kept.strides[0], frame.width),
                      0);
    }
}

struct host_case {
    const char* name;
    void (*run)();
};

void PrintTo(const host_case& host, std::ostream* out) { *out << host.name; }

constexpr host_case hosts[] = {
#ifndef __SANITIZE_THREAD__ // it blocks all signals while a handler runs, whatever the host asked for
    {"recovers_from_its_own_faults", recovers_from_its_own_faults},
#endif
    {"installs_a_handler_between_two_decoders", installs_a_handler_between_two_decoders},
    {"unloads_the_library_below_its_handler", unloads_the_library_below_its_handler},
    {"blocks_a_signal_while_a_decoder_is_open", blocks_a_signal_while_a_decoder_is_open},
    {"exits_with_an_open_decoder", exits_with_an_open_decoder},
    {"opens_and_closes_on_different_threads", opens_and_closes_on_different_threads},
    {"has_an_alternate_stack", has_an_alternate_stack},
    {"pins_the_thread_of_its_first_decoder", pins_the_thread_of_its_first_decoder},
    {"asks_for_as_many_threads_as_it_can", asks_for_as_many_threads_as_it_can},
    {"cancels_the_thread_that_decodes", cancels_the_thread_that_decodes},
    {"forks_with_an_open_decoder", forks_with_an_open_decoder},
#ifndef __SANITIZE_ADDRESS__ // its malloc stays locked in the child
    {"forks_while_others_open_decoders", forks_while_others_open_decoders},
#endif
    {"hands_the_same_record_back", hands_the_same_record_back},
};

class any_host : public testing::TestWithParam<host_case> {};

TEST_P(any_host, goes_on_as_without_the_library) {
    testing::FLAGS_gtest_death_test_style = "threadsafe"; // a process from the start
    EXPECT_EXIT(
        {
            GetParam().run();
            std::exit(testing::Test::HasFailure());
        },
        testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(process, any_host, testing::ValuesIn(hosts),
                         [](const auto& info) { return std::string(info.param.name); });

} // namespace
