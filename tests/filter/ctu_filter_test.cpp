// The walk that filters CTU by CTU, in place, against plain H.265: deblock the whole picture, then copy it
// and apply SAO to the whole picture.

#include "core/ctu_progress.hpp"
#include "dsp/install_kernels.hpp"
#include "filter/ctu_filter.hpp"
#include "syntax/block_scans.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

using namespace hevc::decoder::Filter;
using namespace dec_hevc_core;

namespace {

constexpr int margin = 80;

struct plane {
    int width, height, depth;
    std::vector<uint16_t> samples; // with margins

    int stride() const { return width + 2 * margin; }
    uint16_t& at(int x, int y) { return samples[(y + margin) * stride() + x + margin]; }
};

// A picture of random coding units, slices, tiles and samples.
class random_picture {
public:
    explicit random_picture(unsigned seed) : random_(seed) {
        ctb_log2_ = pick(4, 6);
        const int ctb = 1 << ctb_log2_;
        width_ = 8 * pick(1, (ctb_log2_ == 6 ? 3 : 5) * ctb / 8);
        height_ = 8 * pick(1, (ctb_log2_ == 6 ? 3 : 5) * ctb / 8);
        view.columns = uint16_t((width_ + ctb - 1) / ctb);
        view.rows = uint16_t((height_ + ctb - 1) / ctb);
        view.ctb_log2 = uint8_t(ctb_log2_);
        view.min_cb_log2 = 3;
        view.min_tb_log2 = 2;
        view.cb_qp_offset = int8_t(pick(-12, 12));
        view.cr_qp_offset = int8_t(pick(-12, 12));
        const int luma_depth = chance(2) ? 8 : pick(9, 14),
                  chroma_depth = chance(2) ? luma_depth : pick(8, 14);
        for (int c = 0; c < 3; ++c) {
            planes[c] = {width_ >> (c > 0), height_ >> (c > 0), c ? chroma_depth : luma_depth, {}};
            planes[c].samples.resize(planes[c].stride() * (planes[c].height + 2 * margin));
            fill(planes[c]);
        }
        divide();
        code();
    }

    int pick(int from, int to) { return std::uniform_int_distribution<int>(from, to)(random_); }
    bool chance(int n) { return pick(1, n) == 1; }

    unsigned ctb_of(int x, int y) const { return (y >> ctb_log2_) * view.columns + (x >> ctb_log2_); }
    ctu_data_record record(int x, int y) { return view.record(ctb_of(x, y)); }
    unsigned z(int x, int y, int log2) const {
        const int mask = (1 << ctb_log2_) - 1;
        return dec_hevc_core::z_index((x & mask) >> log2, (y & mask) >> log2);
    }
    const cu_record& unit(int x, int y) { return record(x, y).units[z(x, y, 3)]; }
    const block_info& block(int x, int y) { return record(x, y).blocks[z(x, y, 2)]; }
    const mv_field& motion(int x, int y) {
        const int mask = (1 << ctb_log2_) - 1;
        return record(x, y).motion[((y & mask) >> 2 << (ctb_log2_ - 2)) + ((x & mask) >> 2)];
    }
    const filter_slice& slice(int x, int y) { return slices[slice_of[ctb_of(x, y)]]; }

    filter_picture view{};
    plane planes[3];
    std::vector<uint8_t> transform_edge[2], prediction_edge[2]; // [0 vertical] at (x, y) / 4
    std::vector<filter_slice> slices;
    std::vector<uint16_t> slice_of, tile_of, region_of;
    std::vector<uint32_t> order, scan;
    int width_, height_, ctb_log2_;

private:
    void fill(plane& p) {
        const int noise = 1 << pick(1, p.depth), base = pick(0, (1 << p.depth) - 1);
        for (int y = 0; y < p.height; ++y)
            for (int x = 0; x < p.width; ++x)
                p.at(x, y) = uint16_t(std::clamp(base + (x / 8 * 3 + y / 8 * 5) % 11 * (1 << (p.depth - 8)) +
                                                     pick(-noise, noise) / 4,
                                                 0, (1 << p.depth) - 1));
    }

