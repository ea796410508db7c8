#include "syntax/slice_header.hpp"

#include "platform/recovery.hpp"
#include "syntax/nal_unit_type.hpp"
#include "syntax/parameter_set_syntax.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>
#include <bit>
#include <functional>

namespace dec_hevc_core {

namespace {

// May the picture be prevTid0Pic (8.3.1)? Not RADL, RASL and sub-layer non-reference pictures.
bool anchors_poc(nal_header_t nal) {
    return nal.TemporalId == 0 && !is_leading(nal.nal_unit_type) &&
           !is_sub_layer_non_reference(nal.nal_unit_type);
}

// u(v) that tells `count` values apart, refused when it names none of them.
uint32_t read_choice(bit_reader& reader, uint32_t count) {
    require(count > 0);
    const uint32_t value = reader.read_bits(std::bit_width(count - 1));
    require(value < count);
    return value;
}

// Decoding needs nothing of a VPS, so that a lost one need not cost any picture.
vps_t* stand_in_vps(parameter_sets& sets, const sps_t& sps) {
    require(!(sets.refused_vps >> sps.sps_video_parameter_set_id & 1));
    vps_t vps{};
    vps.vps_video_parameter_set_id = sps.sps_video_parameter_set_id;
    vps.vps_temporal_id_nesting_flag = sps.sps_temporal_id_nesting_flag;
    vps.vps_reserved_three_2bits = 3;
    vps.vps_max_sub_layers = sps.sps_max_sub_layers;
    vps.profile_tier_level = sps.profile_tier_level;
    std::ranges::copy(sps.sps_max_num_reorder_pics, vps.vps_max_num_reorder_pics);
    std::ranges::copy(sps.sps_max_dec_pic_buffering, vps.vps_max_dec_pic_buffering);
    std::ranges::copy(sps.sps_max_latency_increase, vps.vps_max_latency_increase);
    vps.vps_num_layer_sets = 1;
    return sets.vps.store(sps.sps_video_parameter_set_id, vps);
}

struct slice_parser {
    slice_header_t& header;
    bit_reader& reader;
    const slice_context& context;
    const sps_t* sps = nullptr;
    const pps_t* pps = nullptr;

    void parse() {
        header.first_slice_segment_in_pic_flag = reader.read_bit();
        header.no_output_of_prior_pics_flag = is_irap(header.nal.nal_unit_type) && reader.read_bit();
        activate_sets();

        header.dependent_slice_segment_flag = 0;
        header.slice_segment_address = 0;
        if (!header.first_slice_segment_in_pic_flag) {
            if (pps->dependent_slice_segments_enabled_flag)
                header.dependent_slice_segment_flag = reader.read_bit();
            header.slice_segment_address = read_choice(reader, sps->PicSizeInCtbsY);
        }
        if (!header.dependent_slice_segment_flag) read_slice();

        read_entry_points();
        if (pps->slice_segment_header_extension_present_flag) reader.skip_bytes(reader.read_ue());
        require(reader.read_bit()); // alignment_bit_equal_to_one
        reader.byte_align();
        reader.check_end();
        locate_substreams();
    }

    void activate_sets() {
        parameter_sets& sets = context.sets;
        const auto id = uint8_t(reader.read_ue(63));
        header.slice_pic_parameter_set_id = id;
        pps_t* own_pps = sets.pps.current(id);
        require(own_pps);
        sps_t* const own_sps = sets.sps.current(own_pps->pps_seq_parameter_set_id);
        require(own_sps);
        vps_t* vps = sets.vps.current(own_sps->sps_video_parameter_set_id);
        if (!vps) vps = stand_in_vps(sets, *own_sps);
        require(vps);

        if (!vps->activated) vps->activated = 1; // hosts may be reading it on other threads
        if (!own_sps->activated) activate_sps(*own_sps);
        if (own_pps->activated && own_pps->sps_sequence_number != own_sps->sequence_number) {
            // The SPS has changed since. Pictures in flight still need the PPS as it was made ready for the
            // old one; only a new picture can go on with the new one.
            require(header.first_slice_segment_in_pic_flag);
            pps_t copy = *own_pps;
            copy.tiles = nullptr;
            own_pps = sets.pps.store(id, copy);
            require(own_pps);
        }
        if (!own_pps->activated) activate_pps(*own_pps, *own_sps, sets.pps.memory());
        sps = own_sps;
        pps = own_pps;
    }

