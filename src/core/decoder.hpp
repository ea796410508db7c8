// The decoder core: from bytes to pictures that go through the pipeline and come out in output order.
#pragma once

#include "core/decoder_interface.hpp"
#include "core/dpb.hpp"
#include "core/pipeline_queue.hpp"
#include "core/user_data.hpp"
#include "platform/coroutine.hpp"
#include "platform/recovery.hpp"
#include "platform/thread_pool.hpp"
#include "syntax/feature_checks.hpp"
#include "syntax/nal_collector.hpp"
#include "syntax/parameter_sets.hpp"
#include "syntax/slice_header.hpp"

#include <algorithm>

namespace dec_hevc_core {

// A picture is complete when the first slice of the next one arrives, and only then goes to the pipeline. The
// next one is named with it: the picture buffer takes the complete picture in, and then chooses the
// references of the next.
class decoder_c final : public i_dec_hevc {
public:
    decoder_c(const allocator_pair& memory, const decoder_creation_record& record);
    ~decoder_c() override;

    bool start(const dec_settings_t& settings) override;
    void reset() override;
    void flush(bool discard) override;
    uint32_t decode(const uint8_t* data, size_t size, uint32_t& status) override;
    void set_started(bool started) override { started_ = started; }
    void set_skip_mode(uint32_t mode) override { skip_mode_ = uint8_t(mode); }
    void set_temporal_layers(int layers) override { temporal_layers_ = layers; }
    bool add_user_data(user_data_kind kind, std::span<const uint8_t> data) override;
    SharedThreadPool* get_thread_pool() const override;

    // Hands the next output picture to the host, on the host's thread. False when none waits.
    bool deliver_output();
    // Has this call of decode() done so? The host gets to see that picture before one goes out to make room.
    bool gave_output() const { return gave_output_; }

    const dec_settings_t& settings() const { return *settings_; }
    // As many as the host wants,
    uint32_t thread_count() const { return settings_->thread_count ? settings_->thread_count : processors_; }
    // and those that can run at a time: the others need no pictures of their own.
    uint32_t running_threads() const { return std::min(thread_count(), processors_); }
    uint32_t processors() const { return processors_; }
    int temporal_layers() const { return temporal_layers_; }
    i_dec_callbacks& callbacks() const { return *callbacks_; }
    // The workers for pipelines: the shared ones or, kept from one pipeline to the next, as many of its own
    // as the settings ask for. Without a pipeline only.
    SharedThreadPool& thread_pool();
    coroutine_stacks& task_stacks() { return task_stacks_; }
    hevc::decoder::pipeline::queue* pipeline() const { return pipeline_.get(); }
    dpb_c& dpb() { return dpb_; }
    parameter_sets& sets() { return sets_; }

private:
    // What the next slice segment can go on with. Each place lies in the one before it.
    enum class place : uint8_t {
        stream,   // the next picture begins a coded video sequence
        sequence, // no picture: the current one is complete, or the latest first slice got lost
        picture,  // current_ is the picture that the latest first slice began
        slice,    // slice_ belongs to it, and dependent segments can go on with it
    };
    void back_to(place outer) { place_ = std::min(place_, outer); }
    bool in_picture() const { return place_ >= place::picture; }

    void drop_pipeline();
    void forget_pictures();
    uint32_t end_stream(uint32_t& status);
    void handle_unit(uint32_t& status);
    void dispatch(std::span<const uint8_t> unit, uint32_t& status);
    // What stands between the slices. These four return false for what is damaged or refused.
    bool handle_other_unit(bit_reader& reader);
    bool store_vps(bit_reader& reader);
    bool store_sps(bit_reader& reader);
    bool store_pps(bit_reader& reader);

    void handle_slice(bit_reader& reader, bool first_segment);
    bool ignore_repeated(std::span<const uint8_t> data);
    void refuse_slice(hevcin_error code);
    void explain_refusal(bit_reader header);
    // Starts the picture of the slice in hand. False when no picture is free.
    bool begin_picture();
    // Submits the picture that is complete, and makes a pipeline for the next one if it needs another.
    void make_current(picture_ref next);
    bool has_no_rasl_output(const picture_c& irap) const; // NoRaslOutputFlag (8.1.3)
    bool submit_picture(picture_c* next);
    bool should_skip(const picture_c& picture) const;
    void report(hevcin_error code) { note(callbacks_->on_error(code)); }
    void report_lack_of_memory(uint32_t& status);

    // What a callback answered. The last answer decides whether decode() returns after the unit, but nothing
    // overrules the wish to return after an output picture.
    void note(uint8_t answer) { stop_ = answer != 0; }

    i_dec_callbacks* const callbacks_;
    SharedThreadPool* const shared_pool_;
    const print_fn print_;
    const fault_handler_user fault_handlers_;

    const dec_settings_t* settings_;
    uint32_t processors_ = 1; // as the start found them: a host may move its threads about between pushes
    bool ready_ = false;      // start() has been called since the last reset()
    bool started_ = false;    // while false, pictures are skipped
    uint8_t skip_mode_ = HEVCIN_SKIP_NOTHING;
    int temporal_layers_ = 7;

    nal_collector_t collector_;
    uint64_t stream_position_ = 0; // bytes received since the start
    uint64_t unit_position_ = 0;   // the same where the unit in hand began
    nal_header_t nal_{};
    bool stop_ = false, stop_for_output_ = false, gave_output_ = false;
    bool draining_ = false; // the stream has ended, but its last pictures may still be on their way

    parameter_sets sets_;
    slice_header_t slice_{};
    substream_table substreams_{}; // of the same slice segment

    dpb_c dpb_;
    picture_ref current_; // the picture whose slices are coming in
    picture_ref output_;  // taken out for the host, not delivered yet
    std::unique_ptr<SharedThreadPool> own_pool_;
    coroutine_stacks task_stacks_;
    std::unique_ptr<hevc::decoder::pipeline::queue> pipeline_;
    uint32_t decode_counter_ = 0;
    place place_ = place::stream;
    bool refusal_explained_ = false;
    // RASL pictures with a lower POC refer to pictures that are not there (8.1.3).
    int32_t rasl_lost_below_ = INT32_MIN;

    hevc_sei_messages_c prefix_sei_; // for the picture of the next slice
    user_data_queues user_data_;
};

} // namespace dec_hevc_core