    void divide() {
        const unsigned count = view.columns * view.rows;
        std::vector<int> columns{0}, rows{0};
        if (chance(2)) {
            for (int x = 1; x < view.columns; ++x)
                if (chance(3)) columns.push_back(x);
            for (int y = 1; y < view.rows; ++y)
                if (chance(3)) rows.push_back(y);
        }
        tile_of.resize(count);
        for (size_t r = 0; r < rows.size(); ++r)
            for (size_t c = 0; c < columns.size(); ++c)
                for (int y = rows[r]; y < (r + 1 < rows.size() ? rows[r + 1] : view.rows); ++y)
                    for (int x = columns[c]; x < (c + 1 < columns.size() ? columns[c + 1] : view.columns);
                         ++x) {
                        scan.push_back(y * view.columns + x);
                        tile_of[y * view.columns + x] = uint16_t(r * columns.size() + c);
                    }
        order.resize(count);
        for (unsigned k = 0; k < count; ++k) order[scan[k]] = k;
        const bool several_tiles = columns.size() * rows.size() > 1;
        view.open_tiles = !several_tiles || chance(2);
        view.decoding_order = several_tiles ? order.data() : nullptr;
        view.tile_of = tile_of.data();

        // Slices end anywhere, but each holds whole tiles or lies in one (6.3.1).
        const int rate = pick(0, 2) == 0 ? 0 : pick(1, 12);
        slice_of.resize(count);
        for (unsigned k = 0, first = 0; k < count; ++k) {
            const auto begins_tile = [&](unsigned n) {
                return n == 0 || tile_of[scan[n]] != tile_of[scan[n - 1]];
            };
            const bool may_begin = begins_tile(k) || tile_of[scan[k]] == tile_of[scan[first]],
                       must_begin = k == 0 || (begins_tile(k) && !begins_tile(first));
            if (must_begin || (may_begin && rate && chance(rate))) {
                first = k;
                filter_slice s{!chance(4), chance(2), int8_t(2 * pick(-6, 6)), int8_t(2 * pick(-6, 6)), {}};
                for (auto& list : s.references)
                    for (auto& r : list) r = int16_t(pick(0, 2));
                slices.push_back(s);
            }
            slice_of[scan[k]] = uint16_t(slices.size() - 1);
        }
        view.slice_of = slice_of.data();
        view.slices = slices.data();
        view.several_slices = slices.size() > 1;
        view.deblocking = std::any_of(slices.begin(), slices.end(), [](auto& s) { return s.deblocking; });

        region_of = several_tiles ? tile_of : slice_of;
        view.region_of = region_of.data();
        view.parallel = chance(2) && *std::max_element(region_of.begin(), region_of.end()) > 0;
        view.sao_luma = !chance(5);
        view.sao_chroma = !chance(5);
        view.exempt_blocks = chance(3);
        view.padding = true;
    }

    void mark(std::vector<uint8_t> (&edges)[2], int x, int y, int w, int h) {
        for (int k = 0; k < h; k += 4) edges[0][(y + k) / 4 * (width_ / 4) + x / 4] = 1;
        for (int k = 0; k < w; k += 4) edges[1][y / 4 * (width_ / 4) + (x + k) / 4] = 1;
    }

    void code() {
        layout_ = ctu_storage_layout({view.ctb_log2, 3, 2, planes[0].depth > 8, planes[1].depth > 8, true});
        storage_.resize(layout_.record_size() * view.columns * view.rows + 64);
        view.layout = &layout_;
        view.storage =
            reinterpret_cast<std::byte*>((reinterpret_cast<uintptr_t>(storage_.data()) + 63) / 64 * 64);
        for (int d = 0; d < 2; ++d) {
            transform_edge[d].resize(width_ / 4 * height_ / 4);
            prediction_edge[d].resize(width_ / 4 * height_ / 4);
        }
        const int ctb = 1 << ctb_log2_;
        for (int y = 0; y < height_; y += ctb)
            for (int x = 0; x < width_; x += ctb) {
                coding_tree(x, y, ctb_log2_);
                for (int c = 0; c < 3; ++c) {
                    sao_params& s = record(x, y).sao->component[c];
                    s.type = sao_type((c ? view.sao_chroma : view.sao_luma) ? pick(0, 2) : 0);
                    s.band_position = uint8_t(pick(0, 31));
                    s.edge_class = uint8_t(pick(0, 3));
                    const int shift = planes[c].depth - std::min(planes[c].depth, 10);
                    for (int k = 1; k < 5; ++k)
                        s.offset[k] = int16_t(pick(0, planes[c].depth > 9 ? 31 : 7) * (1 << shift) *
                                              (s.type == sao_edge ? (k < 3 ? 1 : -1) : pick(0, 1) * 2 - 1));
                }
            }
    }

