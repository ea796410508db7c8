#include "core/decoder.hpp"

#include "dsp/install_kernels.hpp"
#include "hevcin.h"
#include "platform/processor.hpp"
#include "syntax/nal_unit_type.hpp"
#include "syntax/slice_type.hpp"

#include <algorithm>
#include <new>

namespace dec_hevc_core {

namespace {

const dec_settings_t default_settings;

// False when the work has run out of memory. The host is told afterwards, never from inside a catch block.
template <class Work> bool has_memory_for(Work&& work) {
    try {
        work();
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

int print_nothing(const char*, ...) { return 0; }

print_fn find_print(i_ext_func& services) {
    void* const function = services.get_resource("err_printf");
    return function ? reinterpret_cast<print_fn>(function) : print_nothing;
}

} // namespace

std::unique_ptr<i_dec_hevc> create_decoder(const decoder_creation_record& record) {
    if (!record.services) return nullptr;
    return make_object<decoder_c>(host_allocator(record.services->get_resource_lookup()), record);
}

decoder_c::decoder_c(const allocator_pair& memory, const decoder_creation_record& record)
    : i_dec_hevc(memory),
      callbacks_(record.callbacks),
      shared_pool_(record.shared_pool),
      print_(find_print(*record.services)),
      settings_(&default_settings),
      collector_(memory),
      sets_(memory),
      dpb_(memory),
      prefix_sei_(memory) {}

decoder_c::~decoder_c() { forget_pictures(); }

// Its tasks reach the pipeline through the decoder, so they end before it is gone.
void decoder_c::drop_pipeline() {
    if (pipeline_) pipeline_->wait_idle();
    pipeline_.reset();
}

SharedThreadPool& decoder_c::thread_pool() {
    if (shared_pool_) return *shared_pool_;
    if (!own_pool_ || own_pool_->worker_count() != thread_count()) {
        own_pool_.reset();
        const int threads = int(thread_count());
        own_pool_ = make_object<SharedThreadPool>(memory(), false, threads, 16384u, threads);
    }
    return *own_pool_;
}

void decoder_c::forget_pictures() {
    drop_pipeline();
    own_pool_.reset();
    current_.reset();
    output_.reset();
    dpb_.reset();
}

bool decoder_c::start(const dec_settings_t& settings) {
    if (!callbacks_) return false;
    install_kernels();
    settings_ = &settings;
    processors_ = std::min(cpu_count(), max_threads);
    user_data_.clear();
    stream_position_ = unit_position_ = 0;
    ready_ = true;
    return true;
}

void decoder_c::reset() {
    collector_.drop_partial_unit();
    prefix_sei_.clear();
    refusal_explained_ = false;
    // Parameter sets that came before the first picture stay.
    if (!decode_counter_) return;
    forget_pictures();
    sets_.clear();
    decode_counter_ = 0;
    back_to(place::stream);
    ready_ = false;
}

void decoder_c::flush(bool discard) {
    if (current_) {
        if (discard) current_->skip();
        submit_picture(nullptr);
    }
    back_to(place::stream);
    draining_ = !discard;

    if (discard) {
        if (pipeline_) pipeline_->wait_idle();
        output_.reset();
        dpb_.clear_output();
    } else if (!pipeline_ || !pipeline_->deliver_next()) {
        dpb_.flush_output();
        deliver_output();
    }

    collector_.clear();
    prefix_sei_.clear();
    user_data_.clear();
}

bool decoder_c::deliver_output() {
    if (!output_) output_ = dpb_.pop_output();
    if (!output_) return false;
    picture_c& picture = *output_.release();
    gave_output_ = true;
    if (callbacks_->on_picture_output(picture)) stop_for_output_ = true;
    return true;
}

uint32_t decoder_c::decode(const uint8_t* data, size_t size, uint32_t& status) {
    gave_output_ = false;
    if (!data || !size) return end_stream(status);
    if (std::exchange(draining_, false)) { // the host goes on with another stream
        if (pipeline_) pipeline_->wait_idle();
        dpb_.flush_output();
    }

    // One picture goes out for each that begins. Where more wait, all behind them would be late for ever. The
    // host gets to see it before the next one, whatever its callback answers.
    if (dpb_.due_outputs() > 1 && deliver_output()) return 0;

    const std::span<const uint8_t> input(data, std::min<size_t>(size, UINT32_MAX));
    size_t taken = 0;
    for (stop_ = stop_for_output_ = false; taken < input.size() && !stop_ && !stop_for_output_;) {
        if (pipeline_ && !pipeline_->ensure_free_picture()) break;
        size_t count = input.size() - taken;
        if (!has_memory_for([&] { count = collector_.collect(input.subspan(taken)); })) {
            collector_.clear();
            report_lack_of_memory(status);
        }
        taken += count;
        stream_position_ += count;
        if (collector_.complete()) handle_unit(status);
    }
    // Some hosts look for a picture only where bytes are left to push.
    if (stop_for_output_ && taken == input.size()) {
        collector_.expect_start_code_end();
        --taken;
        --stream_position_;
    }
    return uint32_t(taken);
}

uint32_t decoder_c::end_stream(uint32_t& status) {
    if (pipeline_ && !pipeline_->ensure_free_picture()) return 1;
    collector_.end_stream();
    if (collector_.complete()) handle_unit(status);
    return 0;
}

void decoder_c::handle_unit(uint32_t& status) {
    if (!has_memory_for([&] { dispatch(collector_.unit(), status); })) report_lack_of_memory(status);
    collector_.next_unit();
    unit_position_ = stream_position_;
}

void decoder_c::report_lack_of_memory(uint32_t& status) {
    dpb_.save_memory();
    status |= HEVCIN_STATUS_ERROR;
    report(HEVCIN_ERROR_MEMORY);
}

void decoder_c::dispatch(std::span<const uint8_t> unit, uint32_t& status) {
    bit_reader reader(unit);
    if (unit.empty() || !parse_nal_header(nal_, reader)) return;
    note(callbacks_->on_nalu(nal_));
    const bool slice = is_slice(nal_.nal_unit_type);
    // first_slice_segment_in_pic_flag is the first bit, and readable when the rest of the header is not.
    const bool first_segment = slice && unit.size() > 2 && unit[2] >> 7;
    // When the host lowers the limit, the picture in hand stays whole.
    const bool of_current = in_picture() && nal_.TemporalId == slice_.nal.TemporalId &&
                            (slice ? !first_segment : nal_.nal_unit_type == suffix_sei_nut);
    if (nal_.TemporalId >= temporal_layers_ && !of_current) {
        // The picture takes its SEI messages with it: some encoders send them all with TemporalId 0.
        if (slice) {
            prefix_sei_.clear();
            back_to(place::sequence);
        }
        return;
    }
    if (slice)
        handle_slice(reader, first_segment);
    else if (!handle_other_unit(reader))
        status |= HEVCIN_STATUS_ERROR;
}

bool decoder_c::handle_other_unit(bit_reader& reader) {
    switch (nal_.nal_unit_type) {
    case vps_nut:
        return store_vps(reader);
    case sps_nut:
        return store_sps(reader);
    case pps_nut:
        return store_pps(reader);
    case eos_nut:
    case eob_nut:
        back_to(place::stream);
        break;
    case prefix_sei_nut:
    case suffix_sei_nut: {
        const bool prefix = nal_.nal_unit_type == prefix_sei_nut;
        if (!prefix && !in_picture()) break; // its picture is not there
        (prefix ? prefix_sei_ : current_->sei)
            .read_unit(reader.rest(),
                       [this](const sei_message_record& message) { note(callbacks_->on_sei(message)); });
        break;
    }
    case aud_nut:
        back_to(place::picture); // an access unit begins: a dependent segment has nothing here to go on with
        break;
    case fd_nut:
        break;
    default:
        // Reserved for later editions, or for applications: some send metadata with every picture.
        if (nal_.nal_unit_type < bla_w_lp || nal_.nal_unit_type >= unspec48) break;
        print_("ERROR: Unspecified NALU type.");
        return false;
    }
    return true;
}

bool decoder_c::store_vps(bit_reader& reader) {
    bit_reader start = reader;
    if (!parse_vps(sets_.vps, reader)) {
        if (explain_refused_vps(print_, start)) sets_.refused_vps |= 1 << start.read_bits(4);
        return false;
    }
    note(callbacks_->on_vps(sets_.vps.show_last_stored()));
    return true;
}

bool decoder_c::store_sps(bit_reader& reader) {
    if (!parse_sps(sets_.sps, reader)) return false;
    const sps_t& sps = *sets_.sps.last_stored();
    if (!check_sps_support(print_, sps)) {
        sets_.sps.drop_last_stored();
        return false;
    }
    collector_.expect_pictures(uint32_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples);
    note(callbacks_->on_sps(sets_.sps.show_last_stored()));
    return true;
}

bool decoder_c::store_pps(bit_reader& reader) {
    if (!parse_pps(sets_.pps, reader)) return false;
    const pps_t& pps = *sets_.pps.last_stored();
    if (!check_pps_support(print_, pps, sets_.sps.current(pps.pps_seq_parameter_set_id))) {
        sets_.pps.drop_last_stored();
        return false;
    }
    note(callbacks_->on_pps(sets_.pps.show_last_stored()));
    return true;
}

void decoder_c::handle_slice(bit_reader& reader, bool first_segment) {
    if (!ready_) return prefix_sei_.clear();

    const slice_context context{sets_, collector_.dropped_positions(), substreams_, place_ == place::stream};
    const bit_reader start = reader;
    if (!parse_slice_header(slice_, nal_, reader, context)) {
        explain_refusal(start);
        // It may have begun a picture, or a slice: what depends on it has nothing to go on with.
        back_to(first_segment ? place::sequence : place::picture);
        return refuse_slice(HEVCIN_ERROR_SLICE);
    }
    note(callbacks_->on_slice_header(slice_));
    if (ignore_repeated(reader.rest())) return;
    if (first_segment) {
        back_to(place::sequence); // until its picture has begun, it and the segments behind it belong nowhere
        if (!begin_picture()) return refuse_slice(HEVCIN_ERROR_PICTURE_START);
        place_ = place::picture;
    }

    const bool goes_on = place_ >= (slice_.dependent_slice_segment_flag ? place::slice : place::picture);
    back_to(place::picture); // slice_ is another one now
    // All slices of a picture use the same PPS; with another one, even the addresses mean something else.
    if (!goes_on || sets_.pps.current(slice_.slice_pic_parameter_set_id) != current_->pps ||
        !current_->add_segment(slice_, reader.rest(), substreams_))
        return refuse_slice(HEVCIN_ERROR_SLICE);
    place_ = place::slice;
    dpb_.build_ref_pic_lists(*current_);
    current_->sei.take_all(prefix_sei_); // those between its slices
}

// A slice segment that comes twice costs nothing. IRAP pictures that look alike may follow each other,
// though.
bool decoder_c::ignore_repeated(std::span<const uint8_t> data) {
    if (!in_picture() || (slice_.first_slice_segment_in_pic_flag && is_irap(nal_.nal_unit_type)))
        return false;
    const Segments& segments = current_->tree->segments;
    if (!segments.holds(slice_, data)) return false;
    copy_slice_header(slice_, segments[segments.count() - 1].header); // dependent ones go on with it
    return true;
}

// Not for every slice of a stream that can't be decoded: once is enough, until another picture begins.
void decoder_c::explain_refusal(bit_reader header) {
    if (refusal_explained_) return;
    header.read_bits(is_irap(nal_.nal_unit_type) ? 2 : 1); // before slice_pic_parameter_set_id
    uint32_t pps_id = 0;
    if (run_guarded([&] { pps_id = header.read_ue(63); }))
        refusal_explained_ = explain_refused_slices(print_, sets_, pps_id);
}

void decoder_c::refuse_slice(hevcin_error code) {
    prefix_sei_.clear();
    report(code);
}

bool decoder_c::begin_picture() {
    hevc_sei_messages_c sei(memory()); // lost with the picture, if there is no room for it
    sei.swap(prefix_sei_);
    picture_ref next = dpb_.acquire_picture(*this);
    if (!next) return false;

    const uint8_t type = nal_.nal_unit_type;
    const uint32_t number = decode_counter_++;
    // A picture without memory is skipped, like others: the references that it drops make room for the next.
    const bool has_memory = has_memory_for([&] { next->prepare(slice_, number); });
    if (!has_memory) next->skip();
    next->sei.swap(sei);
    if (!slice_.pic_output_flag) next->mark(picture_state::not_output);
    const bool no_rasl_output = is_irap(type) && has_no_rasl_output(*next);
    if (no_rasl_output) {
        next->mark(picture_state::no_rasl_output);
        next->reference_set = {}; // 8.3.2
        // C.5.2.2
        if ((type == cra && place_ == place::stream) || slice_.no_output_of_prior_pics_flag)
            next->mark(picture_state::drop_prior);
    }
    if (has_memory) place_ = place::sequence;
    refusal_explained_ = false;

    make_current(std::move(next));
    // Not before: the RASL pictures up to here belong to the last one.
    if (is_irap(type)) rasl_lost_below_ = no_rasl_output ? current_->poc : INT32_MIN;
    if (!has_memory) {
        report(HEVCIN_ERROR_PICTURE_START);
        throw std::bad_alloc();
    }
    user_data_.give(current_->user_data, unit_position_, slice_.slice_type == slice_b);
    return true;
}

void decoder_c::make_current(picture_ref next) {
    // One picture goes out for each that begins, the one that is due now. The submission can make more due:
    // on a single thread it decodes at once.
    if (!output_) output_ = dpb_.pop_output();
    bool other_pipeline = true;
    if (current_)
        other_pipeline = submit_picture(next.get());
    else
        dpb_.begin_sequence(*next);
    if (other_pipeline) {
        drop_pipeline();
        pipeline_ = hevc::decoder::pipeline::create_pipeline(*next);
    }
    current_ = std::move(next);
    if (output_) deliver_output();
}

// What comes before a CRA picture of the same sequence has its format and is put out before it. Where not,
// streams have been cut and joined without an end of sequence unit in between.
bool decoder_c::has_no_rasl_output(const picture_c& irap) const {
    if (nal_.nal_unit_type != cra || place_ == place::stream) return true;
    return current_ && (!current_->has_format_of(irap) ||
                        (irap.poc < current_->poc && !current_->is(picture_state::not_output)));
}

bool decoder_c::submit_picture(picture_c* next) {
    if (should_skip(*current_)) current_->skip();
    return pipeline_->decode_picture(std::move(current_), next);
}

bool decoder_c::should_skip(const picture_c& picture) const {
    if (!started_ || !picture.tree) return true;
    const Segments& segments = picture.tree->segments;
    if (segments.count() == 0) return true; // there was no memory for its first slice
    const slice_header_t& first = segments[0].header;
    const uint8_t type = first.nal.nal_unit_type;
    if ((type == rasl_n || type == rasl_r) && picture.poc < rasl_lost_below_) return true;
    // Higher temporal sub-layers may still predict from a sub-layer non-reference picture.
    const int highest_layer = std::min<int>(picture.sps->sps_max_sub_layers, temporal_layers_) - 1;
    const bool unreferenced = is_sub_layer_non_reference(type) && first.nal.TemporalId >= highest_layer;
    switch (skip_mode_) {
    case HEVCIN_SKIP_UNREFERENCED_B:
        return first.slice_type == slice_b && unreferenced;
    case HEVCIN_SKIP_ALL_BUT_INTRA:
        for (uint32_t i = 0; i < segments.count(); ++i) // behind an I slice, others may come
            if (segments[i].header.slice_type != slice_i) return true;
        return false;
    case HEVCIN_SKIP_EVERYTHING:
        return true;
    case HEVCIN_SKIP_UNREFERENCED:
        return unreferenced;
    default:
        return false;
    }
}

bool decoder_c::add_user_data(user_data_kind kind, std::span<const uint8_t> data) {
    return user_data_.add(kind, data, stream_position_);
}

SharedThreadPool* decoder_c::get_thread_pool() const {
    return pipeline_ ? pipeline_->get_thread_pool() : nullptr;
}

} // namespace dec_hevc_core
