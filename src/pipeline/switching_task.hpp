// Tasks of the thread pool that can wait for CTUs without holding a thread.
#pragma once

#include "core/ctu_progress.hpp"
#include "platform/coroutine.hpp"
#include "platform/thread_pool.hpp"

#include <atomic>
#include <mutex>

namespace hevc::decoder::pipeline {

class SwitchingTask {
public:
    SwitchingTask(SharedThreadPool& pool, coroutine_stacks& stacks);
    virtual ~SwitchingTask() = default;

    // Has a worker call run() and then ended().
    void start(bool urgent = false);

    // The task that is running on this thread.
    static SwitchingTask& current();

protected:
    // On the task's own stack; may wait.
    virtual void run() = 0;
    // On the worker's stack, when nothing of the run is left. May start the task again.
    virtual void ended() = 0;
    // When it goes on after a wait: does it come before those that wait for a worker already?
    virtual bool is_urgent() const = 0;

private:
    friend class ctu_waiters;

    // A task that waits may be woken before it has left its stack.
    enum class pause : uint32_t { none, left, woken };

    static void enter(void* self);
    static void loop(void* self);
    void pause_run();
    void wake();

    SharedThreadPool& pool_;
    coroutine coroutine_;
    bool running_ = false;
    std::atomic<pause> pause_{pause::none};

    // While it waits:
    dec_hevc_core::ctu_progress* ctu_ = nullptr;
    dec_hevc_core::ctu_state state_{};
    SwitchingTask* next_ = nullptr;
};

// The tasks of a pipeline that wait for CTUs.
class ctu_waiters {
public:
    void wait(dec_hevc_core::ctu_progress& ctu, dec_hevc_core::ctu_state state);
    void wake(dec_hevc_core::ctu_progress& ctu);

private:
    std::mutex mutex_;
    SwitchingTask* first_ = nullptr;
};

} // namespace hevc::decoder::pipeline
