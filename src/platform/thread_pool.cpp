#include "platform/thread_pool.hpp"

#include <pthread.h>
#include <signal.h>

#include <atomic>
#include <exception>

namespace {

// Of all pools in the process.
constinit std::atomic<uint32_t> busy_workers{0};
[[maybe_unused]] const int forks_have_none = pthread_atfork(nullptr, nullptr, [] { busy_workers = 0; });

// Runs a task once; false when it is only suspended.
bool run(const pool_task_t& task) noexcept {
    bool ended = true;
    try {
        task.function(task.argument);
        ended = !task.guard || task.guard->load(std::memory_order_acquire) != 0;
    } catch (...) {
        // Nobody is below to catch it, and the task cannot be resumed: it is over.
    }
    if (!ended) return false;
    if (task.done) task.done->set();
    return true;
}

// Threads that are made meanwhile take no signals but their own faults. Those for the process are for the
// threads of the host, whose handlers may rely on that.
class signals_blocked {
public:
    signals_blocked() {
        sigset_t others;
        sigfillset(&others);
        for (const int fault : {SIGFPE, SIGSEGV, SIGBUS, SIGILL}) sigdelset(&others, fault);
        pthread_sigmask(SIG_SETMASK, &others, &before_);
    }
    ~signals_blocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    signals_blocked(const signals_blocked&) = delete;
    signals_blocked& operator=(const signals_blocked&) = delete;

private:
    sigset_t before_;
};

} // namespace

SharedThreadPool::SharedThreadPool(const allocator_pair& memory, bool match_tags, int worker_count,
                                   uint32_t queue_capacity, int default_worker_count)
    : CExtAllacator(memory), workers_(memory) {
    const int count = worker_count == 0 || worker_count == -1 ? default_worker_count : worker_count;
    if (count <= 0) return;
    try {
        queue_ = make_object<TaskQueue>(memory, queue_capacity, match_tags);
        workers_.reserve(size_t(count));
        const signals_blocked here;
        for (int i = 0; i < count; ++i) workers_.emplace_back(&SharedThreadPool::worker_loop, this);
    } catch (const std::exception&) {
        stop();
        failed_ = true;
    }
}

SharedThreadPool::~SharedThreadPool() { stop(); }

bool SharedThreadPool::has_idle_workers(uint32_t processors) const {
    return queue_ && busy_workers.load(std::memory_order_relaxed) < processors && queue_->has_idle_workers();
}

void SharedThreadPool::stop() noexcept {
    if (queue_) queue_->close();
    for (std::thread& worker : workers_) worker.join();
    workers_.clear();
}

void SharedThreadPool::submit(const pool_task_t& task) {
    if (!workers_.empty() && queue_->push(task)) return;
    while (!run(task)) {
    }
}

void SharedThreadPool::worker_loop() {
    pool_task_t task;
    bool suspended = false;
    while (queue_->next(task, suspended)) {
        busy_workers.fetch_add(1, std::memory_order_relaxed);
        suspended = !run(task);
        busy_workers.fetch_sub(1, std::memory_order_relaxed);
    }
}
