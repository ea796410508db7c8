// The tasks that wait for a worker of the thread pool, in the order of their submission. Urgent ones come
// first.
#pragma once

#include "platform/allocator.hpp"
#include "platform/event.hpp"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

struct pool_task_t {
    void (*function)(void* argument) = nullptr;
    void* argument = nullptr;
    // Set each time the task has run to its end.
    event_t* done = nullptr;
    // A worker prefers the tag of its last task, when its queue matches tags. 0: none.
    uint64_t tag = 0;
    // While it is 0 after the function has returned, the task is only suspended: it is queued again and will
    // be called again, maybe by another worker.
    std::atomic<uint32_t>* guard = nullptr;
    // Never run on the submitting thread of a pool with workers; a full queue grows instead. Guarded tasks
    // never are.
    bool always_queued = false;
    bool urgent = false; // goes before all that wait

    bool needs_queue() const noexcept { return guard || always_queued; }
};

class TaskQueue final : public CExtAllacator {
public:
    // The capacity is a power of two; one place of it stays free.
    TaskQueue(const allocator_pair& memory, uint32_t capacity, bool match_tags);

    // False when the queue is full and the task may as well run where it is.
    bool push(const pool_task_t& task);

    // Waits for the next task of a worker; false once the queue is closed. `task` comes in as the one that
    // the worker has just run (at first: an empty one) and goes back into the queue when it is suspended.
    // That never fails: the place of a running guarded task stays reserved.
    bool next(pool_task_t& task, bool suspended);

    // Only a look: it may be otherwise a moment later.
    bool has_idle_workers() const {
        const std::lock_guard lock(mutex_);
        return idle_ > size_;
    }
    uint32_t size() const {
        const std::lock_guard lock(mutex_);
        return size_;
    }

    // Sends all workers home. Tasks that still wait are never run.
    void close();

private:
    pool_task_t& at(uint32_t position) { return ring_[(head_ + position) & (ring_.size() - 1)]; }
    void grow();
    pool_task_t take(uint64_t preferred_tag);

    mutable std::mutex mutex_;
    std::condition_variable filled_;
    host_vector<pool_task_t> ring_;
    uint32_t head_ = 0;
    uint32_t size_ = 0;
    uint32_t reserved_ = 0; // guarded tasks that are running
    uint32_t idle_ = 0;     // workers that wait
    const bool match_tags_;
    bool closed_ = false;
};
