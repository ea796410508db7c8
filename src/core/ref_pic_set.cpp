#include "core/parameter_set_syntax.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

constexpr unsigned max_entries = 16;
constexpr uint32_t max_delta_minus1 = 0x7FFF; // of picture order counts (7.4.8)

void add_entry(st_ref_pic_set_t& set, int32_t delta_poc, bool used) {
    if (set.num_entries == max_entries) throw_bitstream_error();
    set.DeltaPoc[set.num_entries] = delta_poc;
    set.UsedByCurrPic[set.num_entries++] = used;
}

// Every picture of `from`, and `from`'s own picture, moved by a common distance (7-61, 7-62).
void predict(st_ref_pic_set_t& set, const st_ref_pic_set_t& from, bit_reader& reader) {
    set.delta_rps_sign = reader.read_bit();
    const auto distance = static_cast<int32_t>(reader.read_ue(max_delta_minus1) + 1);
    set.abs_delta_rps = static_cast<uint8_t>(distance);
    const int32_t delta_rps = set.delta_rps_sign ? -distance : distance;

    struct entry {
        int32_t delta_poc;
        bool used;
    } entries[max_entries + 1];
    unsigned count = 0;
    for (unsigned j = 0; j <= from.num_entries; ++j) {
        const bool used = reader.read_bit();         // used_by_curr_pic_flag
        const bool kept = used || reader.read_bit(); // use_delta_flag
        set.inter_rps_flags[j] = used ? 1 : kept ? 2 : 0;
        const int32_t delta_poc = (j < from.num_entries ? from.DeltaPoc[j] : 0) + delta_rps;
        if (kept && delta_poc != 0) entries[count++] = {delta_poc, used};
    }
    set.num_long_term_or_flags = from.num_entries + 1;

    const auto end = entries + count;
    std::sort(entries, end, [](const entry& a, const entry& b) { return a.delta_poc < b.delta_poc; });
    const auto positive = std::find_if(entries, end, [](const entry& e) { return e.delta_poc > 0; });
    std::reverse(entries, positive);
    for (auto e = entries; e != end; ++e) add_entry(set, e->delta_poc, e->used);
    set.NumNegativePics = static_cast<uint8_t>(positive - entries);
    set.NumPositivePics = static_cast<uint8_t>(end - positive);
}

} // namespace

void parse_st_ref_pic_set(st_ref_pic_set_t& set, std::span<const st_ref_pic_set_t> sps_sets, unsigned index,
                          bit_reader& reader) {
    set.inter_ref_pic_set_prediction_flag = index > 0 && reader.read_bit();
    if (set.inter_ref_pic_set_prediction_flag) {
        const bool in_slice_header = index == sps_sets.size();
        const uint32_t delta_idx = in_slice_header ? reader.read_ue(index - 1) + 1 : 1;
        return predict(set, sps_sets[index - delta_idx], reader);
    }
    set.NumNegativePics = static_cast<uint8_t>(reader.read_ue(max_entries));
    set.NumPositivePics = static_cast<uint8_t>(reader.read_ue(max_entries));
    int32_t delta_poc = 0;
    for (unsigned i = 0; i < set.NumNegativePics; ++i) {
        delta_poc -= static_cast<int32_t>(reader.read_ue(max_delta_minus1) + 1); // delta_poc_s0_minus1
        add_entry(set, delta_poc, reader.read_bit());
    }
    delta_poc = 0;
    for (unsigned i = 0; i < set.NumPositivePics; ++i) {
        delta_poc += static_cast<int32_t>(reader.read_ue(max_delta_minus1) + 1); // delta_poc_s1_minus1
        add_entry(set, delta_poc, reader.read_bit());
    }
}

} // namespace dec_hevc_core
