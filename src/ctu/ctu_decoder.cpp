#include "ctu/ctu_decoder.hpp"

#include "core/picture.hpp"
#include "dsp/inter/inter_predict.hpp"
#include "dsp/residual/residual_reconstruct.hpp"
#include "hevcin_records.h"
#include "platform/prefetch.hpp"
#include "syntax/chroma_qp.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>

namespace dec_hevc_core {
namespace {

// Further out there is nothing but the repeated edge, and the margin ends. The vector loses whole chroma
// samples only: at 14 bits, whether it has a fraction decides how the samples are rounded.
int keep_near_picture(int mv, int position, int size, int ctb_size) {
    const int margin = picture_margin(ctb_size), fraction = mv & 7;
    return std::clamp(mv - fraction, -4 * (position + margin - read_before_block),
                      4 * (size - position + margin - ctb_size - read_behind_block)) +
           fraction;
}

// Another picture in flight may still be working on the part that a block refers to.
void wait_for_samples(const ctu_context& ctu, picture_c& reference, int x, int y, int width, int height) {
    // With a single slice and tile, all above and left of a complete CTU is complete.
    const bool one_walk =
        reference.tree->segments.by_slice.count() == 1 && reference.tree->tiles->count() == 1;
    if (one_walk && reference.reached(reference.ctu_count() - 1, ctu_state::complete)) return;

    const sps_t& sps = *ctu.sps;
    struct span {
        int first, last;
    };
    const auto ctbs = [&](int from, int size, int picture_size, int count) -> span {
        // Outside the picture its outermost samples are read.
        const int first = std::clamp(from - luma_reach.before, 0, picture_size - 1);
        const int last = std::clamp(from + size - 1 + luma_reach.after, 0, picture_size - 1);
        constexpr int lag = 2 * filter_lag; // of chroma, in luma samples
        return {first >> sps.CtbLog2SizeY, std::min((last + lag) >> sps.CtbLog2SizeY, count - 1)};
    };
    span columns = ctbs(x, width, sps.pic_width_in_luma_samples, sps.PicWidthInCtbsY);
    span rows = ctbs(y, height, sps.pic_height_in_luma_samples, sps.PicHeightInCtbsY);
    if (one_walk) {
        if (reference.reached(uint32_t(rows.last) * sps.PicWidthInCtbsY + uint32_t(columns.last),
                              ctu_state::complete))
            return;
        // Who has to wait waits for some more, to run for a while afterwards: meanwhile, another picture has
        // taken its place in the caches.
        if (ctu.tree->picture.has_time()) return reference.wait_for_region(reference.ctu_count() - 1);
        constexpr int more = 512; // luma samples
        columns.last = std::min(columns.last + (more >> sps.CtbLog2SizeY), sps.PicWidthInCtbsY - 1);
        columns.first = columns.last;
        rows.first = rows.last;
    }
    for (int row = rows.first; row <= rows.last; ++row)
        for (int column = columns.first; column <= columns.last; ++column)
            reference.wait_for_region(uint32_t(row) * sps.PicWidthInCtbsY + uint32_t(column));
}

} // namespace

void BaseCtuDecoder::prefetch_samples(const ctu_context& ctu) {
    for (const picture_plane& plane : ctu.tree->picture.planes) {
        const int shift = &plane != ctu.tree->picture.planes.data(), size = ctu.sps->CtbSizeY >> shift;
        const std::byte* const first = plane.at(ctu.luma_x >> shift, ctu.luma_y >> shift);
        prefetch_rows_to_write(reinterpret_cast<uintptr_t>(first), size * plane.sample_size(),
                               plane.stride * plane.sample_size(), size);
    }
}

void BaseCtuDecoder::reconstruct_ctu(const ctu_context& ctu) {
    const sps_t& sps = *ctu.sps;
    ctu_ = &ctu;
    segment_ = &ctu.tree->segments[ctu.segment];
    planes_ = ctu.tree->picture.planes.data();
    only_intra_ = ctu.pps->constrained_intra_pred_flag && segment_->header.slice_type != slice_i;

    for (unsigned unit = 0; unit < sps.min_cbs_in_ctb;) {
        const unsigned place = sps.cb_z_to_raster[unit];
        const int x = ctu.luma_x + int(place % sps.min_cbs_per_ctb_side << sps.MinCbLog2SizeY);
        const int y = ctu.luma_y + int(place / sps.min_cbs_per_ctb_side << sps.MinCbLog2SizeY);
        if (x >= sps.pic_width_in_luma_samples || y >= sps.pic_height_in_luma_samples) {
            ++unit;
            continue;
        }
        const cu_record& cu = ctu.data.units[unit];
        reconstruct_coding_unit(
            cu, {x, y, unsigned(sps.CtbLog2SizeY - cu.depth), unit << sps.log2_min_tbs_in_min_cb});
        unit += sps.min_cbs_in_ctb >> 2 * cu.depth;
    }
}

void BaseCtuDecoder::replace_ctu(const ctu_context& ctu) const {
    const picture_plane& luma = ctu.tree->picture.planes[0];
    replace(ctu, ctu.luma_x, ctu.luma_y, std::min<int>(ctu.sps->CtbSizeY, luma.width - ctu.luma_x),
            std::min<int>(ctu.sps->CtbSizeY, luma.height - ctu.luma_y));
}

void BaseCtuDecoder::replace(const ctu_context& ctu, int x, int y, int width, int height) const {
    picture_c& picture = ctu.tree->picture;
    if (!picture.references.empty()) wait_for_samples(ctu, *picture.references.front(), x, y, width, height);
    picture.replace_samples(x, y, width, height);
}

void BaseCtuDecoder::reconstruct_coding_unit(const cu_record& cu, const block& unit) const {
    if (cu.is(cu_record::pcm)) return copy_pcm(unit);
    if (!cu.is(cu_record::intra)) predict_inter(cu, unit);
    if (cu.is(cu_record::skipped)) return;

    const sps_t& sps = *ctu_->sps;
    const unsigned count = sps.min_tbs_in_ctb >> 2 * cu.depth;
    for (unsigned i = 0; i < count;) {
        const unsigned index = unit.index + i, place = sps.tb_z_to_raster[index];
        const block_info& info = ctu_->data.blocks[index];
        const block luma{ctu_->luma_x + int(place % sps.min_tbs_per_ctb_side << sps.MinTbLog2SizeY),
                         ctu_->luma_y + int(place / sps.min_tbs_per_ctb_side << sps.MinTbLog2SizeY),
                         unsigned(sps.CtbLog2SizeY - info.depth), index};

        // Modes stand for quarters of the coding unit; with a single prediction block they are all the same.
        if (cu.is(cu_record::intra)) predict_intra_luma(luma, cu.luma_mode[4 * i / count]);
        add_residual(cu, luma, 0, info);

        // Four 4x4 luma blocks share one of chroma, whose data lies with the first.
        if (luma.log2_size > 2 || index % 4 == 0) {
            block chroma = luma;
            chroma.log2_size = std::max(luma.log2_size, 3u);
            if (cu.is(cu_record::intra)) predict_intra_chroma(chroma, cu.chroma_mode);
            add_residual(cu, chroma, 1, info);
            add_residual(cu, chroma, 2, info);
        }
        i += sps.min_tbs_in_ctb >> 2 * info.depth;
    }
}

std::byte* BaseCtuDecoder::samples(unsigned component, int x, int y) const {
    const picture_plane& plane = planes_[component];
    const int shift = component != 0;
    return plane.at(x >> shift, y >> shift);
}

unsigned BaseCtuDecoder::first_level(unsigned component, const block& unit) const {
    const unsigned luma = coeff_buffers::luma_position(unit.index, ctu_->sps->log2_samples_in_min_tb);
    return component ? luma / 4 : luma;
}

intra_availability BaseCtuDecoder::available_around(const block& unit, unsigned chroma_shift) const {
    const intra_place place{unit.x, unit.y, unit.log2_size, chroma_shift};
    intra_availability available = find_available(*ctu_, place);
    if (only_intra_) drop_inter_samples(*ctu_, place, available);
    return available;
}

void BaseCtuDecoder::add_residual(const cu_record& cu, const block& unit, unsigned component,
                                  const block_info& info) const {
    if (!info.is_coded(component)) return;
    const picture_plane& plane = planes_[component];
    const unsigned first = first_level(component, unit);
    const pps_t& pps = *ctu_->pps;
    residual_reconstruct({.levels = &levels_.level[component][first],
                          .coded = levels_.coded[component][first / 16],
                          .dst = samples(component, unit.x, unit.y),
                          .stride = uint16_t(plane.stride),
                          .log2_size = uint8_t(unit.log2_size - (component != 0)),
                          .component = uint8_t(component),
                          .bit_depth = uint8_t(plane.depth),
                          .qp = uint8_t(qp_of(component, info)),
                          .intra = cu.is(cu_record::intra),
                          .dc_only = levels_.dc_only[component][first / 16],
                          .transform_skip = info.skips_transform(component),
                          .lossless = cu.is(cu_record::transquant_bypass)},
                         {pps.scaling_factors, pps.scaling_dc, pps.scaling_list_enabled_flag});
}

// qP (8.6.1)
int BaseCtuDecoder::qp_of(unsigned component, const block_info& info) const {
    const int depth_offset = 6 * (planes_[component].depth - 8);
    if (component == 0) return info.qp + depth_offset;
    const pps_t& pps = *ctu_->pps;
    const slice_header_t& header = segment_->header;
    const int offset = component == 1 ? pps.pps_cb_qp_offset + header.slice_cb_qp_offset
                                      : pps.pps_cr_qp_offset + header.slice_cr_qp_offset;
    return chroma_qp(std::clamp(info.qp + offset, -depth_offset, 57)) + depth_offset;
}

// The boundaries between prediction blocks cut the coding unit into one, two or four of them.
void BaseCtuDecoder::predict_inter(const cu_record& cu, const block& unit) const {
    const int size = 1 << unit.log2_size;
    for (int y = 0, bottom = cu.split_y ? cu.split_y : size; y < size; y = bottom, bottom = size)
        for (int x = 0, right = cu.split_x ? cu.split_x : size; x < size; x = right, right = size)
            predict_inter_block(unit.x + x, unit.y + y, right - x, bottom - y);
}

void BaseCtuDecoder::predict_inter_block(int x, int y, int width, int height) const {
    const sps_t& sps = *ctu_->sps;
    const mv_field& motion = ctu_->data.motion[motion_index(sps, x - ctu_->luma_x, y - ctu_->luma_y)];

    const slice_header_t& header = segment_->header;
    const bool explicit_weights =
        header.slice_type == slice_p ? ctu_->pps->weighted_pred_flag : ctu_->pps->weighted_bipred_flag;
    struct {
        picture_c* picture;
        int16_t mv_x, mv_y;
        const pred_weight_t* weights; // of the three components
    } from[2];
    unsigned count = 0;
    for (unsigned list = 0; list < 2; ++list) {
        const int index = motion.ref_idx[list];
        if (index < 0) continue;
        picture_c* picture = segment_->references[list][index].picture;
        if (!picture) return replace(*ctu_, x, y, width, height); // it is missing

        const int mv_x = keep_near_picture(motion.x[list], x, sps.pic_width_in_luma_samples, sps.CtbSizeY);
        const int mv_y = keep_near_picture(motion.y[list], y, sps.pic_height_in_luma_samples, sps.CtbSizeY);
        wait_for_samples(*ctu_, *picture, x + (mv_x >> 2), y + (mv_y >> 2), width, height);
        from[count++] = {picture, int16_t(mv_x), int16_t(mv_y), header.weights.entry[list][index]};
    }

    for (unsigned component = 0; component < 3; ++component) {
        const picture_plane& plane = planes_[component];
        const int shift = component != 0;
        // Default weights change nothing, except for the rounding at 14 bits.
        const bool weighted =
            explicit_weights && (plane.depth == 14 || from[0].weights[component].weight_flag ||
                                 from[count - 1].weights[component].weight_flag);
        weight_params weights[2];
        inter_reference lists[2];
        for (unsigned i = 0; i < count; ++i) {
            const pred_weight_t& weight = from[i].weights[component];
            weights[i] = {weight.offset, weight.shift, weight.rounding, weight.weight};
            lists[i] = {from[i].picture->planes[component].origin, from[i].mv_x, from[i].mv_y,
                        weighted ? &weights[i] : nullptr};
        }
        const inter_block block{samples(component, x, y), uint16_t(plane.stride), x >> shift, y >> shift,
                                width >> shift,           height >> shift,        plane.depth};
        (component ? inter_predict_chroma : inter_predict_luma)(block, {lists, count});
    }
}

std::unique_ptr<BaseCtuDecoder> make_ctu_decoder(const allocator_pair& memory, const sps_t& sps,
                                                 const coeff_buffers& levels) {
    const bool deep_luma = sps.BitDepthY > 8, deep_chroma = sps.BitDepthC > 8;
    if (deep_luma && deep_chroma) return make_object<CtuDecoder<uint16_t, uint16_t>>(memory, levels);
    if (deep_luma) return make_object<CtuDecoder<uint16_t, uint8_t>>(memory, levels);
    if (deep_chroma) return make_object<CtuDecoder<uint8_t, uint16_t>>(memory, levels);
    return make_object<CtuDecoder<uint8_t, uint8_t>>(memory, levels);
}

} // namespace dec_hevc_core