    void coding_tree(int x, int y, int log2) {
        if (x >= width_ || y >= height_) return;
        const int size = 1 << log2;
        if (x + size > width_ || y + size > height_ || (log2 > 3 && chance(2))) {
            for (int k = 0; k < 4; ++k)
                coding_tree(x + (k & 1) * size / 2, y + (k >> 1) * size / 2, log2 - 1);
            return;
        }
        cu_record u{};
        u.depth = uint8_t(ctb_log2_ - log2);
        const bool intra = chance(4), skipped = !intra && chance(3);
        u.flags = (intra ? cu_record::intra : 0u) | (skipped ? cu_record::skipped : 0u);
        if (!intra && !skipped && chance(2)) {
            const int places[] = {size / 2, size / 4, 3 * size / 4};
            (chance(2) ? u.split_x : u.split_y) = uint8_t(places[log2 > 3 ? pick(0, 2) : 0]);
        }
        for (int v = 0; v < size; v += 8)
            for (int h = 0; h < size; h += 8) record(x, y).units[z(x + h, y + v, 3)] = u;
        mark(transform_edge, x, y, size, size);
        mark(prediction_edge, x, y, size, size);
        if (u.split_x) mark_line(prediction_edge[0], x + u.split_x, y, 0, size);
        if (u.split_y) mark_line(prediction_edge[1], x, y + u.split_y, size, 0);

        for (int part = 0; part < 2; ++part) {
            mv_field m{{0, 0}, {0, 0}, {-1, -1}};
            if (!intra) {
                const int lists = pick(1, 3);
                for (int l = 0; l < 2; ++l)
                    if (lists >> l & 1) {
                        m.ref_idx[l] = int16_t(pick(0, 3));
                        m.x[l] = int16_t(pick(-4, 4));
                        m.y[l] = int16_t(pick(-2, 2));
                    }
            }
            const int from_x = part ? u.split_x : 0, from_y = part ? u.split_y : 0;
            for (int v = from_y; v < size; v += 4)
                for (int h = from_x; h < size; h += 4) const_cast<mv_field&>(motion(x + h, y + v)) = m;
        }
        const int8_t qp = int8_t(pick(20, 51));
        const bool exempt = view.exempt_blocks && chance(3);
        transform_tree(x, y, log2, qp, exempt, skipped, u.depth);
    }
    void mark_line(std::vector<uint8_t>& edges, int x, int y, int w, int h) {
        for (int k = 0; k < std::max(w, h); k += 4)
            edges[(y + (h ? k : 0)) / 4 * (width_ / 4) + (x + (w ? k : 0)) / 4] = 1;
    }
    void transform_tree(int x, int y, int log2, int8_t qp, bool exempt, bool skipped, uint8_t depth) {
        const int size = 1 << log2;
        if (!skipped && log2 > 2 && (log2 > 5 || chance(3))) {
            for (int k = 0; k < 4; ++k)
                transform_tree(x + (k & 1) * size / 2, y + (k >> 1) * size / 2, log2 - 1, qp, exempt, skipped,
                               uint8_t(depth + 1));
            return;
        }
        mark(transform_edge, x, y, size, size);
        const block_info b{depth, uint8_t(!skipped && chance(2)), exempt, qp};
        for (int v = 0; v < size; v += 4)
            for (int h = 0; h < size; h += 4) record(x, y).blocks[z(x + h, y + v, 2)] = b;
    }

