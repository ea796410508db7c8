// What the library does to the process around it. Each host runs in a process of its own that opens the
// library at run time; what it expects has to hold up to the exit of that process.
#include "host.hpp"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <filesystem>
#include <sched.h>
#include <thread>

// Instead of linking with the library.
video_stream_t* open_hevcin_Video_stream_ex(get_rc_t get_rc, void* application) {
    void* const library = dlopen("libhevcin.so.5", RTLD_NOW);
    if (!library) ADD_FAILURE() << dlerror();
    const auto open = reinterpret_cast<decltype(&open_hevcin_Video_stream_ex)>(
        dlsym(library, "open_hevcin_Video_stream_ex"));
    return open(get_rc, application);
}

namespace {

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
    const size_t processors = std::min(std::thread::hardware_concurrency(), 256u);
    std::thread([] {
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(sched_getcpu(), &one);
        sched_setaffinity(0, sizeof one, &one);
        EXPECT_EQ(threads_of_a_decoder(0), 1u);
    }).join();
    EXPECT_EQ(threads_of_a_decoder(0), processors);
}

void asks_for_as_many_threads_as_it_can() { EXPECT_EQ(threads_of_a_decoder(0xFFFF), 256u); }

struct host_case {
    const char* name;
    void (*run)();
};

constexpr host_case hosts[] = {
    {"pins_the_thread_of_its_first_decoder", pins_the_thread_of_its_first_decoder},
    {"asks_for_as_many_threads_as_it_can", asks_for_as_many_threads_as_it_can},
};

class any_host : public testing::TestWithParam<host_case> {};

TEST_P(any_host, goes_on_as_without_the_library) {
    testing::FLAGS_gtest_death_test_style = "threadsafe"; // a process from the start
    EXPECT_EXIT(
        {
            GetParam().run();
            std::exit(HasFailure());
        },
        testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(process, any_host, testing::ValuesIn(hosts),
                         [](const auto& info) { return std::string(info.param.name); });

} // namespace
