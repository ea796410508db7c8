// Shares the slices of a picture between the calling thread and those of a pool.
#pragma once

#include "platform/event.hpp"

#include <atomic>

class SharedThreadPool;

namespace hevc::convert {

class slice_runner {
public:
    // Calls work(argument, slice) for each slice and returns when all are done. A pool that is busy may come
    // to its tasks after that. They find nothing to do, but this object has to be there: end the pool first.
    void run(int slice_count, SharedThreadPool* pool, void (*work)(void* argument, int slice) noexcept,
             void* argument);

private:
    void take_slices() noexcept;

    void (*work_)(void*, int) noexcept = nullptr;
    void* argument_ = nullptr;
    std::atomic<int> waiting_{0}; // slices that nobody has started
    std::atomic<int> unfinished_{0};
    event_t all_done_{false};
};

} // namespace hevc::convert