    std::mt19937 random_;
    ctu_storage_layout layout_;
    std::vector<std::byte> storage_;
};

// ---- Plain H.265 ----

constexpr int tc_table[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                              1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                              4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};
int beta_of(int q) { return q < 16 ? 0 : q < 29 ? q - 10 : 2 * q - 38; }
int chroma_qp(int i) {
    static constexpr int t[] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
    return i < 30 ? i : i < 44 ? t[i - 30] : i - 6;
}

class plain_filter {
public:
    explicit plain_filter(random_picture& p) : p_(p) {}

    void run() {
        for (int direction = 0; direction < 2; ++direction)
            for (int y = 0; y < p_.height_; y += 4)
                for (int x = 0; x < p_.width_; x += 4)
                    if ((direction ? y : x) % 8 == 0 && (direction ? y : x) > 0) edge(x, y, direction);
        for (int c = 0; c < 3; ++c) sao(c);
    }

private:
    // Between two luma samples. Slices are numbered in decoding order, and the later one decides.
    bool may_cross(int x, int y, int other_x, int other_y) const {
        const unsigned a = p_.ctb_of(x, y), b = p_.ctb_of(other_x, other_y);
        if (p_.tile_of[a] != p_.tile_of[b] && !p_.view.open_tiles) return false;
        return p_.slice_of[a] == p_.slice_of[b] || p_.slices[std::max(p_.slice_of[a], p_.slice_of[b])].across;
    }

    int strength(int x, int y, int px, int py, int direction) {
        const size_t at = y / 4 * (p_.width_ / 4) + x / 4;
        const bool transform = p_.transform_edge[direction][at],
                   prediction = p_.prediction_edge[direction][at];
        if (!transform && !prediction) return 0;
        if (p_.unit(x, y).is(cu_record::intra) || p_.unit(px, py).is(cu_record::intra)) return 2;
        if (transform && ((p_.block(x, y).coded | p_.block(px, py).coded) & 1)) return 1;
        if (!prediction) return 0;
        struct vector {
            int picture, x, y;
        };
        const auto vectors = [&](int x, int y) {
            std::vector<vector> v;
            const mv_field& m = p_.motion(x, y);
            for (int l = 0; l < 2; ++l)
                if (m.ref_idx[l] >= 0)
                    v.push_back({p_.slice(x, y).references[l][m.ref_idx[l]], m.x[l], m.y[l]});
            return v;
        };
        std::vector<vector> a = vectors(x, y), b = vectors(px, py);
        if (a.size() != b.size()) return 1;
        // Equal if some way to pair the vectors matches pictures and stays below 4 quarter samples.
        const auto match = [](const vector& u, const vector& v) {
            return u.picture == v.picture && std::abs(u.x - v.x) < 4 && std::abs(u.y - v.y) < 4;
        };
        if (a.size() == 1) return !match(a[0], b[0]);
        return !((match(a[0], b[0]) && match(a[1], b[1])) || (match(a[0], b[1]) && match(a[1], b[0])));
    }

    void edge(int x, int y, int direction) {
        const int px = x - !direction, py = y - direction;
        if (!p_.slice(x, y).deblocking || !may_cross(x, y, px, py)) return;
        const int bs = strength(x, y, px, py, direction);
        if (bs == 0) return;
        const int qp = (p_.block(x, y).qp + p_.block(px, py).qp + 1) >> 1;
        const filter_slice& s = p_.slice(x, y);
        const auto tc = [&](int q) { return tc_table[std::clamp(q + 2 * (bs - 1) + s.tc_offset, 0, 53)]; };
        const bool keep_p = p_.block(px, py).filter_exempt, keep_q = p_.block(x, y).filter_exempt;
        luma(x, y, direction, tc(qp), beta_of(std::clamp(qp + s.beta_offset, 0, 51)), keep_p, keep_q);
        // 4 luma samples are 2 chroma samples here; the edge lies on the chroma planes' own 8x8 grid.
        if (bs == 2 && (direction ? y : x) % 16 == 0)
            for (int c = 1; c < 3; ++c)
                chroma(c, x / 2, y / 2, direction,
                       tc(chroma_qp(qp + (c == 1 ? p_.view.cb_qp_offset : p_.view.cr_qp_offset))), keep_p,
                       keep_q);
    }

