// What syntax decoding leaves behind for every coding-tree block of a picture: reconstruction, the in-loop
// filter and later pictures (temporal motion) read it.
#pragma once

#include "dsp/filter/sao_params.hpp"

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace dec_hevc_core {

// One for each minimum coding block, in z-scan order inside the CTB.
struct cu_record {
    enum : uint32_t { pcm = 1u << 0, intra = 1u << 1, skipped = 1u << 2, transquant_bypass = 1u << 3 };
    enum : unsigned { luma_scan_shift = 14, chroma_scan_shift = 22, part_mode_shift = 24, merge_shift = 28 };

    uint32_t flags;       // the bits above; 2 bits of scan code for each of 4 luma blocks and for chroma
    uint8_t luma_mode[4]; // IntraPredModeY of the prediction blocks; all equal for PART_2Nx2N
    uint8_t chroma_mode;  // IntraPredModeC
    uint8_t depth;        // CtbLog2SizeY - log2CbSize
    uint8_t split_x;      // where a vertical prediction-block boundary lies in the coding block, 0 for none
    uint8_t split_y;      // where a horizontal one lies

    bool is(uint32_t flag) const { return (flags & flag) != 0; }
    unsigned part_mode() const { return flags >> part_mode_shift & 7; } // Table 7-10
    unsigned luma_scan(unsigned block) const { return flags >> (luma_scan_shift + 2 * block) & 3; }
    unsigned chroma_scan() const { return flags >> chroma_scan_shift & 3; }
    bool merged(unsigned block) const { return flags >> (merge_shift + block) & 1; }
};

// One for each minimum transform block, in z-scan order inside the CTB.
struct block_info {
    enum : uint8_t { cbf_luma = 1 << 0, cbf_cb = 1 << 1, cbf_cr = 1 << 2 };

    uint8_t depth; // CtbLog2SizeY - log2TrafoSize; the coding-tree depth where no transform tree is coded
    uint8_t coded; // the bits above; bits 4 to 6: transform_skip_flag of each component
    uint8_t filter_exempt; // 1: the in-loop filters leave the block as it is (lossless, or PCM if so coded)
    int8_t qp;             // QpY

    bool is_coded(unsigned component) const { return coded >> component & 1; }
    bool skips_transform(unsigned component) const { return coded >> (4 + component) & 1; }
    void set_transform_skip(unsigned component) { coded |= 1 << (4 + component); }
};

// The motion of one grid unit: half a minimum coding block wide and high, in raster order inside the CTB.
struct mv_field {
    int16_t x[2], y[2]; // by list, in quarter luma samples; 0 where the list is not used
    int16_t ref_idx[2]; // -1: list not used; both -1: not inter

    bool available() const { return ref_idx[0] >= 0 || ref_idx[1] >= 0; }
    bool operator==(const mv_field& other) const { return std::memcmp(this, &other, sizeof other) == 0; }
};
inline constexpr mv_field no_motion{{}, {}, {-1, -1}};

// Fills `rows` runs of `count` records above. Compilers store structures piece by piece; four of these, as
// words, are whole vector registers.
template <class Record>
void fill_records(Record* first, size_t count, const Record& record, size_t rows = 1, size_t stride = 0) {
    using words = std::array<uint32_t, sizeof(Record) / 4>;
    std::array<words, 4> four;
    four.fill(std::bit_cast<words>(record));
    for (; rows; --rows, first += stride) {
        Record* at = first;
        for (size_t left = count; left >= 4; left -= 4, at += 4) std::memcpy(at, &four, sizeof four);
        for (; at != first + count; ++at) std::memcpy(at, &four, sizeof(Record));
    }
}

struct sao_ctb_params {
    sao_params component[3];
};

// Everything kept for one CTB, besides the lines of `ctu_storage_layout::delta_line`.
struct ctu_data_record {
    cu_record* units;
    block_info* blocks;
    mv_field* motion;
    sao_ctb_params* sao;
};

// Where the record of each CTB lies, and what lies where in it: `record_size` bytes for each, in raster
// order, from a 64-byte boundary on, zeroed before their first use.
class ctu_storage_layout {
public:
    struct geometry {
        uint8_t ctb_log2, min_cb_log2, min_tb_log2;
        bool deep_luma, deep_chroma; // planes of more than 8 bits
        bool sao;                    // sample_adaptive_offset_enabled_flag
        bool operator==(const geometry&) const = default;
    };

    ctu_storage_layout() = default;
    explicit ctu_storage_layout(const geometry& g);

    size_t record_size() const { return record_size_; }
    unsigned units() const { return units_; }   // minimum coding blocks in a CTB
    unsigned blocks() const { return blocks_; } // minimum transform blocks in a CTB
    unsigned motion_units() const { return 4 * units_; }

    // From now on, a CTB takes the place of one that lies more than `kept` CTBs before it. Returns the number
    // of places.
    uint32_t share_places(uint32_t kept) {
        place_mask_ = std::bit_ceil(kept + 1) - 1;
        return place_mask_ + 1;
    }

    ctu_data_record record(std::byte* storage, uint32_t ctb_address) const {
        std::byte* const base = storage + record_size_ * (ctb_address & place_mask_);
        return {reinterpret_cast<cu_record*>(base), reinterpret_cast<block_info*>(base + blocks_at_),
                reinterpret_cast<mv_field*>(base + motion_at_),
                reinterpret_cast<sao_ctb_params*>(base + sao_at_)};
    }

    // Deferred SAO deltas: four lines for each plane that walks of neighbouring CTUs hand to each other. A
    // cell is 8 bits wide for planes of 8 bits and 16 bits wide for deeper ones. Returns the cell of column
    // or row -8. There is one more before it, and behind those of the CTB there are four for its corner.
    enum deferred : unsigned { first_row, last_column, last_row, first_column };
    std::byte* delta_line(const ctu_data_record& ctb, unsigned component, deferred line) const {
        return reinterpret_cast<std::byte*>(ctb.units) + lines_at_[component] + line * line_size_[component] +
               cell_[component];
    }

private:
    unsigned units_ = 0, blocks_ = 0;
    // Offsets in a record; units come first.
    size_t motion_at_ = 0, sao_at_ = 0, lines_at_[3] = {}, blocks_at_ = 0;
    size_t line_size_[3] = {}, cell_[3] = {}; // bytes of a line, and of a cell
    size_t record_size_ = 0;
    uint32_t place_mask_ = UINT32_MAX;
};

} // namespace dec_hevc_core
