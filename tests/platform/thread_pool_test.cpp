#include "platform/thread_pool.hpp"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <vector>

namespace {

constexpr int no_workers = -2;

struct job {
    std::function<void()> work;
    event_t done{true};
    std::atomic<uint32_t> guard{0};

    explicit job(std::function<void()> function) : work(std::move(function)) {}

    pool_task_t task(uint64_t tag = 0) {
        pool_task_t task;
        task.function = [](void* self) { static_cast<job*>(self)->work(); };
        task.argument = this;
        task.done = &done;
        task.tag = tag;
        return task;
    }
    pool_task_t guarded_task() {
        pool_task_t guarded = task();
        guarded.guard = &guard;
        return guarded;
    }
};

// Keeps the only worker busy until the test lets it go on.
struct blocker : job {
    blocker() : job([this] { started.set(), release.wait(); }) {}
    event_t started{true};
    event_t release{true};
};

TEST(ThreadPool, OneWorkerKeepsTheOrderButForUrgentTasks) {
    std::vector<int> order;
    std::deque<job> jobs;
    blocker first;
    SharedThreadPool pool({}, false, 1, 64, 1);
    pool.submit(first.task());
    first.started.wait();
    for (int i = 0; i < 50; ++i) pool.submit(jobs.emplace_back([&order, i] { order.push_back(i); }).task());
    pool_task_t urgent = jobs.emplace_back([&order] { order.push_back(-1); }).task();
    urgent.urgent = true;
    pool.submit(urgent);
    first.release.set();
    for (job& j : jobs) j.done.wait();
    std::vector<int> expected(51);
    std::iota(expected.begin(), expected.end(), -1);
    EXPECT_EQ(order, expected);
}

TEST(ThreadPool, AWorkerPrefersTheTagOfItsLastTask) {
    std::vector<int> order;
    std::deque<job> jobs;
    blocker first;
    SharedThreadPool pool({}, true, 1, 8, 1);
    pool.submit(first.task(7));
    first.started.wait();
    for (int tag : {0, 8, 7, 9, 7, 8})
        pool.submit(jobs.emplace_back([&order, tag] { order.push_back(tag); }).task(uint64_t(tag)));
    first.release.set();
    for (job& j : jobs) j.done.wait();
    EXPECT_EQ(order, (std::vector{7, 7, 0, 8, 8, 9}));
}

TEST(ThreadPool, ASuspendedTaskIsCalledAgainUntilItsGuardIsSet) {
    for (int workers : {no_workers, 1, 4}) {
        SCOPED_TRACE(workers);
        int runs = 0;
        job waiting([&] {
            EXPECT_EQ(waiting.done.wait(0), wait_result::timed_out);
            if (++runs == 4) waiting.guard = 1;
        });
        {
            SharedThreadPool pool({}, false, workers, 16, 1);
            pool.submit(waiting.guarded_task());
            waiting.done.wait();
        }
        EXPECT_EQ(runs, 4);
    }
}

TEST(ThreadPool, OnlyTasksThatMayDoSoRunOnTheSubmitterWhenTheQueueIsFull) {
    const auto here = std::this_thread::get_id();
    std::deque<job> jobs;
    std::atomic<int> run_here{0}, run_there{0};
    const auto count = [&] { ++(std::this_thread::get_id() == here ? run_here : run_there); };
    blocker first;
    SharedThreadPool pool({}, false, 1, 4, 1);
    pool.submit(first.task());
    first.started.wait();
    for (int i = 0; i < 3; ++i) pool.submit(jobs.emplace_back(count).task());
    EXPECT_EQ(run_here, 0);
    pool.submit(jobs.emplace_back(count).task());
    EXPECT_EQ(run_here, 1);
    EXPECT_EQ(jobs.back().done.wait(0), wait_result::signalled);

    for (int i = 0; i < 20; ++i) {
        pool_task_t task = jobs.emplace_back(count).task();
        task.always_queued = true;
        pool.submit(task);
        job& guarded = jobs.emplace_back(count);
        guarded.guard = 1;
        pool.submit(guarded.guarded_task());
    }
    EXPECT_EQ(run_here, 1);
    first.release.set();
    for (job& j : jobs) j.done.wait();
    EXPECT_EQ(run_there, 43);
}

// Suspended tasks come back to a queue that others keep full, and tasks submit tasks.
TEST(ThreadPool, LosesNoTask) {
    constexpr int rounds = 300, tasks = 20;
    std::atomic<int> successors{0};
    SharedThreadPool pool({}, false, 4, 2, 1);
    for (int round = 0; round < rounds; ++round) {
        std::deque<job> jobs;
        for (int i = 0; i < tasks; ++i) {
            job& successor = jobs.emplace_back([&] { ++successors; });
            job& waiting = jobs.emplace_back(nullptr);
            waiting.work = [&, runs = 0]() mutable {
                if (++runs < 3) return;
                pool.submit(successor.task());
                waiting.guard = 1;
            };
            pool.submit(waiting.guarded_task());
        }
        for (job& j : jobs) j.done.wait();
    }
    EXPECT_EQ(successors, rounds * tasks);
}

TEST(ThreadPool, ATaskThatThrowsIsOver) {
    for (int workers : {no_workers, 1}) {
        SharedThreadPool pool({}, false, workers, 16, 1);
        job failing([] { throw std::runtime_error("task"); });
        job next([] {});
        pool.submit(failing.guarded_task());
        pool.submit(next.task());
        EXPECT_EQ(failing.done.wait(), wait_result::signalled);
        EXPECT_EQ(next.done.wait(), wait_result::signalled);
    }
}

TEST(ThreadPool, EndsWithTheRunningTasksAndDropsTheRest) {
    blocker running;
    job queued([] { ADD_FAILURE(); });
    auto pool = make_object<SharedThreadPool>({}, false, 1, 16, 1);
    pool->submit(running.task());
    running.started.wait();
    pool->submit(queued.task());
    std::thread ending([&] { pool.reset(); });
    EXPECT_EQ(running.done.wait(20), wait_result::timed_out);
    running.release.set();
    ending.join();
    EXPECT_EQ(running.done.wait(0), wait_result::signalled);
    EXPECT_EQ(queued.done.wait(0), wait_result::timed_out);
}

TEST(ThreadPool, AnIdleWorkerNeedsAProcessor) {
    blocker elsewhere;
    SharedThreadPool other({}, false, 1, 16, 1), pool({}, false, 1, 16, 1);
    other.submit(elsewhere.task());
    elsewhere.started.wait();
    while (!pool.has_idle_workers(2)) std::this_thread::yield();
    EXPECT_FALSE(pool.has_idle_workers(1));
    EXPECT_FALSE(other.has_idle_workers(2));
    elsewhere.release.set();
}

TEST(ThreadPool, WorkerCounts) {
    for (auto [given, expected] : {std::pair{0, 3u}, {-1, 3u}, {-2, 0u}, {2, 2u}}) {
        SharedThreadPool pool({}, false, given, 16, 3);
        EXPECT_EQ(pool.worker_count(), expected);
        EXPECT_FALSE(pool.failed());
    }
}

int blocks_left;

TEST(ThreadPool, RunsTasksOnTheSubmitterWhenMemoryIsShort) {
    const allocator_pair host{[](size_t size) { return blocks_left-- > 0 ? std::malloc(size) : nullptr; },
                              std::free};
    for (int blocks = 0;; ++blocks) {
        blocks_left = blocks;
        SharedThreadPool pool(host, false, 2, 16, 1);
        if (!pool.failed()) {
            EXPECT_GT(blocks, 0);
            break;
        }
        EXPECT_EQ(pool.worker_count(), 0u);
        job only([] {});
        pool.submit(only.task());
        EXPECT_EQ(only.done.wait(0), wait_result::signalled);
    }
}

} // namespace
