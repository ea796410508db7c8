#include "core/picture.hpp"

#include "core/decoder.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

bool same_planes(const sps_t& a, const sps_t& b) {
    return a.pic_width_in_luma_samples == b.pic_width_in_luma_samples &&
           a.pic_height_in_luma_samples == b.pic_height_in_luma_samples &&
           a.chroma_format_idc == b.chroma_format_idc && a.MinCbLog2SizeY == b.MinCbLog2SizeY &&
           a.CtbLog2SizeY == b.CtbLog2SizeY && a.MinTbLog2SizeY == b.MinTbLog2SizeY &&
           a.MaxTbLog2SizeY == b.MaxTbLog2SizeY && a.BitDepthY == b.BitDepthY && a.BitDepthC == b.BitDepthC;
}

} // namespace

void picture_releaser::operator()(picture_c* picture) const noexcept { picture->release(); }

picture_ref share(picture_c& picture) {
    picture.add_ref();
    return picture_ref(&picture);
}

picture_c::output_limits::output_limits(const sps_t& sps, int temporal_layers) {
    constexpr unsigned max_dpb_size = 16; // A.4.2; a damaged SPS that asks for more would use up the pool
    const int highest = std::min<int>(sps.sps_max_sub_layers, temporal_layers) - 1;
    max_dec_pic_buffering = std::min<unsigned>(sps.sps_max_dec_pic_buffering[highest], max_dpb_size);
    max_num_reorder = sps.sps_max_num_reorder_pics[highest];
    if (sps.latency_limited_layers >> highest & 1)
        max_latency =
            max_num_reorder + std::min(sps.sps_max_latency_increase[highest], UINT_MAX - max_num_reorder);
}

picture_c::picture_c(const allocator_pair& memory, decoder_c& owner, uint8_t index)
    : i_picture(memory),
      decoder(owner),
      pool_index(index),
      references(memory),
      sei(memory),
      samples_(memory),
      ctus_(memory) {
    references.reserve(16);
}

picture_c::~picture_c() { bind(nullptr, nullptr, nullptr); }

uint32_t picture_c::add_ref() { return reference_count_.fetch_add(1, std::memory_order_relaxed) + 1; }

uint32_t picture_c::release() {
    const uint32_t left = reference_count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left) return left;
    references.clear();
    if (tree) tree->segments.reset();
    for (user_data_copy& data : user_data) data.size = 0;
    sei.clear();
    state.store(0, std::memory_order_relaxed);
    free_.store(true, std::memory_order_release);
    return 0;
}

bool picture_c::acquire() {
    if (!free_.exchange(false, std::memory_order_acquire)) return false;
    reference_count_.store(1, std::memory_order_relaxed);
    return true;
}

std::span<const uint8_t> picture_c::take_user_data(user_data_kind kind) {
    user_data_copy& data = user_data[size_t(kind)];
    return {data.bytes.data(), std::exchange(data.size, 0)};
}

bool picture_c::has_format_of(const picture_c& other) const { return same_planes(*sps, *other.sps); }

// Gives back the parameter sets held so far and keeps the new ones.
void picture_c::bind(const vps_t* new_vps, const sps_t* new_sps, const pps_t* new_pps) {
    const auto exchange = [](auto& store, const auto*& held, const auto* set) {
        if (set) store.hold(*set);
        if (held) store.release(*held);
        held = set;
    };
    parameter_sets& sets = decoder.sets();
    exchange(sets.vps, vps, new_vps);
    exchange(sets.sps, sps, new_sps);
    exchange(sets.pps, pps, new_pps);
}

void picture_c::prepare(const slice_header_t& first, uint32_t number) {
    const parameter_sets& sets = decoder.sets();
    const pps_t* const new_pps = sets.pps.current(first.slice_pic_parameter_set_id);
    const sps_t* const new_sps = sets.sps.current(new_pps->pps_seq_parameter_set_id);
    const bool fits =
        tree && same_planes(*sps, *new_sps) && tree->geometry == coding_tree_c::storage_geometry(*new_sps);
    bind(sets.vps.current(new_sps->sps_video_parameter_set_id), new_sps, new_pps);
    poc = first.PicOrderCntVal;
    decode_number = number;
    reference_set = *first.ref_pic_set;
    limits = output_limits(*sps, decoder.temporal_layers());

    if (!fits) lay_out(*sps);
    for (ctu_progress& ctu : ctus_) ctu.reset();

    frame_info.sps = sps;
    frame_info.pps = pps;
    frame_info.vps = vps;
    for (unsigned c = 0; c < 3; ++c) {
        frame_info.plane[c] = reinterpret_cast<uint8_t*>(planes[c].origin);
        frame_info.stride[c] = uint32_t(planes[c].stride * planes[c].sample_size());
    }
    frame_info.slice_segment_count = 0;
    frame_info.PicOrderCntVal = poc;
    frame_info.damaged = 0;
}

