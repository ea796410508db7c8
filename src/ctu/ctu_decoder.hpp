// Prediction and residuals, CTU by CTU.
#pragma once

#include "core/picture_plane.hpp"
#include "ctu/coeff_buffers.hpp"
#include "ctu/ctu_context.hpp"
#include "ctu/intra_availability.hpp"
#include "platform/allocator.hpp"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace dec_hevc_core {

class Segment;

// Turns the syntax of a CTU into samples of the current picture, before the in-loop filters.
//
// Only what touches samples itself depends on their type; it comes with the CtuDecoder for the picture's bit
// depths. Chroma is 4:2:0 throughout.
class BaseCtuDecoder : public CExtAllacator {
public:
    // Where an entropy_c leaves the levels of the CTU that it has parsed last.
    BaseCtuDecoder(const allocator_pair& memory, const coeff_buffers& levels)
        : CExtAllacator(memory), levels_(levels) {}

    // Before the CTU is parsed: by the time its samples are written, their places are in the cache.
    static void prefetch_samples(const ctu_context& ctu);
    // The CTU has just been parsed. Those that it may refer to are reconstructed and not yet filtered: left,
    // above left, above and above right in this picture.
    void reconstruct_ctu(const ctu_context& ctu);
    // The CTU can't be decoded: takes its samples from the first reference picture, as soon as they are
    // there.
    void replace_ctu(const ctu_context& ctu) const;

protected:
    // A block of a coding tree: luma samples in the picture.
    struct block {
        int x, y;
        unsigned log2_size;
        unsigned index; // of its first minimum transform block in the CTB, in z-scan order
    };

    virtual void copy_pcm(const block& unit) const = 0;
    virtual void predict_intra_luma(const block& unit, unsigned mode) const = 0;
    virtual void predict_intra_chroma(const block& unit, unsigned mode) const = 0;

    const picture_plane& plane(unsigned component) const { return planes_[component]; }
    const int16_t* levels(unsigned component, const block& unit) const {
        return &levels_.level[component][first_level(component, unit)];
    }
    // Where a luma sample, or the chroma sample that goes with it, lies in the picture.
    std::byte* samples(unsigned component, int x, int y) const;
    // Which samples around a block intra prediction may use: of luma, or of the chroma blocks that go with
    // it.
    intra_availability available_around(const block& unit, unsigned chroma_shift) const;

    const ctu_context& ctu() const { return *ctu_; }

private:
    unsigned first_level(unsigned component, const block& unit) const;
    void reconstruct_coding_unit(const cu_record& cu, const block& unit) const;
    void replace(const ctu_context& ctu, int x, int y, int width, int height) const;
    void predict_inter(const cu_record& cu, const block& unit) const;
    void predict_inter_block(int x, int y, int width, int height) const;
    void add_residual(const cu_record& cu, const block& unit, unsigned component,
                      const block_info& info) const;
    int qp_of(unsigned component, const block_info& info) const;

    const coeff_buffers& levels_;

    // Of the current CTU:
    const ctu_context* ctu_ = nullptr;
    const Segment* segment_ = nullptr;
    const picture_plane* planes_ = nullptr;
    bool only_intra_ = false; // constrained intra prediction has samples to avoid
};

// Luma and Chroma: uint8_t for 8 bits, uint16_t for more.
template <class Luma, class Chroma> class CtuDecoder final : public BaseCtuDecoder {
public:
    using BaseCtuDecoder::BaseCtuDecoder;

private:
    void copy_pcm(const block& unit) const override;
    void predict_intra_luma(const block& unit, unsigned mode) const override;
    void predict_intra_chroma(const block& unit, unsigned mode) const override;

    template <class Sample> void copy_pcm_plane(const block& unit, unsigned component) const;
};

extern template class CtuDecoder<uint8_t, uint8_t>;
extern template class CtuDecoder<uint8_t, uint16_t>;
extern template class CtuDecoder<uint16_t, uint8_t>;
extern template class CtuDecoder<uint16_t, uint16_t>;

// The one for the bit depths of the sequence.
std::unique_ptr<BaseCtuDecoder> make_ctu_decoder(const allocator_pair& memory, const sps_t& sps,
                                                 const coeff_buffers& levels);

} // namespace dec_hevc_core
