// Deblocking, SAO and margins, CTU by CTU.
//
// The walk of a CTU lags behind its decoding: the next CTU's intra prediction needs the last samples as they
// are, and its edges may still change them. In a plane with CTBs of S x S samples, each step covers, in both
// directions and counted from the CTB's first sample:
//
//     deblocking   -4 to S - 5    the edges 0, 8 ... S - 8
//     SAO          -8 to S - 9    blocks of 8x8, whose neighbours no edge changes any more
//     final        -9 to S - 10   the last offsets wait until the next blocks have compared samples
//     margins      -9 to S - 10   beside the picture
//
// Those 9 samples are the filter_lag. Where no CTU follows that the filters may reach, all steps go on to the
// end, S - 1; where none comes before, they begin at 0.
//
// In pictures whose regions are filtered by tasks of their own, what lies across a border between two regions
// waits for a finishing pass, when both sides are decoded.
#pragma once

#include "core/ctu_progress.hpp"
#include "filter/deblocker.hpp"
#include "filter/sao/block_keys.hpp"
#include "platform/allocator.hpp"

#include <array>
#include <memory>

namespace hevc::decoder::Filter {

class BaseCtuFilter : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;

    // Names the picture that the next calls work on. The description must stay while they do.
    virtual void begin_picture(const filter_picture& picture) = 0;

    // First pass: every CTU once, in decoding order within a region, after its reconstruction.
    virtual void filter_ctu(uint32_t address) = 0;
    // Finishing pass, for every CTU that needs it: all CTUs around it have had their first pass, and those
    // before it in decoding order are complete.
    virtual void finish_ctu(uint32_t address) = 0;
    virtual bool needs_finishing(uint32_t address) const = 0;
};

enum class filter_pass : uint8_t {
    first,     // all but what waits
    finishing, // only what waited
    whole,     // nothing waits
};

template <class Luma, class Chroma> class CtuFilter final : public BaseCtuFilter {
public:
    explicit CtuFilter(const allocator_pair& memory) : BaseCtuFilter(memory), deltas_(memory) {}

    void begin_picture(const filter_picture& picture) override {
        picture_ = &picture;
        deblocker_ = deblocker(picture);
    }
    void filter_ctu(uint32_t address) override { run(address, false); }
    void finish_ctu(uint32_t address) override { run(address, true); }
    bool needs_finishing(uint32_t address) const override;

private:
    template <class Sample> struct plane_walk;

    void run(uint32_t address, bool finishing);
    // SAO. With has_exempt, some blocks may have to keep their samples.
    void offset_luma(const ctu_surroundings& around, filter_pass pass, bool has_exempt);
    void offset_chroma(const ctu_surroundings& around, filter_pass pass, bool has_exempt);
    void pad(const ctu_surroundings& around, unsigned component, bool finishing) const;
    bool chroma_waits(uint32_t address) const;

    const filter_picture* picture_ = nullptr;
    deblocker deblocker_;

    static constexpr int delta_margin = dec_hevc_core::filter_lag; // cells around a CTB that its walk touches
    static constexpr int delta_stride = 64 + 2 * delta_margin;
    template <class Sample> using delta_buffer = std::array<sao_delta<Sample>, delta_stride * delta_stride>;
    struct delta_buffers {
        alignas(64) delta_buffer<Luma> luma;
        alignas(64) std::array<delta_buffer<Chroma>, 2> chroma;
    };
    aligned_object<delta_buffers> deltas_;
};

// The filter for pictures with these bit depths.
std::unique_ptr<BaseCtuFilter> make_ctu_filter(const allocator_pair& memory, int luma_depth,
                                               int chroma_depth);

} // namespace hevc::decoder::Filter