    // Everything that dependent slice segments take over from the segment before.
    void read_slice() {
        reader.read_bits(pps->num_extra_slice_header_bits);
        header.slice_type = uint8_t(reader.read_ue(2));
        header.pic_output_flag = !pps->output_flag_present_flag || reader.read_bit();

        header.own_set = {};
        header.ref_pic_set = &header.own_set;
        std::ranges::fill(header.delta_poc_msb_present_flag, 0);
        std::ranges::fill(header.DeltaPocMsbCycleLt, 0);
        header.slice_temporal_mvp_enabled_flag = 0;
        if (is_idr(header.nal.nal_unit_type)) {
            header.slice_pic_order_cnt_lsb = 0;
            header.short_term_ref_pic_set_sps_flag = 0;
            header.PicOrderCntVal = 0;
        } else {
            read_picture_order_count();
            read_short_term_set();
            if (sps->long_term_ref_pics_present_flag) read_long_term_pictures();
            if (sps->sps_temporal_mvp_enabled_flag)
                header.slice_temporal_mvp_enabled_flag = reader.read_bit();
        }
        if (starts_sequence()) {
            header.own_set = {}; // nothing before this picture is a reference (8.3.2)
            header.ref_pic_set = &header.own_set;
        }
        if (anchors_poc(header.nal)) header.prev_tid0_poc = header.PicOrderCntVal;

        const bool sao = sps->sample_adaptive_offset_enabled_flag;
        header.slice_sao_luma_flag = sao && reader.read_bit();
        header.slice_sao_chroma_flag = sao && reader.read_bit();
        std::ranges::fill(header.num_ref_idx_active, 0);
        if (header.slice_type != slice_i) read_inter_prediction();
        read_quantization();
        read_loop_filters();
    }

    // An IRAP picture with NoRaslOutputFlag. Only the first slice segment of a CRA picture needs to know: the
    // others count on from its picture order count.
    bool starts_sequence() const {
        return is_irap(header.nal.nal_unit_type) &&
               (is_idr(header.nal.nal_unit_type) || is_bla(header.nal.nal_unit_type) ||
                (header.first_slice_segment_in_pic_flag && context.first_of_sequence));
    }

    void read_picture_order_count() { // 8.3.1
        const int32_t max_lsb = 1 << sps->log2_max_pic_order_cnt_lsb;
        const auto lsb = int32_t(reader.read_bits(sps->log2_max_pic_order_cnt_lsb));
        const int32_t prev_lsb = header.prev_tid0_poc & (max_lsb - 1);
        int64_t msb = int64_t{header.prev_tid0_poc} - prev_lsb;
        if (starts_sequence())
            msb = 0;
        else if (lsb < prev_lsb && prev_lsb - lsb >= max_lsb / 2)
            msb += max_lsb;
        else if (lsb > prev_lsb && lsb - prev_lsb > max_lsb / 2)
            msb -= max_lsb;
        header.slice_pic_order_cnt_lsb = uint32_t(lsb);
        header.PicOrderCntVal = int32_t(msb + lsb);
    }

    void read_short_term_set() {
        const std::span<const st_ref_pic_set_t> sets(sps->st_ref_pic_set, sps->num_short_term_ref_pic_sets);
        header.short_term_ref_pic_set_sps_flag = reader.read_bit();
        if (!header.short_term_ref_pic_set_sps_flag) {
            parse_st_ref_pic_set(header.own_set, sets, unsigned(sets.size()), reader);
            header.own_set.num_long_term_or_flags = 0;
            return;
        }
        const st_ref_pic_set_t& chosen = sets[read_choice(reader, uint32_t(sets.size()))];
        if (sps->long_term_ref_pics_present_flag) {
            header.own_set = chosen;
            header.own_set.num_long_term_or_flags = 0;
        } else {
            header.ref_pic_set = &chosen;
        }
    }

    void read_long_term_pictures() {
        st_ref_pic_set_t& set = header.own_set;
        const unsigned base = set.num_entries;
        const uint32_t from_sps = sps->num_long_term_ref_pics_sps ? reader.read_ue(16) : 0;
        const uint32_t total = from_sps + reader.read_ue(16);
        require(base + total <= 16);

        const unsigned lsb_bits = sps->log2_max_pic_order_cnt_lsb;
        uint32_t msb_cycle = 0;
        for (uint32_t i = 0; i < total; ++i) {
            const unsigned place = base + total - 1 - i; // the first one goes last
            uint32_t lsb;
            if (i < from_sps) {
                const uint32_t candidate = read_choice(reader, sps->num_long_term_ref_pics_sps); // lt_idx_sps
                lsb = sps->lt_ref_pic_poc_lsb_sps[candidate];
                set.UsedByCurrPic[place] = sps->used_by_curr_pic_lt_sps_flag[candidate];
            } else {
                lsb = reader.read_bits(lsb_bits); // poc_lsb_lt
                set.UsedByCurrPic[place] = reader.read_bit();
            }
            const bool msb_present = reader.read_bit();
            const uint32_t delta = msb_present ? reader.read_ue() : 0;     // delta_poc_msb_cycle_lt
            msb_cycle = (i == 0 || i == from_sps ? 0 : msb_cycle) + delta; // (7-52)
            // Modulo 2^32, as a hostile stream may name any distance.
            const uint32_t delta_poc = msb_present
                                           ? lsb - (msb_cycle << lsb_bits) - header.slice_pic_order_cnt_lsb
                                           : lsb - uint32_t(header.PicOrderCntVal);
            set.DeltaPoc[place] = int32_t(delta_poc);
            set.delta_poc_msb_present_flag[place] = msb_present;
            header.delta_poc_msb_present_flag[place] = msb_present;
            header.DeltaPocMsbCycleLt[place] = uint16_t(msb_cycle);
        }
        set.num_long_term_or_flags = uint8_t(total);
        set.num_entries = uint8_t(base + total);
    }

