#include "cycles.hpp"
#include "reports.hpp"

#include "core/picture.hpp"
#include "ctu/segment_start.hpp"

#include <cstdio>
#include <memory>
#include <stdexcept>

using namespace dec_hevc_core;

namespace {

// Parses every picture once more when it has been decoded, which writes the same records again; but
// not those with wavefronts or tiles.
class parsing_host final : i_dec_callbacks, i_ext_func {
public:
    explicit parsing_host(const stream& stream) {
        const dec_settings_t settings{.threading_mode = 0};
        decoder_->set_started(true);
        decoder_->start(settings);
        uint32_t status = 0;
        for (size_t at = 0; at < stream.bytes.size();)
            at += decoder_->decode(stream.bytes.data() + at, stream.bytes.size() - at, status);
        while (decoder_->decode(nullptr, 0, status)) {
        }
        decoder_->reset();
    }

    double bits = 0, seconds = 0;

private:
    uint8_t on_picture_decoded(i_picture& decoded) override {
        const auto& picture = static_cast<const picture_c&>(decoded);
        if (picture.pps->entropy_coding_sync_enabled_flag || picture.pps->tiles_enabled_flag) return 0;
        coding_tree_c& tree = *picture.tree;
        const double start = thread_time();
        segment_position at;
        for (uint32_t ctu = 0; ctu < picture.sps->PicSizeInCtbsY; ++ctu) {
            if (at.segment_ended) begin_segment(entropy_, tree, at, picture_division::plain);
            at.segment_ended = entropy_.decode_coding_tree_unit(make_ctu_context(tree, ctu));
            at.segment += at.segment_ended;
        }
        seconds += thread_time() - start;
        for (uint32_t i = 0; i < tree.segments.count(); ++i)
            bits += 8.0 * double(tree.segments[i].data().size());
        return 0;
    }
    uint8_t on_picture_output(i_picture& picture) override { return picture.release(), 0; }
    uint8_t on_error(hevcin_error) override { throw std::runtime_error("the stream is damaged"); }

    uint8_t on_sps(const sps_t&) override { return 0; }
    uint8_t on_pps(const pps_t&) override { return 0; }
    uint8_t on_vps(const vps_t&) override { return 0; }
    uint8_t on_sei(const sei_message_record&) override { return 0; }
    uint8_t on_slice_header(const slice_header_t&) override { return 0; }
    uint8_t on_picture(i_picture&) override { return 0; }
    uint8_t on_nalu(const nal_header_t&) override { return 0; }
    get_rc_t get_resource_lookup() override { return nullptr; }
    void* get_resource(const char*) override { return nullptr; }

    const std::unique_ptr<coeff_buffers> levels_ = std::make_unique<coeff_buffers>();
    entropy_c entropy_{*levels_};
    const std::unique_ptr<i_dec_hevc> decoder_ = create_decoder({this, this});
};

} // namespace

void report_syntax(const std::vector<stream>& streams, const report_options& options) {
    std::puts("                     Mbit/s  cycles/bit");
    for (const stream& stream : streams) {
        std::vector<double> rates, cycles;
        for (unsigned round = 0; round < options.rounds; ++round) {
            const double clock_rate = cycles_per_second();
            const parsing_host host(stream);
            if (host.bits == 0) break;
            rates.push_back(1e-6 * host.bits / host.seconds);
            cycles.push_back(clock_rate * host.seconds / host.bits);
        }
        if (rates.empty())
            std::printf("%-20s not measured: it has wavefronts or tiles\n", stream.name.c_str());
        else
            std::printf("%-20s %6.0f %11.1f\n", stream.name.c_str(), median(rates), median(cycles));
    }
}