void picture_c::release_buffers() {
    tree.reset();
    samples_.release();
}

void picture_c::lay_out(const sps_t& s) {
    release_buffers();

    const int margin = picture_margin(s.CtbSizeY);
    size_t begin[3], size = 0;
    for (unsigned c = 0; c < 3; ++c) {
        const int shift_x = c && s.chroma_format_idc <= 2, shift_y = c && s.chroma_format_idc <= 1;
        picture_plane& plane = planes[c];
        plane.width = s.pic_width_in_luma_samples >> shift_x;
        plane.height = s.pic_height_in_luma_samples >> shift_y;
        plane.margin_x = int(round_up(margin >> shift_x, 16));
        plane.margin_y = margin >> shift_y;
        plane.stride = ptrdiff_t(round_up(plane.width + 2 * plane.margin_x, 16));
        plane.depth = c ? s.BitDepthC : s.BitDepthY;

        begin[c] = size + (plane.stride * plane.margin_y + plane.margin_x) * plane.sample_size();
        size += plane.stride * plane.sample_size() * (plane.height + 2 * plane.margin_y);
        size = round_up(size, 64);
    }
    // Kernels may read a little past the last row.
    samples_.reserve(size + 64);
    for (unsigned c = 0; c < 3; ++c) planes[c].origin = samples_.data() + begin[c];

    ctus_ = host_vector<ctu_progress>(s.PicSizeInCtbsY, memory());
    tree = make_object<coding_tree_c>(memory(), *this, s);
}

bool picture_c::add_segment(const slice_header_t& header, std::span<const uint8_t> data,
                            const substream_table& substreams) {
    const bool added = tree->segments.add_segment(header, data, substreams);
    for (uint32_t i = frame_info.slice_segment_count; i < tree->segments.count(); ++i)
        frame_info.slice_header[i] = &tree->segments[i].header;
    frame_info.slice_segment_count = tree->segments.count();
    return added;
}

void picture_c::advance(uint32_t ctb_address, ctu_state state) {
    ctu_progress& ctu = ctus_[ctb_address];
    if (ctu.advance(state)) decoder.pipeline()->ctu_advanced(ctu);
}

void picture_c::suspend_until(uint32_t ctb_address, ctu_state state) {
    decoder.pipeline()->wait_for_ctu(ctus_[ctb_address], state);
}

bool picture_c::has_time() const { return !padding && decoder.pipeline()->has_other_work(); }

void picture_c::replace_samples(int x, int y, int width, int height) {
    const picture_c* const from = references.empty() ? nullptr : references.front().get();
    for (unsigned c = 0; c < 3; ++c) {
        const picture_plane& plane = planes[c];
        const int shift = c != 0, columns = width >> shift;
        for (int row = y >> shift; row < (y + height) >> shift; ++row) {
            std::byte* const samples = plane.at(x >> shift, row);
            if (from)
                std::copy_n(from->planes[c].at(x >> shift, row), columns * plane.sample_size(), samples);
            else if (plane.depth == 8)
                std::fill_n(samples, columns, std::byte{128});
            else
                std::fill_n(reinterpret_cast<uint16_t*>(samples), columns, uint16_t(1 << (plane.depth - 1)));
        }
    }
}

void picture_c::end_decoding() {
    if (!is(picture_state::skipped) && !reached(0, ctu_state::complete)) {
        const int margin = picture_margin(sps->CtbSizeY);
        replace_samples(-margin, -margin, planes[0].width + 2 * margin, planes[0].height + 2 * margin);
        for (uint32_t address = 0; address < ctu_count(); ++address) tree->clear_kept_motion(address);
    }
    for (uint32_t address = 0; address < ctu_count(); ++address) advance(address, ctu_state::complete);
}

} // namespace dec_hevc_core