    void read_inter_prediction() {
        const bool b = header.slice_type == slice_b;
        auto& active = header.num_ref_idx_active;
        header.num_ref_idx_active_override_flag = reader.read_bit();
        active[0] = pps->num_ref_idx_l0_default_active;
        active[1] = b ? pps->num_ref_idx_l1_default_active : 0;
        if (header.num_ref_idx_active_override_flag)
            for (unsigned list = 0; list <= unsigned{b}; ++list)
                active[list] = uint8_t(reader.read_ue(15) + 1);
        read_list_modification(b);

        header.mvd_l1_zero_flag = b && reader.read_bit();
        header.cabac_init_flag = pps->cabac_init_present_flag && reader.read_bit();
        header.collocated_from_l0_flag = 1;
        header.collocated_ref_idx = 0;
        if (header.slice_temporal_mvp_enabled_flag) {
            if (b) header.collocated_from_l0_flag = reader.read_bit();
            const uint8_t count = active[!header.collocated_from_l0_flag];
            if (count > 1) header.collocated_ref_idx = uint8_t(reader.read_ue(count - 1u));
        }
        if (b ? pps->weighted_bipred_flag : pps->weighted_pred_flag) read_weights();
        header.MaxNumMergeCand = uint8_t(5 - reader.read_ue(4));
    }

    void read_list_modification(bool b) {
        const st_ref_pic_set_t& set = *header.ref_pic_set;
        const auto pictures = uint32_t( // NumPicTotalCurr (7-55)
            std::count_if(set.UsedByCurrPic, set.UsedByCurrPic + set.num_entries, std::identity()));
        const bool present = pps->lists_modification_present_flag && pictures > 1;
        for (unsigned list = 0; list < 2; ++list) {
            std::ranges::fill(header.list_entry[list], 0);
            const bool modified = present && (list == 0 || b) && reader.read_bit();
            header.ref_pic_list_modification_flag[list] = modified;
            for (unsigned i = 0; modified && i < header.num_ref_idx_active[list]; ++i)
                header.list_entry[list][i] = uint8_t(read_choice(reader, pictures));
        }
    }

    // pred_weight_table() (7.3.6.3)
    void read_weights() {
        const auto luma_denom = int(reader.read_ue(7));
        const bool chroma = sps->chroma_format_idc != 0;
        const int chroma_denom = luma_denom + (chroma ? reader.read_se(-luma_denom, 7 - luma_denom) : 0);
        for (unsigned list = 0; list < 2; ++list) {
            const std::span entries(header.weights.entry[list], header.num_ref_idx_active[list]);
            for (auto& entry : entries)
                set_default_weight(entry[0], reader.read_bit(), luma_denom, sps->BitDepthY);
            for (auto& entry : entries) {
                const bool flag = chroma && reader.read_bit();
                set_default_weight(entry[1], flag, chroma_denom, sps->BitDepthC);
                set_default_weight(entry[2], flag, chroma_denom, sps->BitDepthC);
            }
            for (auto& entry : entries) {
                if (entry[0].weight_flag) {
                    entry[0].weight += int16_t(reader.read_se(-128, 127));
                    entry[0].offset = int16_t(reader.read_se(-128, 127) << (sps->BitDepthY - 8));
                }
                if (entry[1].weight_flag)
                    for (unsigned c = 1; c < 3; ++c) read_chroma_weight(entry[c]);
            }
        }
    }

    static void set_default_weight(pred_weight_t& w, bool coded, int denom, int bit_depth) {
        const int shift = denom + 14 - bit_depth;
        w.offset = 0;
        w.shift = int16_t(shift);
        w.rounding = int16_t(shift ? 1 << (shift - 1) : 0);
        w.weight = int16_t(1 << denom);
        w.weight_flag = coded;
        w.log2_weight_denom = uint8_t(denom);
    }

    void read_chroma_weight(pred_weight_t& w) {
        w.weight += int16_t(reader.read_se(-128, 127));
        const int delta = reader.read_se(-512, 511); // (7-56)
        const int offset = std::clamp(128 + delta - (128 * w.weight >> w.log2_weight_denom), -128, 127);
        w.offset = int16_t(offset << (sps->BitDepthC - 8));
    }