    void luma(int x, int y, int direction, int tc, int beta, bool keep_p, bool keep_q) {
        plane& pl = p_.planes[0];
        tc <<= pl.depth - 8;
        beta <<= pl.depth - 8;
        const auto s = [&](int line, int i) -> uint16_t& {
            return direction ? pl.at(x + line, y + i) : pl.at(x + i, y + line);
        };
        const auto curve = [&](int l, int i) { return std::abs(s(l, i - 1) - 2 * s(l, i) + s(l, i + 1)); };
        const int p0 = curve(0, -2), q0 = curve(0, 1), p3 = curve(3, -2), q3 = curve(3, 1);
        if (p0 + q0 + p3 + q3 >= beta) return;
        const auto strong = [&](int l, int d) {
            return 2 * d < beta >> 2 &&
                   std::abs(s(l, -4) - s(l, -1)) + std::abs(s(l, 0) - s(l, 3)) < beta >> 3 &&
                   std::abs(s(l, -1) - s(l, 0)) < (5 * tc + 1) >> 1;
        };
        const bool is_strong = strong(0, p0 + q0) && strong(3, p3 + q3);
        const int limit = (beta + (beta >> 1)) >> 3, max = (1 << pl.depth) - 1;
        for (int l = 0; l < 4; ++l) {
            int o[8], n[8];
            for (int i = 0; i < 8; ++i) n[i] = o[i] = s(l, i - 4);
            const int *p = o + 3, *q = o + 4; // p[-i], q[i]
            if (is_strong) {
                n[3] = std::clamp((p[-2] + 2 * p[-1] + 2 * p[0] + 2 * q[0] + q[1] + 4) >> 3, p[0] - 2 * tc,
                                  p[0] + 2 * tc);
                n[2] = std::clamp((p[-2] + p[-1] + p[0] + q[0] + 2) >> 2, p[-1] - 2 * tc, p[-1] + 2 * tc);
                n[1] = std::clamp((2 * p[-3] + 3 * p[-2] + p[-1] + p[0] + q[0] + 4) >> 3, p[-2] - 2 * tc,
                                  p[-2] + 2 * tc);
                n[4] = std::clamp((p[-1] + 2 * p[0] + 2 * q[0] + 2 * q[1] + q[2] + 4) >> 3, q[0] - 2 * tc,
                                  q[0] + 2 * tc);
                n[5] = std::clamp((p[0] + q[0] + q[1] + q[2] + 2) >> 2, q[1] - 2 * tc, q[1] + 2 * tc);
                n[6] = std::clamp((p[0] + q[0] + q[1] + 3 * q[2] + 2 * q[3] + 4) >> 3, q[2] - 2 * tc,
                                  q[2] + 2 * tc);
            } else {
                int d = (9 * (q[0] - p[0]) - 3 * (q[1] - p[-1]) + 8) >> 4;
                if (std::abs(d) >= 10 * tc) continue;
                d = std::clamp(d, -tc, tc);
                n[3] = std::clamp(p[0] + d, 0, max);
                n[4] = std::clamp(q[0] - d, 0, max);
                if (p0 + p3 < limit)
                    n[2] = std::clamp(
                        p[-1] + std::clamp((((p[-2] + p[0] + 1) >> 1) - p[-1] + d) >> 1, -(tc >> 1), tc >> 1),
                        0, max);
                if (q0 + q3 < limit)
                    n[5] = std::clamp(
                        q[1] + std::clamp((((q[2] + q[0] + 1) >> 1) - q[1] - d) >> 1, -(tc >> 1), tc >> 1), 0,
                        max);
            }
            for (int i = 0; i < 8; ++i)
                if (!(i < 4 ? keep_p : keep_q)) s(l, i - 4) = uint16_t(n[i]);
        }
    }

    void chroma(int c, int x, int y, int direction, int tc, bool keep_p, bool keep_q) {
        plane& pl = p_.planes[c];
        tc <<= pl.depth - 8;
        for (int l = 0; l < 2; ++l) {
            const auto s = [&](int i) -> uint16_t& {
                return direction ? pl.at(x + l, y + i) : pl.at(x + i, y + l);
            };
            const int d = std::clamp((((s(0) - s(-1)) * 4) + s(-2) - s(1) + 4) >> 3, -tc, tc),
                      max = (1 << pl.depth) - 1;
            const int p0 = s(-1) + d, q0 = s(0) - d;
            if (!keep_p) s(-1) = uint16_t(std::clamp(p0, 0, max));
            if (!keep_q) s(0) = uint16_t(std::clamp(q0, 0, max));
        }
    }

