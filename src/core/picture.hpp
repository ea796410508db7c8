// A picture: samples with margins around them, and everything that travels with them.
#pragma once

#include "core/coding_tree.hpp"
#include "core/decoder_interface.hpp"
#include "core/param_set_refs.hpp"
#include "core/picture_plane.hpp"
#include "core/sei_messages.hpp"
#include "hevcin_records.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>

namespace dec_hevc_core {

class decoder_c;

// Bits of picture_c::state.
namespace picture_state {
enum : uint32_t {
    in_dpb = 0x1,  // kept as a reference
    in_use = 0x2,  // reference of a picture that is being decoded
    skipped = 0x4, // together with not_output: never decoded
    not_output = 0x8,
    damaged = 0x10,
    last_of_pipeline = 0x20,
    first_of_sequence = 0x40, // first picture of a coded video sequence
    irap = 0x80,
    no_rasl_output = 0x100, // an IRAP picture with NoRaslOutputFlag (8.1.3)
    drop_prior = 0x200,     // pictures that wait for output are dropped before this one (C.5.2.2)
    output_prior = 0x400,   // or put out first
};
}

// Where a picture is on its way to the host.
enum class output_state : uint32_t { free, acquired, prepared, reordering, queued };

// Progress of one CTU. Pictures that refer to it wait for `complete`.
enum class ctu_state : uint32_t { waiting, parsed, reconstructed, filtered, complete };

class picture_c final : public i_picture {
public:
    picture_c(const allocator_pair& memory, decoder_c& decoder, uint8_t pool_index);
    ~picture_c() override;

    uint32_t add_ref() override;
    uint32_t release() override;
    bool take_user_data(user_data_record& out) override;
    bool take_user_data2(user_data_record& out) override;
    bool get_frame_info(const picture_frame_info*& out) override;
    bool get_sei_messages(sei_message_list& out) override;

    // Binds a free picture to the parameter sets of its first slice, with buffers that fit. Throws
    // std::bad_alloc when there is no room for them; false when a set is missing.
    bool prepare(const param_set_refs& refs);
    void free_buffers();

    // Does a picture with these parameter sets need other planes or other CTB storage?
    bool format_changed(const param_set_refs& refs) const;

    // Returns when the CTU of this (reference) picture is complete; before that, other tasks may run on this
    // thread. Only several pictures in flight ever wait here.
    void wait_for_region(uint32_t ctb_address);

    std::atomic<ctu_state>& ctu(uint32_t ctb_address) { return ctu_states_[ctb_address]; }
    uint32_t ctu_count() const { return ctu_count_; }

    // Has this state bit?
    bool is(uint32_t bits) const { return (state.load(std::memory_order_acquire) & bits) != 0; }
    bool is_skipped() const { return is(picture_state::skipped) && is(picture_state::not_output); }
    void mark_damaged();

    decoder_c& decoder;
    const uint8_t pool_index; // also its identity among the pictures alive

    int32_t poc = 0;            // PicOrderCntVal
    uint32_t decode_number = 0; // position in decoding order
    int64_t needed_until =
        0; // decode number up to which the DPB counts it; always_needed while it is in there
    uint8_t first_slice_type = 2; // 0 B, 1 P, 2 I
    bool no_padding = false;      // no later picture predicts from this one: the filter leaves the margins
    std::atomic<uint32_t> state{0};
    std::atomic<output_state> output{output_state::free};
    std::atomic<uint32_t> reference_uses{0}; // pictures being decoded that refer to this one

    std::array<picture_plane, 3> planes;
    std::unique_ptr<coding_tree_c> tree; // null until the picture has been prepared

    const vps_t* vps = nullptr;
    const sps_t* sps = nullptr;
    const pps_t* pps = nullptr;

    hevc_sei_messages_c sei;
    picture_frame_info frame_info{};
};

} // namespace dec_hevc_core
