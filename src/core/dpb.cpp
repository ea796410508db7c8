#include "core/dpb.hpp"

#include "core/decoder.hpp"
#include "core/threading.hpp"
#include "syntax/limits.hpp"

#include <algorithm>

namespace dec_hevc_core {

namespace {

// maxDpbSize of A.4.2.
unsigned max_dpb_size(const sps_t& sps) {
    const uint32_t of_level = max_luma_ps(sps.profile_tier_level.general.level_idc);
    const uint64_t limit = of_level ? of_level : max_luma_ps(highest_level_idc);
    const uint32_t size = uint32_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples;
    if (size <= limit >> 2) return 16;
    if (size <= limit >> 1) return 12;
    if (size <= 3 * limit >> 2) return 8;
    return 6;
}

bool is_nearer(int32_t poc, int32_t other, int32_t to) {
    const auto distance = [to](int32_t from) { return std::abs(int64_t{from} - to); };
    return distance(poc) < distance(other);
}

} // namespace

dpb_c::dpb_c(const allocator_pair& memory)
    : memory_(memory), pool_(memory), references_(memory), output_(memory) {
    pool_.reserve(max_pictures);
    references_.reserve(2 * max_pictures);
}

void dpb_c::begin_sequence(picture_c& first) {
    const std::lock_guard lock(mutex_);
    memory_is_short_ = false;
    adopt_sps(first);
    // Pictures still wait when the one before this was lost for lack of memory.
    if (first.is(picture_state::no_rasl_output)) output_.end_sequence(first);
    apply_reference_set(&first, first.decode_number);
}

void dpb_c::adopt_sps(picture_c& first) {
    const dec_settings_t& settings = first.decoder.settings();
    const picture_c::output_limits& limits = first.limits;
    first.output_by_poc = settings.output_by_poc != 0;

    const unsigned kept = std::max(limits.max_dec_pic_buffering, max_dpb_size(*first.sps));
    const unsigned latency =
        limits.max_latency == UINT_MAX ? limits.max_num_reorder : limits.max_latency & 0xFF;
    unsigned on_their_way = latency + 1;
    if (choose_threading(settings, *first.sps) == threading::several_pictures)
        on_their_way = std::max(on_their_way, first.decoder.running_threads());
    // Three more: the one whose slices come in, the next one for the host, and the one that it holds.
    pool_size_ = std::clamp(kept + on_their_way + 3, pool_size_, max_pictures);
}

picture_ref dpb_c::acquire_picture(decoder_c& decoder) {
    const std::lock_guard lock(mutex_);
    for (const bool has_buffers : {true, false})
        for (const auto& picture : pool_)
            if (bool(picture->tree) == has_buffers && picture->acquire()) return picture_ref(picture.get());
    // One that will be skipped takes no room.
    if (pool_.size() >= (memory_is_short_ ? max_pictures : pool_size_)) return nullptr;
    pool_.push_back(make_object<picture_c>(memory_, decoder, uint8_t(pool_.size())));
    pool_.back()->acquire();
    return picture_ref(pool_.back().get());
}

void dpb_c::enter(picture_c& picture, picture_c* next) {
    const std::lock_guard lock(mutex_);
    if (next) {
        next->output_by_poc = picture.output_by_poc;
        if (next->sps != picture.sps) adopt_sps(*next);
    }
    // A skipped picture has no samples that others could refer to.
    if (!picture.is(picture_state::skipped) && references_.size() < 2 * max_pictures)
        references_.push_back({share(picture), picture.decode_number});
    apply_reference_set(next, picture.decode_number + 1);

    // No later picture refers to it when the set of the next one leaves it out. It may still stand in there
    // for a lost one.
    const auto is_picture = [&picture](const auto& entry) {
        return std::to_address(entry.picture) == &picture;
    };
    picture.padding = std::any_of(references_.begin(), references_.end(), is_picture) ||
                      std::any_of(candidates_[0].begin(), candidates_[0].end(), is_picture);
}

void dpb_c::apply_reference_set(picture_c* picture, uint32_t decode_number) {
    candidates_ = {};
    for (kept_picture& kept : references_) kept.named = false;
    if (picture) choose_references(*picture);
    // Only now: a picture that stands in for another one may be among them.
    for (kept_picture& kept : references_)
        if (kept.picture && !kept.named) {
            kept.picture.reset();
            kept.dropped_by = decode_number;
        }
}

void dpb_c::choose_references(picture_c& picture) {
    int16_t lost = 0;
    const auto find = [&](int32_t delta, uint32_t mask, bool long_term) -> reference_picture {
        const uint32_t poc = uint32_t(picture.poc) + uint32_t(delta);
        // Of a lost picture with unknown MSBs, the latest that it can have been.
        const auto lost_poc = int32_t(picture.poc - ((picture.poc - poc) & mask));
        picture_c* nearest = nullptr;
        for (auto entry = references_.rbegin(); entry != references_.rend(); ++entry) {
            picture_c* const kept = entry->picture.get();
            if (!kept || !kept->has_format_of(picture)) continue;
            if (((uint32_t(kept->poc) ^ poc) & mask) == 0) {
                entry->named = true;
                return {kept, kept->poc, kept->pool_index, long_term};
            }
            if (!nearest || is_nearer(kept->poc, nearest->poc, lost_poc)) nearest = kept;
        }
        // The filter treats it as the picture that it stands for.
        return {nearest, lost_poc, int16_t(max_pictures + lost++), long_term};
    };

    reference_list before, after, long_term;
    const st_ref_pic_set_t& set = picture.reference_set;
    const unsigned short_terms = set.NumNegativePics + set.NumPositivePics;
    for (unsigned i = 0; i < short_terms; ++i) {
        const reference_picture found = find(set.DeltaPoc[i], ~0u, false);
        if (set.UsedByCurrPic[i]) (i < set.NumNegativePics ? before : after).add(found);
    }
    // The first long-term picture comes last in the record.
    const uint32_t lsb = (1u << picture.sps->log2_max_pic_order_cnt_lsb) - 1;
    for (unsigned i = set.num_entries; i-- > short_terms;) {
        const reference_picture found =
            find(set.DeltaPoc[i], set.delta_poc_msb_present_flag[i] ? ~0u : lsb, true);
        if (set.UsedByCurrPic[i]) long_term.add(found);
    }

    for (const reference_list* part : {&before, &after, &long_term}) candidates_[0].append(*part);
    for (const reference_list* part : {&after, &before, &long_term}) candidates_[1].append(*part);
    for (const reference_picture& reference : candidates_[0]) {
        if (reference.lost()) picture.mark(picture_state::lacks_reference);
        if (reference.picture) picture.references.push_back(share(*reference.picture));
    }
}

void dpb_c::build_ref_pic_lists(picture_c& picture) const {
    const Segments& segments = picture.tree->segments;
    Segment& segment = segments[segments.count() - 1];
    const slice_header_t& header = segment.header;
    if (header.dependent_slice_segment_flag) {
        segment.references = segments[segments.count() - 2].references;
        return;
    }
    const unsigned lists = 2 - std::min<unsigned>(header.slice_type, 2);

    const std::lock_guard lock(mutex_);
    for (unsigned x = 0; x < lists; ++x)
        for (unsigned i = 0; i < header.num_ref_idx_active[x]; ++i) {
            const reference_list& candidates = candidates_[x];
            const unsigned place = header.ref_pic_list_modification_flag[x]
                                       ? header.list_entry[x][i]
                                       : i % std::max<unsigned>(candidates.count, 1);
            segment.references[x].add(place < candidates.count ? candidates[place] : reference_picture{});
        }
}

void dpb_c::take_decoded(picture_ref picture, const picture_c* next) {
    const std::lock_guard lock(mutex_);
    picture->references.clear();
    const uint32_t decode_number = picture->decode_number;
    const size_t room = picture->limits.max_dec_pic_buffering;
    output_.add(std::move(picture));

    // What no picture from here on counts can be forgotten.
    std::erase_if(references_, [&](const kept_picture& k) { return k.dropped_by <= decode_number + 1; });
    if (!next) return;

    // C.5.2.2, before the next picture is decoded.
    if (next->is(picture_state::no_rasl_output)) return output_.end_sequence(*next);
    const auto fullness = [&] {
        return output_.waiting() + std::ranges::count_if(references_, [&](const kept_picture& k) {
                   return k.decode_number <= decode_number && !output_.is_waiting(k.decode_number);
               });
    };
    while (output_.waiting() && fullness() >= room) output_.bump();
}

void dpb_c::flush_output() {
    const std::lock_guard lock(mutex_);
    output_.bump_all();
}

picture_ref dpb_c::pop_output() {
    const std::lock_guard lock(mutex_);
    return output_.take();
}

size_t dpb_c::due_outputs() const {
    const std::lock_guard lock(mutex_);
    return output_.due();
}

void dpb_c::clear_output() {
    const std::lock_guard lock(mutex_);
    output_.clear();
}

bool dpb_c::all_pictures_busy() const {
    const std::lock_guard lock(mutex_);
    return (memory_is_short_ || pool_.size() >= pool_size_) &&
           std::none_of(pool_.begin(), pool_.end(),
                        [](const auto& picture) { return picture->tree && picture->is_free(); });
}

bool dpb_c::grow_pool() {
    const std::lock_guard lock(mutex_);
    if (memory_is_short_ || pool_size_ == max_pictures) return false;
    ++pool_size_;
    return true;
}

bool dpb_c::save_memory() {
    const std::lock_guard lock(mutex_);
    memory_is_short_ = true;
    for (const auto& picture : pool_)
        if (picture->tree && picture->acquire()) {
            picture->release_buffers();
            picture->release();
            return true;
        }
    return false;
}

void dpb_c::reset() {
    const std::lock_guard lock(mutex_);
    candidates_ = {};
    for (const auto& picture : pool_) picture->references.clear();
    references_.clear();
    output_.clear();
    pool_.clear();
}

} // namespace dec_hevc_core