    void read_quantization() {
        const int64_t qp = int64_t{pps->init_qp} + reader.read_se();
        require(qp >= -int64_t{sps->QpBdOffsetY} && qp <= 51);
        header.SliceQpY = int8_t(qp);
        header.slice_cb_qp_offset = header.slice_cr_qp_offset = 0;
        if (pps->pps_slice_chroma_qp_offsets_present_flag) {
            header.slice_cb_qp_offset = int8_t(reader.read_se(-12, 12));
            header.slice_cr_qp_offset = int8_t(reader.read_se(-12, 12));
        }
    }

    void read_loop_filters() {
        header.slice_deblocking_filter_disabled_flag = pps->pps_deblocking_filter_disabled_flag;
        header.slice_beta_offset = pps->pps_beta_offset;
        header.slice_tc_offset = pps->pps_tc_offset;
        header.deblocking_filter_override_flag =
            pps->deblocking_filter_override_enabled_flag && reader.read_bit();
        if (header.deblocking_filter_override_flag) {
            header.slice_deblocking_filter_disabled_flag = reader.read_bit();
            if (!header.slice_deblocking_filter_disabled_flag) {
                header.slice_beta_offset = int8_t(2 * reader.read_se(-6, 6));
                header.slice_tc_offset = int8_t(2 * reader.read_se(-6, 6));
            }
        }
        const bool filtered = header.slice_sao_luma_flag || header.slice_sao_chroma_flag ||
                              !header.slice_deblocking_filter_disabled_flag;
        header.slice_loop_filter_across_slices_enabled_flag = pps->pps_loop_filter_across_slices_enabled_flag;
        if (pps->pps_loop_filter_across_slices_enabled_flag && filtered)
            header.slice_loop_filter_across_slices_enabled_flag = reader.read_bit();
    }

    // Leaves the coded sizes in the table; a size of 2^32 becomes 0.
    void read_entry_points() {
        header.num_entry_point_offsets = 0;
        context.substreams.count = 1;
        if (!pps->tiles_enabled_flag && !pps->entropy_coding_sync_enabled_flag) return;
        auto& [starts, count] = context.substreams;
        count = reader.read_ue(std::size(starts) - 1) + 1;
        if (count == 1) return;
        header.offset_len = uint8_t(reader.read_ue(31) + 1);
        for (unsigned k = 1; k < count; ++k) starts[k] = reader.read_bits(header.offset_len) + 1;
    }

    // Coded sizes count bytes as they were received, the data here is without emulation prevention bytes.
    void locate_substreams() {
        const auto& dropped = context.dropped_positions;
        const uint64_t first = reader.byte_position(), size = reader.payload().size();
        size_t before = 0; // dropped bytes before the substream
        while (before < dropped.size() && dropped[before] - before <= first) ++before;

        uint64_t received = first + before, start = first;
        for (unsigned k = 1; k < context.substreams.count; ++k) {
            const uint32_t coded_size = context.substreams.starts[k];
            received += coded_size ? coded_size : uint64_t{1} << 32;
            while (before < dropped.size() && dropped[before] < received) ++before;
            // Where bytes have been lost, the last ones lie behind the end: nothing is left of them.
            start = std::clamp(received - before, start, size);
            context.substreams.starts[k] = uint32_t(start - first);
        }
        // Hosts get as many as they have been promised.
        const size_t told = std::min<size_t>(context.substreams.count, std::size(header.substream_start));
        std::copy_n(context.substreams.starts.begin(), told, header.substream_start);
        header.num_entry_point_offsets = uint16_t(told - 1);
    }
};

} // namespace

bool parse_nal_header(nal_header_t& header, bit_reader& reader) {
    const bool forbidden_zero_bit = reader.read_bit();
    const auto nal_unit_type = uint8_t(reader.read_bits(6));
    const uint32_t nuh_layer_id = reader.read_bits(6);
    const auto temporal_id = int8_t(int(reader.read_bits(3)) - 1);
    if (forbidden_zero_bit || nuh_layer_id != 0 || reader.past_end()) return false;
    header = {nal_unit_type, temporal_id};
    return true;
}

bool parse_slice_header(slice_header_t& header, const nal_header_t& nal, bit_reader& reader,
                        const slice_context& context) {
    slice_header_t parsed;
    copy_slice_header(parsed, header);
    parsed.nal = nal;
    if (!run_guarded([&] { slice_parser{parsed, reader, context}.parse(); })) return false;
    copy_slice_header(header, parsed);
    return true;
}

void copy_slice_header(slice_header_t& to, const slice_header_t& from) {
    to = from;
    if (from.ref_pic_set == &from.own_set) to.ref_pic_set = &to.own_set;
}

} // namespace dec_hevc_core
