// A fixed set of worker threads that run small tasks.
#pragma once

#include "platform/task_queue.hpp"

#include <cstdint>
#include <memory>
#include <thread>

class SharedThreadPool final : public CExtAllacator {
public:
    // A worker count of 0 or -1 means the default count, -2 means none. A pool that cannot get its queue or
    // all of its threads is complete all the same: it has no workers.
    SharedThreadPool(const allocator_pair& memory, bool match_tags, int worker_count, uint32_t queue_capacity,
                     int default_worker_count);

    // Waits for the tasks that are running; those still queued are dropped and their events stay as they are.
    ~SharedThreadPool() override;

    // Queues a copy of the task and never waits for it. The task runs to its end right here when there are no
    // workers, or when the queue is full and the task does not insist on it. Throws std::bad_alloc when the
    // queue cannot grow.
    void submit(const pool_task_t& task);

    uint32_t worker_count() const noexcept { return uint32_t(workers_.size()); }
    // Only a look: is a worker idle, while those of all pools in the process leave it one of the processors?
    bool has_idle_workers(uint32_t processors) const;
    // Likewise: those that no worker has taken yet.
    uint32_t waiting_tasks() const { return queue_ ? queue_->size() : 0; }
    bool failed() const noexcept { return failed_; }

private:
    void worker_loop();
    void stop() noexcept;

    std::unique_ptr<TaskQueue> queue_;
    host_vector<std::thread> workers_;
    bool failed_ = false;
};
