// The private context of an open stream object. Towards the host it is the push loop and the commands;
// towards the decoder it receives the reports and passes on the host's services.
#pragma once

#include "core/decoder_interface.hpp"
#include "hevcin.h"
#include "interface/frame_converter.hpp"

#include <atomic>
#include <memory>
#include <unistd.h>

class hevc_dec_wrapper final : public CExtAllacator,
                               public dec_hevc_core::i_dec_callbacks,
                               public dec_hevc_core::i_ext_func {
public:
    hevc_dec_wrapper(const allocator_pair& memory, get_rc_t lookup, void* application);

    // The operations of the stream object. From inside a callback, push() takes nothing and reset() does
    // nothing.
    uint32_t push(const uint8_t* data, uint32_t size) noexcept;
    uint32_t command(uint32_t code, uint32_t value, void* buf, uint32_t size);
    void reset();        // forgets the stream; a started one goes on with the next push
    void reset_stream(); // forgets it and needs a start; the last thing to do before the end
    bool is_inherited() const { return process_ != getpid(); } // fork() has copied it

    uint8_t on_sps(const sps_t& sps) override;
    uint8_t on_pps(const pps_t& pps) override;
    uint8_t on_vps(const vps_t& vps) override;
    uint8_t on_sei(const sei_message_record& message) override;
    uint8_t on_slice_header(const slice_header_t& header) override;
    uint8_t on_picture(dec_hevc_core::i_picture& picture) override;
    uint8_t on_picture_decoded(dec_hevc_core::i_picture& picture) override;
    uint8_t on_picture_output(dec_hevc_core::i_picture& picture) override;
    uint8_t on_nalu(const nal_header_t& header) override;
    uint8_t on_error(hevcin_error code) override;

    get_rc_t get_resource_lookup() override { return lookup_; }
    void* get_resource(const char* name) override { return lookup_(name); }

private:
    struct releaser {
        void operator()(dec_hevc_core::i_picture* picture) const { picture->release(); }
    };
    // What the host may look at: the held picture's, else what was read last.
    struct visible_sets {
        const sps_t* sps = nullptr;
        const pps_t* pps = nullptr;
        const vps_t* vps = nullptr;
    };

    template <class Function = host_callback_t> Function host_callback(const char* name) const {
        return reinterpret_cast<Function>(lookup_(name));
    }
    template <class Function, class Record> uint8_t call(Function callback, Record record) const noexcept;
    uint8_t report(host_callback_t callback, const void* record) const;
    uint8_t report(host_callback_t callback, const dec_hevc_core::i_picture& picture) const;

    bool may_go_on();
    bool start();
    void set_started(bool started);
    dec_hevc_core::i_picture* held() const;
    const picture_frame_info* held_frame() const;
    visible_sets current_sets() const;
    uint32_t get_frame(frame_record& out);
    // Null when there is none. Without details, only the first fields are filled.
    const sequence_info* current_sequence_info(bool details);
    const picture_info* held_picture_info(bool details);

    const pid_t process_ = getpid();
    const get_rc_t lookup_;
    void* const application_;
    const host_callback_t sps_callback_, pps_callback_, vps_callback_, sei_callback_, slice_header_callback_,
        pic_callback_, pic_decoded_callback_, pic_output_callback_, nalu_callback_;
    const host_error_callback_t error_callback_;

    dec_hevc_core::dec_settings_t settings_;
    uint32_t status_ = 0;
    std::atomic<bool> error_latch_{false}; // worker threads report errors too
    bool started_ = false;
    bool wants_band_ = false;

    visible_sets last_sets_;
    sequence_info sequence_info_{};
    picture_info picture_info_{};

    frame_converter converter_; // outlives the decoder's threads, which work for it
    std::unique_ptr<dec_hevc_core::i_dec_hevc> decoder_;
    std::unique_ptr<dec_hevc_core::i_picture, releaser> held_; // put out by the decoder, not yet let go
};
