#include "pipeline/multi_threaded.hpp"

#include "core/decoder.hpp"
#include "pipeline/picture_steps.hpp"

#include <algorithm>
#include <chrono>
#include <thread>

namespace hevc::decoder::pipeline {

using namespace dec_hevc_core;

struct mtp::picture_in_flight final : CExtAllacator {
    picture_in_flight(const allocator_pair& memory, picture_division division)
        : CExtAllacator(memory), regions(memory, division) {}

    bool has_ended() const { return ended_parts == parts; }

    picture_ref picture;
    picture_c* next = nullptr; // alive until this one has ended
    picture_regions regions;
    uint32_t parts = 0, started_parts = 0, ended_parts = 0;
};

// Decodes one part after another.
class mtp::DecodingTask final : public CExtAllacator, public SwitchingTask {
public:
    DecodingTask(const allocator_pair& memory, mtp& pipeline, const sps_t& sps)
        : CExtAllacator(memory),
          SwitchingTask(pipeline.pool_, pipeline.decoder_.task_stacks()),
          pipeline_(pipeline),
          decoder_(memory, sps) {}

    part part_;

private:
    void run() override { pipeline_.run_part(decoder_, part_); }
    void ended() override { pipeline_.part_ended(*this); }
    // All others wait for the oldest picture, and so does the host.
    bool is_urgent() const override {
        return part_.picture == pipeline_.oldest_.load(std::memory_order_relaxed);
    }

    mtp& pipeline_;
    region_decoder decoder_;
};

mtp::mtp(const allocator_pair& memory, type asked_for, const picture_c& first, SharedThreadPool& pool)
    : queue(memory),
      type_(asked_for),
      decoder_(first.decoder),
      thread_count_(decoder_.thread_count()),
      running_threads_(std::min(pool.worker_count(), decoder_.running_threads())),
      pool_(pool),
      in_flight_(memory),
      spare_(memory),
      tasks_(memory),
      idle_tasks_(memory) {
    // Pictures in flight mostly wait for each other, so there are more of them than workers, and a task waits
    // in the middle of its part. In a single picture more tasks than workers would only wait.
    const uint32_t workers = running_threads_;
    const uint32_t pictures = one_picture() ? 1 : std::min(2 * workers + 8, max_pictures);
    const uint32_t tasks = one_picture() ? workers : workers + std::min(5 * workers, 256u);
    in_flight_.reserve(pictures);
    spare_.reserve(pictures);
    for (uint32_t i = 0; i < pictures; ++i)
        spare_.push_back(make_object<picture_in_flight>(memory, division_of(type_)));
    tasks_.reserve(tasks);
    idle_tasks_.reserve(tasks);
    add_task(*first.sps);
}

mtp::~mtp() { wait_idle(); }

bool mtp::decode_picture(picture_ref picture, picture_c* next) {
    if ((type_ & type::variant) == type::leave_undecoded) return false;

    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !spare_.empty(); });
    std::unique_ptr<picture_in_flight> entry = std::move(spare_.back());
    spare_.pop_back();
    // Regions side by side cost some more work at their borders, and rows of CTUs wait for each other. That
    // pays only where there are not enough pictures for all workers.
    const bool side_by_side = one_picture() || in_flight_.size() < running_threads_;
    lock.unlock();

    const bool last = begin_picture(*this, entry->regions, side_by_side, *picture, next);
    const uint32_t regions = entry->regions.count();
    entry->parts = side_by_side ? regions : std::min(regions, 1u);
    if (regions && entry->regions.need_finishing()) entry->parts += regions - 1;
    entry->started_parts = entry->ended_parts = 0;
    entry->next = next;

    lock.lock();
    entry->picture = std::move(picture);
    in_flight_.push_back(std::move(entry));
    oldest_ = in_flight_.front().get();
    start_tasks();
    end_pictures(lock); // one without parts
    return last;
}

mtp::part mtp::next_part() {
    for (const auto& picture : in_flight_)
        if (picture->started_parts < picture->parts) return {picture.get(), picture->started_parts++};
    return {};
}

void mtp::add_task(const sps_t& sps) {
    tasks_.push_back(make_object<DecodingTask>(memory(), *this, sps));
    idle_tasks_.push_back(tasks_.back().get());
}