    void sao(int c) {
        plane &pl = p_.planes[c], before = pl;
        const int shift = c > 0, max = (1 << pl.depth) - 1;
        for (int y = 0; y < pl.height; ++y)
            for (int x = 0; x < pl.width; ++x) {
                const int lx = x << shift, ly = y << shift;
                const sao_params& s = p_.record(lx, ly).sao->component[c];
                if (s.type == sao_off || (p_.view.exempt_blocks && p_.block(lx, ly).filter_exempt)) continue;
                int offset = 0;
                if (s.type == sao_band) {
                    const int k = ((before.at(x, y) >> (pl.depth - 5)) - s.band_position) & 31;
                    if (k < 4) offset = s.offset[k + 1];
                } else {
                    static constexpr int step[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
                    int sum = 2;
                    bool usable = true;
                    for (int side : {-1, 1}) {
                        const int nx = x + side * step[s.edge_class][0],
                                  ny = y + side * step[s.edge_class][1];
                        usable = usable && nx >= 0 && ny >= 0 && nx < pl.width && ny < pl.height &&
                                 may_cross(lx, ly, nx << shift, ny << shift);
                        if (usable)
                            sum +=
                                (before.at(x, y) > before.at(nx, ny)) - (before.at(x, y) < before.at(nx, ny));
                    }
                    static constexpr int index[5] = {1, 2, 0, 3, 4};
                    if (usable) offset = s.offset[index[sum]];
                }
                pl.at(x, y) = uint16_t(std::clamp(before.at(x, y) + offset, 0, max));
            }
    }

    random_picture& p_;
};

// ---- The walk ----

// The decoder's own planes: one byte for each sample of 8 bits.
struct packed_plane {
    std::vector<std::byte> bytes;
    picture_plane view;

