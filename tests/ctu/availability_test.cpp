// Which samples around a block intra prediction may use, against the availability derivation of H.265
// (6.4.1).

#include "ctu/intra_availability.hpp"
#include "syntax/block_scans.hpp"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace dec_hevc_core;

namespace {

// A picture with random tiles and slices. CTBs are counted in raster scan.
class random_picture {
public:
    explicit random_picture(unsigned seed) : random_(seed) {
        width_ = 8 * pick(1, 5 * ctb() / 8);
        height_ = 8 * pick(1, 5 * ctb() / 8);
        columns_ = (width_ + ctb() - 1) / ctb();
        rows_ = (height_ + ctb() - 1) / ctb();
        const int tile_column = pick(0, columns_), tile_row = pick(0, rows_); // where the second ones begin
        tile_.resize(columns_ * rows_);
        slice_.resize(columns_ * rows_);
        order_.resize(columns_ * rows_);
        for (int tile = 0, order = 0, slice = 0; tile < 4; ++tile)
            for (int ctu = 0; ctu < columns_ * rows_; ++ctu) {
                const int x = ctu % columns_, y = ctu / columns_;
                if ((x >= tile_column) + 2 * (y >= tile_row) != tile) continue;
                tile_[ctu] = tile;
                slice_[ctu] = slice += pick(0, 5) == 0;
                order_[ctu] = order++;
            }
        sps_.CtbSizeY = uint8_t(ctb());
        tile_right_ = tile_column * ctb(), tile_bottom_ = tile_row * ctb();
    }

    int ctus() const { return columns_ * rows_; }

    ctu_context context(int ctu) {
        const int x = ctu % columns_, y = ctu / columns_;
        const auto neighbour = [&](int column, int row) -> ctu_data_record {
            const bool inside = column >= 0 && row >= 0 && column < columns_;
            const int other = inside ? row * columns_ + column : ctu;
            const bool usable = inside && slice_[other] == slice_[ctu] && tile_[other] == tile_[ctu];
            return {usable ? &unit_ : nullptr, nullptr, nullptr, nullptr};
        };
        ctu_context context{};
        context.sps = &sps_;
        context.luma_x = uint16_t(x * ctb());
        context.luma_y = uint16_t(y * ctb());
        const auto end = [](int position, int border, int size) {
            return uint16_t(position < border ? std::min(border, size) : size);
        };
        context.tile_right = end(context.luma_x, tile_right_, width_);
        context.tile_bottom = end(context.luma_y, tile_bottom_, height_);
        context.left = neighbour(x - 1, y);
        context.above_left = neighbour(x - 1, y - 1);
        context.above = neighbour(x, y - 1);
        context.above_right = neighbour(x + 1, y - 1);
        return context;
    }

    // 6.4.1, for minimum transform blocks of 4x4 samples.
    bool available(int x, int y, int neighbour_x, int neighbour_y) const {
        if (neighbour_x < 0 || neighbour_y < 0 || neighbour_x >= width_ || neighbour_y >= height_)
            return false;
        const int own = ctu_at(x, y), other = ctu_at(neighbour_x, neighbour_y);
        return address(neighbour_x, neighbour_y) <= address(x, y) && slice_[own] == slice_[other] &&
               tile_[own] == tile_[other];
    }

    // Calls check(x, y, log2 of the size) for every place of a transform block in a CTU.
    template <class Check> void for_each_block(int ctu, Check check) const {
        const int x0 = ctu % columns_ * ctb(), y0 = ctu / columns_ * ctb();
        for (int log2_size = 2; log2_size <= std::min(ctb_log2_, 5); ++log2_size)
            for (int y = y0; y < std::min(y0 + ctb(), height_); y += 1 << log2_size)
                for (int x = x0; x < std::min(x0 + ctb(), width_); x += 1 << log2_size)
                    if (x + (1 << log2_size) <= width_ && y + (1 << log2_size) <= height_)
                        check(x, y, log2_size);
    }

private:
    int pick(int from, int to) { return std::uniform_int_distribution(from, to)(random_); }
    int ctb() const { return 1 << ctb_log2_; }
    int ctu_at(int x, int y) const { return (y >> ctb_log2_) * columns_ + (x >> ctb_log2_); }
    int address(int x, int y) const { // MinTbAddrZs
        const int inside = ctb() - 1;
        return (order_[ctu_at(x, y)] << 8) + int(z_index((x & inside) >> 2, (y & inside) >> 2));
    }

    std::mt19937 random_;
    const int ctb_log2_ = pick(4, 6);
    int width_, height_, columns_, rows_, tile_right_, tile_bottom_;
    std::vector<int> tile_, slice_, order_;
    sps_t sps_{};
    cu_record unit_{};
};

TEST(intra_availability_test, follows_the_z_scan) {
    for (unsigned seed = 0; seed < 300; ++seed) {
        random_picture p(seed);
        for (int ctu = 0; ctu < p.ctus(); ++ctu) {
            const ctu_context context = p.context(ctu);
            p.for_each_block(ctu, [&](int x, int y, int log2_size) {
                for (unsigned shift = 0; shift < (log2_size > 2 ? 2 : 1); ++shift) {
                    const int unit = intra_availability::unit << shift, units = (2 << log2_size) / unit;
                    uint32_t top = 0, left = 0;
                    for (int i = 0; i < units; ++i) {
                        top |= uint32_t{p.available(x, y, x + i * unit, y - 1)} << i;
                        left |= uint32_t{p.available(x, y, x - 1, y + i * unit)} << i;
                    }
                    const auto found = find_available(context, {x, y, unsigned(log2_size), shift});
                    ASSERT_TRUE(found.top == top && found.left == left &&
                                found.corner == p.available(x, y, x - 1, y - 1))
                        << "seed " << seed << ", " << x << ", " << y << ", size " << (1 << log2_size);
                }
            });
        }
    }
}

} // namespace
