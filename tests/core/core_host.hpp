// A host that drives the decoder core directly and writes down what it reports.
#pragma once

#include "../stream_units.hpp"
#include "../syntax/syntax_writer.hpp"

#include "core/decoder_interface.hpp"

#include <atomic>
#include <random>
#include <span>

struct core_host final : dec_hevc_core::i_dec_callbacks, dec_hevc_core::i_ext_func {
    explicit core_host(dec_hevc_core::dec_settings_t s = {.output_by_poc = 1}, get_rc_t memory = nullptr)
        : settings(s), memory_services(memory) {
        start();
    }
    ~core_host() { decoder->reset(); }

    void start() {
        decoder->set_started(true);
        decoder->start(settings);
    }

    // Pushes all bytes, in pieces of at most `piece`, or of random sizes when it is 0.
    void push(std::span<const uint8_t> data, size_t piece = SIZE_MAX) {
        std::minstd_rand random;
        while (!data.empty()) {
            const size_t size = std::min(data.size(), piece ? piece : 1 + random() % 300);
            data = data.subspan(decoder->decode(data.data(), size, status));
        }
    }

    // Ends the stream and takes what waits.
    void finish() {
        for (size_t before = SIZE_MAX; before != pocs.size();) {
            before = pocs.size();
            while (decoder->decode(nullptr, 0, status)) {
            }
            decoder->flush(false);
        }
    }

    uint8_t on_sps(const sps_t& sps) override { return last_sps = &sps, answer; }
    uint8_t on_pps(const pps_t&) override { return answer; }
    uint8_t on_vps(const vps_t&) override { return answer; }
    uint8_t on_sei(const sei_message_record&) override { return answer; }
    uint8_t on_slice_header(const slice_header_t&) override { return answer; }
    uint8_t on_picture(dec_hevc_core::i_picture&) override { return answer; }
    uint8_t on_picture_decoded(dec_hevc_core::i_picture&) override { return answer; }
    uint8_t on_nalu(const nal_header_t&) override { return answer; }
    uint8_t on_error(hevcin_error code) override {
        ++errors[code];
        return answer;
    }
    uint8_t on_picture_output(dec_hevc_core::i_picture& picture) override {
        const sps_t& sps = *picture.get_frame_info().sps;
        pocs.push_back(picture.get_frame_info().PicOrderCntVal);
        widths.push_back(sps.pic_width_in_luma_samples -
                         2 * (sps.conf_win_left_offset + sps.conf_win_right_offset));
        sei_counts.push_back(picture.get_sei_messages().count);
        picture.release();
        return answer;
    }

    get_rc_t get_resource_lookup() override { return memory_services; }
    void* get_resource(const char*) override { return nullptr; }

    dec_hevc_core::dec_settings_t settings;
    const get_rc_t memory_services;
    uint8_t answer = 0; // 1: decode() is to return after every unit
    uint32_t status = 0;
    const sps_t* last_sps = nullptr;
    std::vector<int> pocs, widths;        // of the pictures put out; widths after cropping
    std::vector<uint32_t> sei_counts;     // of their SEI messages
    std::atomic<unsigned> errors[4] = {}; // by hevcin_error; some come from worker threads
    std::unique_ptr<dec_hevc_core::i_dec_hevc> decoder = dec_hevc_core::create_decoder({this, this});
};

inline void push_unit(core_host& host, uint8_t type, const stream_bytes& payload) {
    host.push(std::vector<uint8_t>{0, 0, 1, uint8_t(type << 1), 1});
    host.push(payload);
}

inline void push_sets(core_host& host, const elements& sps = {}, const elements& pps = {}) {
    push_unit(host, 32, write_vps());
    push_unit(host, 33, write_sps(sps));
    push_unit(host, 34, write_pps(pps));
}