    explicit packed_plane(plane& p)
        : bytes(p.samples.size() * (p.depth > 8 ? 2 : 1)), view{nullptr,    p.stride(), p.width, p.height,
                                                                margin - 8, margin - 8, p.depth} {
        view.origin = bytes.data() + (margin * p.stride() + margin) * view.sample_size();
        for (int y = 0; y < p.height; ++y)
            for (int x = 0; x < p.width; ++x) set(x, y, p.at(x, y));
    }
    void set(int x, int y, uint16_t v) {
        std::byte* s = view.origin + (y * view.stride + x) * ptrdiff_t(view.sample_size());
        view.depth > 8 ? void(*reinterpret_cast<uint16_t*>(s) = v) : void(*s = static_cast<std::byte>(v));
    }
    int get(int x, int y) const {
        const std::byte* s = view.origin + (y * view.stride + x) * ptrdiff_t(view.sample_size());
        return view.depth > 8 ? *reinterpret_cast<const uint16_t*>(s) : int(*s);
    }
};

// What a later picture may read while this one is still being filtered.
struct early_sample {
    int plane, x, y, value;
};

// Filters the CTUs in some order that parallel tasks could take: regions side by side, each in its own order,
// the finishing pass of a CTU as soon as the CTUs around it allow. Returns some samples that were read as
// soon as they could be.
std::vector<early_sample> filter_in_random_legal_order(random_picture& p,
                                                       const std::vector<packed_plane>& planes) {
    const unsigned count = p.view.columns * p.view.rows,
                   regions = p.region_of.empty()
                                 ? 1
                                 : 1 + *std::max_element(p.region_of.begin(), p.region_of.end());
    std::vector<std::unique_ptr<BaseCtuFilter>> filters;
    for (unsigned k = 0; k < regions; ++k) {
        filters.push_back(make_ctu_filter({}, p.planes[0].depth, p.planes[1].depth));
        filters.back()->begin_picture(p.view);
    }
    std::vector<std::vector<uint32_t>> first(regions), finishing(regions);
    for (unsigned k = 0; k < count; ++k)
        first[p.view.parallel ? p.region_of[p.scan[k]] : 0].push_back(p.scan[k]);
    std::vector<int> state(count);
    for (unsigned r = 0; r < regions; ++r)
        for (uint32_t a : first[r])
            if (p.view.parallel && filters[r]->needs_finishing(a)) finishing[r].push_back(a);

    const auto ready = [&](uint32_t a) {
        const int x = int(a % p.view.columns), y = int(a / p.view.columns);
        for (int v = std::max(y - 1, 0); v <= std::min(y + 1, p.view.rows - 1); ++v)
            for (int h = std::max(x - 1, 0); h <= std::min(x + 1, p.view.columns - 1); ++h) {
                const uint32_t b = v * p.view.columns + h;
                if (state[b] < (p.order[b] < p.order[a] ? 4 : 3)) return false;
            }
        return true;
    };
    std::vector<early_sample> samples;
    const auto read_early = [&] {
        const int c = p.pick(0, 2), ctb_log2 = p.ctb_log2_ - (c > 0);
        const picture_plane& plane = planes[c].view;
        const int x = p.pick(0, plane.width - 1), y = p.pick(0, plane.height - 1);
        const int right = std::min((x + filter_lag) >> ctb_log2, p.view.columns - 1);
        const int below = std::min((y + filter_lag) >> ctb_log2, p.view.rows - 1);
        for (int row = y >> ctb_log2; row <= below; ++row)
            for (int column = x >> ctb_log2; column <= right; ++column)
                if (state[row * p.view.columns + column] < 4) return;
        samples.push_back({c, x, y, planes[c].get(x, y)});
    };
    for (size_t left = 1; left;) {
        for (int n = 0; n < 20; ++n) read_early();
        left = 0;
        for (unsigned r = 0; r < regions; ++r) left += first[r].size() + finishing[r].size();
        const unsigned r = unsigned(p.pick(0, int(regions) - 1));
        if (!first[r].empty() && p.chance(2)) {
            const uint32_t a = first[r].front();
            first[r].erase(first[r].begin());
            filters[r]->filter_ctu(a);
            state[a] = p.view.parallel && filters[r]->needs_finishing(a) ? 3 : 4;
        } else if (!finishing[r].empty() && state[finishing[r].front()] == 3 && ready(finishing[r].front())) {
            const uint32_t a = finishing[r].front();
            finishing[r].erase(finishing[r].begin());
            filters[r]->finish_ctu(a);
            state[a] = 4;
        }
    }
    return samples;
}

TEST(CtuFilter, EqualsFilteringWholePicturesOneAfterTheOther) {
    for (unsigned seed = 0; seed < 2000; ++seed) {
        if (seed == 1000) install_kernels(); // until here, the portable ones filter
        random_picture p(seed);
        std::vector<packed_plane> planes;
        planes.reserve(3);
        for (int c = 0; c < 3; ++c) {
            planes.emplace_back(p.planes[c]);
            p.view.planes[c] = planes[c].view;
        }
        const auto early_samples = filter_in_random_legal_order(p, planes);
        plain_filter(p).run();

        for (const early_sample& s : early_samples)
            ASSERT_EQ(s.value, p.planes[s.plane].at(s.x, s.y))
                << "seed " << seed << ", plane " << s.plane << " at " << s.x << ", " << s.y << ", too early";
        for (int c = 0; c < 3; ++c) {
            const int m = planes[c].view.margin_x, w = p.planes[c].width, h = p.planes[c].height;
            for (int y = -m; y < h + m; ++y)
                for (int x = -m; x < w + m; ++x)
                    ASSERT_EQ(planes[c].get(x, y),
                              p.planes[c].at(std::clamp(x, 0, w - 1), std::clamp(y, 0, h - 1)))
                        << "seed " << seed << ", plane " << c << " at " << x << ", " << y << " of " << w
                        << " x " << h << ", CTB " << (1 << p.ctb_log2_)
                        << (p.view.parallel ? ", parallel" : "") << (p.view.several_slices ? ", slices" : "")
                        << (p.view.decoding_order ? p.view.open_tiles ? ", open tiles" : ", closed tiles"
                                                  : "");
        }
    }
}

} // namespace