// The first picture needn't wait until there are tasks for those behind it. Where memory is short, few will
// do.
void mtp::start_tasks() {
    for (;;) {
        try {
            if (idle_tasks_.empty() && tasks_.size() < tasks_.capacity())
                add_task(*in_flight_.back()->picture->sps);
        } catch (const std::bad_alloc&) {
        }
        if (idle_tasks_.empty()) return;
        const part part = next_part();
        if (!part.picture) return;
        idle_tasks_.back()->part_ = part;
        idle_tasks_.back()->start();
        idle_tasks_.pop_back();
    }
}

void mtp::run_part(region_decoder& decoder, const part& part) {
    picture_regions& regions = part.picture->regions;
    const uint32_t count = regions.count();
    if (!regions.side_by_side())
        for (uint32_t region = 0; region < count; ++region) decoder.decode(regions, region);
    else if (part.index < count)
        decoder.decode(regions, part.index);
    else
        decoder.finish(regions, part.index - count + 1);
}

void mtp::part_ended(DecodingTask& task) {
    std::unique_lock lock(mutex_);
    ++task.part_.picture->ended_parts;
    end_pictures(lock);
    task.part_ = next_part();
    if (task.part_.picture) return task.start();
    idle_tasks_.push_back(&task);
    if (is_idle()) changed_.notify_all();
}

void mtp::end_pictures(std::unique_lock<std::mutex>& lock) {
    const auto first_has_ended = [this] { return !in_flight_.empty() && in_flight_.front()->has_ended(); };
    if (ending_ || !first_has_ended()) return; // whoever is ending pictures looks again
    for (ending_ = true; first_has_ended(); ++pictures_ended_) {
        picture_in_flight& entry = *in_flight_.front();
        lock.unlock(); // the host is called
        finish_picture(std::move(entry.picture), entry.next);
        lock.lock();
        spare_.push_back(std::move(in_flight_.front()));
        in_flight_.erase(in_flight_.begin());
        oldest_ = in_flight_.empty() ? nullptr : in_flight_.front().get();
        changed_.notify_all();
    }
    ending_ = false;
}

namespace {

// To put a worker to sleep and wake it takes longer than most CTUs. So it looks on for a moment, but leaves
// the processor to whoever else has work for it.
bool comes_soon(const ctu_progress& ctu, ctu_state state) {
    using std::chrono::steady_clock;
    const auto end = steady_clock::now() + std::chrono::microseconds(100);
    do {
        if (ctu.reached(state)) return true;
        std::this_thread::yield();
    } while (steady_clock::now() < end);
    return false;
}

} // namespace

void mtp::wait_for_ctu(ctu_progress& ctu, ctu_state state) {
    // In a single picture nearly every wait is for the row above, which is about to complete the next CTU.
    if (one_picture() && comes_soon(ctu, state)) return;
    waiters_.wait(ctu, state);
}

void mtp::ctu_advanced(ctu_progress& ctu) { waiters_.wake(ctu); }

bool mtp::ensure_free_picture() {
    for (;;) {
        std::unique_lock lock(mutex_);
        const uint64_t ended = pictures_ended_;
        lock.unlock();
        if (!decoder_.dpb().all_pictures_busy()) return true;
        if (decoder_.gave_output() || decoder_.deliver_output()) return false;
        lock.lock();
        if (pictures_ended_ != ended) continue; // one may be free by now, or wait for its output
        if (in_flight_.empty()) {
            decoder_.dpb().grow_pool();
            return true;
        }
        if (workers_need_pictures() && decoder_.dpb().grow_pool()) return true;
        changed_.wait(lock, [&] { return pictures_ended_ != ended; });
    }
}

bool mtp::deliver_next() {
    for (;;) {
        std::unique_lock lock(mutex_);
        const uint64_t ended = pictures_ended_;
        const bool last = in_flight_.empty();
        lock.unlock();
        if (decoder_.deliver_output()) return true;
        if (last) return false;
        lock.lock();
        changed_.wait(lock, [&] { return pictures_ended_ != ended; });
    }
}

// Pictures of a single region mostly wait for each other: it takes many in flight until all workers have
// something to do. Where other decoders keep the processors busy, they would only take memory. A task is idle
// only when all parts have been started.
bool mtp::workers_need_pictures() const {
    return !spare_.empty() && !idle_tasks_.empty() && pool_.has_idle_workers(decoder_.processors());
}

void mtp::wait_idle() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return is_idle(); });
}

bool mtp::config_differs(const picture_c& picture) const {
    return choose_type(picture) != type_ ||
           ((type_ & type::division) != type::plain && decoder_.thread_count() != thread_count_);
}

} // namespace hevc::decoder::pipeline
