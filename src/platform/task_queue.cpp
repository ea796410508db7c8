#include "platform/task_queue.hpp"

#include <bit>
#include <cassert>

TaskQueue::TaskQueue(const allocator_pair& memory, uint32_t capacity, bool match_tags)
    : CExtAllacator(memory), ring_(capacity, pool_task_t{}, memory), match_tags_(match_tags) {
    assert(std::has_single_bit(capacity));
}

bool TaskQueue::push(const pool_task_t& task) {
    std::unique_lock lock(mutex_);
    if (size_ + reserved_ + 1 >= ring_.size()) {
        if (!task.needs_queue()) return false;
        grow();
    }
    if (task.urgent) head_ = (head_ - 1) & (ring_.size() - 1);
    at(task.urgent ? 0 : size_) = task;
    ++size_;
    const bool wake = idle_ > 0;
    lock.unlock();
    if (wake) filled_.notify_one();
    return true;
}

bool TaskQueue::next(pool_task_t& task, bool suspended) {
    std::unique_lock lock(mutex_);
    if (task.guard) --reserved_;
    // No need to wake anybody for it: this worker takes a task itself.
    if (suspended) at(size_++) = task;

    ++idle_;
    filled_.wait(lock, [this] { return size_ > 0 || closed_; });
    --idle_;
    if (closed_) return false;

    task = take(task.tag);
    if (task.guard) ++reserved_;
    return true;
}

void TaskQueue::close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    filled_.notify_all();
}

void TaskQueue::grow() {
    decltype(ring_) larger(ring_.size() * 2, pool_task_t{}, ring_.get_allocator());
    for (uint32_t i = 0; i < size_; ++i) larger[i] = at(i);
    ring_.swap(larger);
    head_ = 0;
}

pool_task_t TaskQueue::take(uint64_t preferred_tag) {
    uint32_t position = 0;
    if (match_tags_ && preferred_tag) {
        while (position < size_ && at(position).tag != preferred_tag) ++position;
        if (position == size_) position = 0;
    }
    const pool_task_t task = at(position);
    // Those before it move up into the gap, and the first place is free.
    for (; position > 0; --position) at(position) = at(position - 1);
    head_ = (head_ + 1) & (ring_.size() - 1);
    --size_;
    return task;
}
