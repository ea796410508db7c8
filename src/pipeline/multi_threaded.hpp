// Decodes on all cores: the regions of one picture side by side, or several pictures at once.
#pragma once

#include "core/pipeline_queue.hpp"
#include "pipeline/picture_regions.hpp"
#include "pipeline/pipeline_type.hpp"
#include "pipeline/region_decoder.hpp"
#include "pipeline/switching_task.hpp"

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace hevc::decoder::pipeline {

// A picture is cut into parts: one for each region, and one for each border that the in-loop filter has to
// finish. While enough pictures are in flight, each is a single part. Parts are started strictly in the order
// of the pictures and, in a picture, regions before borders. Whatever a part waits for belongs to parts
// started before it, so the oldest one can always go on, however few tasks there are. Pictures end in
// decoding order.
class mtp final : public queue {
public:
    // The pool must have workers.
    mtp(const allocator_pair& memory, type asked_for, const dec_hevc_core::picture_c& first,
        SharedThreadPool& pool);
    ~mtp() override;

    bool decode_picture(dec_hevc_core::picture_ref picture, dec_hevc_core::picture_c* next) override;
    void wait_for_ctu(dec_hevc_core::ctu_progress& ctu, dec_hevc_core::ctu_state state) override;
    bool has_other_work() const override { return pool_.waiting_tasks() > running_threads_ / 2; }
    void ctu_advanced(dec_hevc_core::ctu_progress& ctu) override;
    bool ensure_free_picture() override;
    bool deliver_next() override;
    void wait_idle() override;
    bool config_differs(const dec_hevc_core::picture_c& picture) const override;
    SharedThreadPool* get_thread_pool() const override { return &pool_; }

private:
    struct picture_in_flight;
    class DecodingTask;
    struct part {
        picture_in_flight* picture = nullptr;
        uint32_t index = 0;
    };

    bool one_picture() const { return (type_ & type::threading) == type::one_picture; }

    // These need the lock.
    part next_part();
    // On the decoder's thread: new tasks take their stacks from it.
    void start_tasks();
    void add_task(const sps_t& sps);
    bool workers_need_pictures() const;
    bool is_idle() const { return in_flight_.empty() && !ending_ && idle_tasks_.size() == tasks_.size(); }
    void end_pictures(std::unique_lock<std::mutex>& lock);

    void run_part(region_decoder& decoder, const part& part);
    void part_ended(DecodingTask& task);

    const type type_;
    dec_hevc_core::decoder_c& decoder_;
    const uint32_t thread_count_;    // as the settings asked for it
    const uint32_t running_threads_; // at a time
    SharedThreadPool& pool_;
    ctu_waiters waiters_;

    std::mutex mutex_;
    std::condition_variable changed_;                           // a picture or a task has come to its end
    host_vector<std::unique_ptr<picture_in_flight>> in_flight_; // in decoding order
    std::atomic<const picture_in_flight*> oldest_{nullptr};     // the first of these
    host_vector<std::unique_ptr<picture_in_flight>> spare_;     // for as many more
    host_vector<std::unique_ptr<DecodingTask>> tasks_;
    host_vector<DecodingTask*> idle_tasks_;
    uint64_t pictures_ended_ = 0;
    bool ending_ = false; // a thread is taking pictures out
};

} // namespace hevc::decoder::pipeline
