// A picture: samples with margins around them, and everything that travels with them.
#pragma once

#include "core/coding_tree.hpp"
#include "core/ctu_progress.hpp"
#include "core/decoder_interface.hpp"
#include "core/picture_plane.hpp"
#include "core/picture_ref.hpp"
#include "core/user_data.hpp"
#include "hevcin_records.h"
#include "syntax/sei_messages.hpp"

#include <array>
#include <atomic>
#include <climits>
#include <cstdint>
#include <memory>

namespace dec_hevc_core {

class decoder_c;

// Bits of picture_c::state.
namespace picture_state {
enum : uint32_t {
    skipped = 0x4, // never decoded
    not_output = 0x8,
    lacks_reference = 0x10, // a picture is lost that its slices may predict from
    damaged = 0x40,         // parts of it, or of what it predicts from, are lost
    no_rasl_output = 0x100, // an IRAP picture with NoRaslOutputFlag (8.1.3)
    drop_prior = 0x200,     // its NoOutputOfPriorPicsFlag: those that wait for output are dropped (C.5.2.2)
};
}

class picture_c final : public i_picture {
public:
    // What the picture's sequence asks of the output process, for the temporal layers that are decoded.
    struct output_limits {
        unsigned max_dec_pic_buffering = 1, max_num_reorder = 0;
        unsigned max_latency = UINT_MAX; // SpsMaxLatencyPictures, where there is a limit

        output_limits() = default;
        output_limits(const sps_t& sps, int temporal_layers);
    };

    picture_c(const allocator_pair& memory, decoder_c& decoder, uint8_t pool_index);
    ~picture_c() override;

    uint32_t add_ref() override;
    uint32_t release() override;
    const picture_frame_info& get_frame_info() const override { return frame_info; }
    sei_message_list get_sei_messages() const override { return sei.list(); }
    std::span<const uint8_t> take_user_data(user_data_kind kind) override;

    // Takes the picture, with one reference, when it is free.
    bool acquire();
    bool is_free() const { return free_.load(std::memory_order_acquire); }

    // Makes an acquired picture the one that this slice begins: takes over its parameter sets, and gets
    // buffers that fit. Throws std::bad_alloc when there is no room for them: such a picture can only be
    // skipped.
    void prepare(const slice_header_t& first, uint32_t number);
    void release_buffers();

    // Do both have planes and blocks of the same sizes? Only then can one refer to the other.
    bool has_format_of(const picture_c& other) const;

    // Adds a slice segment; see Segments::add_segment().
    bool add_segment(const slice_header_t& header, std::span<const uint8_t> data,
                     const substream_table& substreams);

    uint32_t ctu_count() const { return uint32_t(ctus_.size()); }
    bool reached(uint32_t ctb_address, ctu_state state) const { return ctus_[ctb_address].reached(state); }
    // Tells all who wait for the CTU.
    void advance(uint32_t ctb_address, ctu_state state);
    // Returns when a CTU has come this far; until then, other tasks may run on this thread. Whoever waits has
    // been started after the task that decodes the CTU.
    void wait_for_region(uint32_t ctb_address, ctu_state state = ctu_state::complete) {
        if (!reached(ctb_address, state)) suspend_until(ctb_address, state);
    }

    // May it wait for longer than it has to? Then no other picture waits for it, and the threads have enough
    // else to do.
    bool has_time() const;

    // Stands in for luma samples that could not be decoded, and for their chroma: what the first reference
    // picture, which has to be complete there, shows in the same place, or the middle value without one.
    void replace_samples(int x, int y, int width, int height);
    // The end of decoding, however it came: nobody waits for the picture any more. Where nothing of it was
    // decoded for lack of memory, all samples are replaced.
    void end_decoding();

    bool is(uint32_t bits) const { return (state.load(std::memory_order_acquire) & bits) != 0; }
    void mark(uint32_t bits) { state.fetch_or(bits, std::memory_order_acq_rel); }
    void skip() { mark(picture_state::skipped | picture_state::not_output); }

    decoder_c& decoder;
    const uint8_t pool_index; // also its identity among the pictures alive

    int32_t poc = 0;            // PicOrderCntVal
    uint32_t decode_number = 0; // position in decoding order
    bool padding = true;        // later pictures predict from this one: the filter fills the margins
    output_limits limits;
    bool output_by_poc = false;     // its sequence began with this setting
    std::atomic<uint32_t> state{0}; // picture_state bits

    std::array<picture_plane, 3> planes;
    std::unique_ptr<coding_tree_c> tree; // null while the picture has no buffers
    st_ref_pic_set_t reference_set{};    // of its first slice; empty where it drops all references
    host_vector<picture_ref> references; // what it predicts from, until it is decoded

    // The picture keeps these sets until it is prepared anew.
    const vps_t* vps = nullptr;
    const sps_t* sps = nullptr;
    const pps_t* pps = nullptr;

    hevc_sei_messages_c sei;
    picture_user_data user_data;
    picture_frame_info frame_info{};

private:
    void lay_out(const sps_t& sps);
    void bind(const vps_t* new_vps, const sps_t* new_sps, const pps_t* new_pps);
    void suspend_until(uint32_t ctb_address, ctu_state state);

    std::atomic<uint32_t> reference_count_{0};
    std::atomic<bool> free_{true}; // set last, when everything else is ready for the next use
    aligned_buffer_c<std::byte, 64> samples_;
    host_vector<ctu_progress> ctus_;
};

} // namespace dec_hevc_core
