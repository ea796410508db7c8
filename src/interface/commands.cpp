// The numbered commands of the stream object.
#include "interface/hevc_dec_wrapper.hpp"
#include "interface/native_frame.hpp"
#include "interface/remembered_frames.hpp"
#include "interface/stream_information.hpp"
#include "interface/stream_use.hpp"

#include <algorithm>
#include <cstring>

using namespace dec_hevc_core;

namespace {

constexpr uint32_t done = 0;

// Writes an address to the host's buffer, which need not be aligned.
uint32_t give(const void* record, void* buf, uint32_t size) {
    if (!record || !buf || size < sizeof record) return HEVCIN_COMMAND_FAILED;
    std::memcpy(buf, &record, sizeof record);
    return done;
}

void fill_defaults(void* buf) {
    static_assert(sizeof(host_defaults) == 1684);
    host_defaults defaults{.size = sizeof defaults, .version = 3, .values = {}};
    // Hosts read them at the offsets 8, 856 and 864.
    defaults.values[0] = 128;
    defaults.values[212] = defaults.values[214] = 1;
    std::memcpy(buf, &defaults, sizeof defaults);
}

} // namespace

// On threads of the decoder there is none: the host's may let go of it meanwhile.
i_picture* hevc_dec_wrapper::held() const { return stream_use::is_on_worker(*this) ? nullptr : held_.get(); }

const picture_frame_info* hevc_dec_wrapper::held_frame() const {
    return held() ? &held()->get_frame_info() : nullptr;
}

hevc_dec_wrapper::visible_sets hevc_dec_wrapper::current_sets() const {
    const picture_frame_info* frame = held_frame();
    return frame ? visible_sets{frame->sps, frame->pps, frame->vps} : last_sets_;
}

uint32_t hevc_dec_wrapper::get_frame(frame_record& out) {
    const picture_frame_info* frame = held_frame();
    if (!frame || !started_) return HEVCIN_COMMAND_FAILED;
    if (out.fourcc == 0 || is_native_frame(out)) {
        describe_native_frame(*frame, out);
        remember_native_frame(out);
        return done;
    }
    return converter_.convert(*frame, out, wants_band_, decoder_->get_thread_pool()) ? done
                                                                                     : HEVCIN_COMMAND_FAILED;
}

const sequence_info* hevc_dec_wrapper::current_sequence_info(bool details) {
    const visible_sets sets = current_sets();
    if (!sets.sps) return nullptr;
    describe_sequence(*sets.sps, sequence_info_);
    if (details) describe_sequence_details(*sets.sps, sets.vps, sequence_info_);
    return &sequence_info_;
}

const picture_info* hevc_dec_wrapper::held_picture_info(bool details) {
    const picture_frame_info* frame = held_frame();
    if (!frame) return nullptr;
    describe_picture(*frame, picture_info_);
    if (details) describe_picture_details(*frame, held()->get_sei_messages(), picture_info_);
    return &picture_info_;
}

uint32_t hevc_dec_wrapper::command(uint32_t code, uint32_t value, void* buf, uint32_t size) {
    const auto add_user_data = [&](user_data_kind kind) {
        return buf && decoder_->add_user_data(kind, {static_cast<const uint8_t*>(buf), size})
                   ? done
                   : HEVCIN_COMMAND_FAILED;
    };
    const auto give_user_data = [&](user_data_kind kind) {
        const std::span<const uint8_t> data = held()->take_user_data(kind);
        return data.empty() ? HEVCIN_COMMAND_NOTHING : give(data.data(), buf, sizeof(void*));
    };

    const bool inside = stream_use::is_going_on(*this);
    const stream_use use(*this);
    switch (code) {
    case CMD_RESET:
        if (inside) return HEVCIN_COMMAND_FAILED;
        status_ = 0;
        reset_stream();
        set_started(false);
        return done;
    case CMD_START:
        decoder_->set_skip_mode(value);
        return !started_ && start() ? done : HEVCIN_COMMAND_FAILED;
    case CMD_STOP:
        status_ = 0;
        set_started(false);
        return done;
    case CMD_FLUSH:
        if (inside) return HEVCIN_COMMAND_FAILED;
        decoder_->flush(true);
        status_ = 0;
        held_.reset();
        return may_go_on() ? done : HEVCIN_COMMAND_FAILED;
    case CMD_NOP:
        return done;

    // On threads of the decoder there is nothing to see: the host's may be about to look.
    case CMD_GET_STATUS:
        return stream_use::is_on_worker(*this) ? 0 : status_;
    case CMD_GET_AND_CLEAR_STATUS:
        return stream_use::is_on_worker(*this) ? 0 : std::exchange(status_, 0);

    case CMD_SET_OPTIONS:
        settings_.output_by_poc = (value & HEVCIN_OPTION_OUTPUT_ORDER) != 0;
        wants_band_ = (value & HEVCIN_OPTION_INFORMATION_BAND) != 0;
        return done;
    case CMD_SET_THREADING:
    case CMD_SET_THREADING_ALT:
        settings_.threading_mode = value <= 2 ? int32_t(value) : -1;
        return done;
    case CMD_SET_THREADS:
    case CMD_SET_THREADS_ALT:
        settings_.thread_count = uint16_t(std::min(value, max_threads));
        return done;
    case CMD_SET_MODE_B:
        settings_.mode_word = value == 0 || value == 2 ? value : 1;
        return done;
    case CMD_SET_TEMPORAL_LAYERS:
        decoder_->set_temporal_layers(value < 1 || value > 7 ? 7 : value);
        return done;

    case CMD_GET_SEQ_INFO:
    case CMD_GET_SEQ_INFO_EX:
        return give(current_sequence_info(code == CMD_GET_SEQ_INFO_EX), buf, size);
    case CMD_GET_PIC_INFO:
    case CMD_GET_PIC_INFO_EX:
        return give(held_picture_info(code == CMD_GET_PIC_INFO_EX), buf, size);
    case CMD_GET_VPS:
        return give(current_sets().vps, buf, size);
    case CMD_GET_SPS:
        return give(current_sets().sps, buf, size);
    case CMD_GET_PPS:
        return give(current_sets().pps, buf, size);
    case CMD_GET_FRAME:
        return buf ? get_frame(*static_cast<frame_record*>(buf)) : HEVCIN_COMMAND_FAILED;
    case CMD_GET_SEI: {
        if (!buf) return HEVCIN_COMMAND_FAILED;
        if (!held()) return HEVCIN_COMMAND_NOTHING;
        auto& messages = *static_cast<sei_message_list*>(buf);
        messages = held()->get_sei_messages();
        return messages.count ? done : HEVCIN_COMMAND_NOTHING;
    }

    case CMD_ADD_USER_DATA:
        return add_user_data(user_data_kind::plain);
    case CMD_ADD_USER_DATA2:
        return add_user_data(user_data_kind::identified);
    case CMD_GET_USER_DATA:
        return buf && held() ? give_user_data(user_data_kind::plain) : HEVCIN_COMMAND_FAILED;
    case CMD_GET_USER_DATA2:
        if (!buf) return HEVCIN_COMMAND_FAILED;
        return held() ? give_user_data(user_data_kind::identified) : HEVCIN_COMMAND_NOTHING;

    case CMD_GET_DEFAULTS:
        if (!buf || size != sizeof(host_defaults)) return HEVCIN_COMMAND_FAILED;
        fill_defaults(buf);
        return done;
    }
    return HEVCIN_COMMAND_FAILED;
}
