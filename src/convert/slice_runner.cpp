#include "convert/slice_runner.hpp"

#include "platform/thread_pool.hpp"

namespace hevc::convert {

void slice_runner::take_slices() noexcept {
    int left = waiting_.load(std::memory_order_acquire);
    while (left > 0) {
        // Whoever takes a slice sees everything that was prepared for it, even a task of an earlier picture.
        if (!waiting_.compare_exchange_weak(left, left - 1, std::memory_order_acquire)) continue;
        work_(argument_, left - 1);
        if (unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1) all_done_.set();
        left = waiting_.load(std::memory_order_acquire);
    }
}

void slice_runner::run(int slice_count, SharedThreadPool* pool, void (*work)(void*, int) noexcept,
                       void* argument) {
    work_ = work;
    argument_ = argument;
    unfinished_.store(slice_count, std::memory_order_relaxed);
    waiting_.store(slice_count, std::memory_order_release);

    const pool_task_t task{
        .function = [](void* runner) { static_cast<slice_runner*>(runner)->take_slices(); },
        .argument = this};
    if (pool)
        for (int i = 1; i < slice_count; ++i) pool->submit(task);
    take_slices();
    all_done_.wait();
}

} // namespace hevc::convert
