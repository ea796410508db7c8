#include "interface/hevc_dec_wrapper.hpp"

#include "interface/stream_use.hpp"
#include "syntax/nal_unit_type.hpp"

#include <algorithm>

using namespace dec_hevc_core;

namespace {

// What on_picture_output raises: a picture, and room for a host to look at its parameter sets again.
constexpr uint32_t picture_bits = 0x700900;
static_assert((picture_bits & (HEVCIN_STATUS_PICTURE | HEVCIN_STATUS_SPS | HEVCIN_STATUS_PPS)) ==
              (HEVCIN_STATUS_PICTURE | HEVCIN_STATUS_SPS | HEVCIN_STATUS_PPS));

constexpr uint32_t stsa_bit = 0x400; // an STSA_R slice came: a reason to look, but only before the start
constexpr uint32_t stop_bits = 0x4700000;
constexpr uint32_t stop_bits_before_start = stop_bits | HEVCIN_STATUS_SPS | HEVCIN_STATUS_PPS | stsa_bit;

} // namespace

hevc_dec_wrapper::hevc_dec_wrapper(const allocator_pair& memory, get_rc_t lookup, void* application)
    : CExtAllacator(memory),
      lookup_(lookup),
      application_(application),
      sps_callback_(host_callback("sps_callback")),
      pps_callback_(host_callback("pps_callback")),
      vps_callback_(host_callback("vps_callback")),
      sei_callback_(host_callback("sei_callback")),
      slice_header_callback_(host_callback("slice_header_callback")),
      pic_callback_(host_callback("pic_callback")),
      pic_decoded_callback_(host_callback("pic_decoded_callback")),
      pic_output_callback_(host_callback("pic_output_callback")),
      nalu_callback_(host_callback("nalu_callback")),
      error_callback_(host_callback<host_error_callback_t>("error_callback")),
      converter_(memory),
      decoder_(create_decoder({.services = this, .callbacks = this})) {}

void hevc_dec_wrapper::reset_stream() {
    held_.reset();
    decoder_->reset();
}

void hevc_dec_wrapper::reset() {
    if (stream_use::is_going_on(*this)) return;
    const stream_use use(*this);
    if (held_) status_ = 0; // as the next push would
    reset_stream();
    // A started stream refuses the start command, so it has to be ready again by itself.
    if (started_) start();
}

void hevc_dec_wrapper::set_started(bool started) {
    started_ = started;
    decoder_->set_started(started);
}

bool hevc_dec_wrapper::start() {
    // Not started until all went well: a start that fails, or throws, can be tried again.
    set_started(false);
    if (!decoder_->start(settings_)) return false;
    set_started(true);
    return true;
}

// Brings the status word up to date. True while the host has nothing to look at there.
bool hevc_dec_wrapper::may_go_on() {
    if (error_latch_.exchange(false)) status_ |= HEVCIN_STATUS_ERROR;
    if (status_ & HEVCIN_STATUS_ERROR) return false;
    if (!(status_ & (started_ ? stop_bits : stop_bits_before_start))) return true;
    status_ |= HEVCIN_STATUS_STOPPED;
    return false;
}

uint32_t hevc_dec_wrapper::push(const uint8_t* data, uint32_t size) noexcept {
    if (stream_use::is_going_on(*this)) return 0;
    const stream_use use(*this);
    uint32_t taken = 0;
    try {
        if (held_) {
            held_.reset();
            status_ = 0;
        }
        if (!may_go_on()) return data ? 0 : 1;

        if (!data) {
            const uint32_t more = decoder_->decode(nullptr, 0, status_);
            // The decoder has taken all in. Each push now hands out one of the pictures that are left.
            if (more == 0 && may_go_on()) {
                decoder_->flush(false);
                may_go_on();
            }
            return status_ || held_ ? 1 : more;
        }
        while (taken < size) {
            const uint32_t step =
                std::min(decoder_->decode(data + taken, size - taken, status_), size - taken);
            taken += step;
            if (!may_go_on()) break; // a step of no bytes has put out a picture, which the callback took
        }
        return taken;
    } catch (...) {
        status_ |= HEVCIN_STATUS_ERROR;
        return data ? taken : 1;
    }
}

// Without a callback the answer is 1: the decoder then returns to the push loop, which looks at the status
// word.
uint8_t hevc_dec_wrapper::report(host_callback_t callback, const void* record) const {
    return callback ? call(callback, record) : 1;
}

// Whatever a host throws ends here: the decoder, or a worker, would be left in the middle of a picture.
template <class Function, class Record>
uint8_t hevc_dec_wrapper::call(Function callback, Record record) const noexcept {
    const stream_use use(*this, stream_use::callback);
    try {
        return uint8_t(callback(record, application_));
    } catch (...) {
        return 1;
    }
}

uint8_t hevc_dec_wrapper::report(host_callback_t callback, const i_picture& picture) const {
    return report(callback, &picture.get_frame_info());
}

uint8_t hevc_dec_wrapper::on_sps(const sps_t& sps) {
    status_ |= HEVCIN_STATUS_SPS;
    last_sets_.sps = &sps;
    return report(sps_callback_, &sps);
}

uint8_t hevc_dec_wrapper::on_pps(const pps_t& pps) {
    status_ |= HEVCIN_STATUS_PPS;
    last_sets_.pps = &pps;
    return report(pps_callback_, &pps);
}

uint8_t hevc_dec_wrapper::on_vps(const vps_t& vps) {
    last_sets_.vps = &vps;
    return report(vps_callback_, &vps);
}

uint8_t hevc_dec_wrapper::on_sei(const sei_message_record& message) {
    status_ |= HEVCIN_STATUS_SEI;
    return report(sei_callback_, &message);
}

uint8_t hevc_dec_wrapper::on_slice_header(const slice_header_t& header) {
    return report(slice_header_callback_, &header);
}

uint8_t hevc_dec_wrapper::on_nalu(const nal_header_t& header) {
    if (header.nal_unit_type == stsa_r) status_ |= stsa_bit;
    return report(nalu_callback_, &header);
}

uint8_t hevc_dec_wrapper::on_picture(i_picture& picture) { return report(pic_callback_, picture); }

uint8_t hevc_dec_wrapper::on_picture_decoded(i_picture& picture) {
    return report(pic_decoded_callback_, picture);
}

uint8_t hevc_dec_wrapper::on_picture_output(i_picture& picture) {
    held_.reset(&picture);
    status_ |= picture_bits;
    if (picture.get_sei_messages().count) status_ |= HEVCIN_STATUS_SEI;
    return report(pic_output_callback_, picture);
}

uint8_t hevc_dec_wrapper::on_error(hevcin_error code) {
    if (error_callback_) return call(error_callback_, uint32_t{code});
    if (code == HEVCIN_ERROR_MEMORY) error_latch_ = true;
    return code != HEVCIN_ERROR_PICTURE_DATA;
}
