#include "pipeline/switching_task.hpp"

#include "platform/recovery.hpp"

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

SwitchingTask::SwitchingTask(SharedThreadPool& pool, coroutine_stacks& stacks)
    : pool_(pool), coroutine_(stacks, loop, this) {}

void SwitchingTask::start(bool urgent) {
    pool_task_t task;
    task.function = enter;
    task.argument = this;
    task.always_queued = true;
    task.urgent = urgent;
    pool_.submit(task);
}

SwitchingTask& SwitchingTask::current() { return *static_cast<SwitchingTask*>(get_current_coroutine()); }

void SwitchingTask::enter(void* self) {
    SwitchingTask& task = *static_cast<SwitchingTask*>(self);
    set_current_coroutine(&task);
    task.coroutine_.resume();
    set_current_coroutine(nullptr);
    if (!task.running_) return task.ended();
    // From here on, whoever wakes the task may start it on another worker.
    if (task.pause_.exchange(pause::left, std::memory_order_acq_rel) == pause::woken)
        task.start(task.is_urgent());
}

void SwitchingTask::loop(void* self) {
    for (SwitchingTask& task = *static_cast<SwitchingTask*>(self);; task.coroutine_.suspend()) {
        task.running_ = true;
        task.run();
        task.running_ = false;
    }
}

void SwitchingTask::pause_run() {
    coroutine_.suspend();
    pause_.store(pause::none, std::memory_order_relaxed);
}

void SwitchingTask::wake() {
    if (pause_.exchange(pause::woken, std::memory_order_acq_rel) == pause::left) start(is_urgent());
}

void ctu_waiters::wait(ctu_progress& ctu, ctu_state state) {
    SwitchingTask& task = SwitchingTask::current();
    {
        const std::lock_guard lock(mutex_);
        if (!ctu.watch(state)) return;
        task.ctu_ = &ctu;
        task.state_ = state;
        task.next_ = first_;
        first_ = &task;
    }
    task.pause_run();
}

void ctu_waiters::wake(ctu_progress& ctu) {
    SwitchingTask* ready = nullptr;
    {
        const std::lock_guard lock(mutex_);
        for (SwitchingTask** link = &first_; *link;) {
            SwitchingTask& task = **link;
            if (task.ctu_ != &ctu || !ctu.reached(task.state_)) {
                link = &task.next_;
                continue;
            }
            *link = task.next_;
            task.next_ = ready;
            ready = &task;
        }
    }
    while (ready) {
        SwitchingTask& task = *ready;
        ready = task.next_; // before another worker has it
        task.wake();
    }
}

} // namespace hevc::decoder::pipeline
