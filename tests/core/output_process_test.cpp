// When pictures go to the host, against the output order DPB operation of H.265 (C.5.2), step by step. The
// order alone would not tell: it is the same however late they come.
#include "core_host.hpp"

#include <gtest/gtest.h>

#include <deque>

using namespace dec_hevc_core;

namespace {

struct coded_picture {
    int poc;
    bool idr, no_output_of_prior_pics, output;
    std::vector<int> references; // POCs that its reference picture set keeps
};

struct output_limits {
    int max_dec_pic_buffering, max_num_reorder, max_latency; // SpsMaxLatencyPictures, 0: no limit
};

class plain_dpb {
public:
    explicit plain_dpb(const output_limits& limits) : limits_(limits) {}

    // C.5.2.2, with the first slice of the picture.
    void begin(const coded_picture& next) {
        for (picture& p : pictures_)
            p.reference = !next.idr && std::ranges::find(next.references, p.poc) != next.references.end();
        if (next.idr) {
            if (!next.no_output_of_prior_pics)
                while (waiting()) bump();
            pictures_.clear();
            return;
        }
        remove_unused();
        while (waiting() && (is_due() || int(pictures_.size()) >= limits_.max_dec_pic_buffering)) bump();
    }

    // C.5.2.3, when it has been decoded.
    void end(const coded_picture& current) {
        if (current.output)
            for (picture& p : pictures_) p.latency += p.waits && p.poc > current.poc;
        pictures_.push_back({current.poc, true, current.output, 0});
        while (is_due()) bump();
    }

    std::deque<int> output;

private:
    struct picture {
        int poc;
        bool reference, waits;
        int latency;
    };

    long waiting() const { return std::ranges::count_if(pictures_, &picture::waits); }
    bool is_due() const {
        return waiting() > limits_.max_num_reorder ||
               std::ranges::any_of(pictures_, [this](const picture& p) {
                   return limits_.max_latency && p.waits && p.latency >= limits_.max_latency;
               });
    }
    void bump() { // C.5.2.4
        picture* first = nullptr;
        for (picture& p : pictures_)
            if (p.waits && (!first || p.poc < first->poc)) first = &p;
        output.push_back(first->poc);
        first->waits = false;
        remove_unused();
    }
    void remove_unused() {
        std::erase_if(pictures_, [](const picture& p) { return !p.reference && !p.waits; });
    }

    const output_limits limits_;
    std::vector<picture> pictures_;
};

stream_bytes slice(const coded_picture& picture, bool cra = false) {
    bit_writer w;
    w.u(1, 1); // first_slice_segment_in_pic_flag
    if (picture.idr || cra) w.u(1, picture.no_output_of_prior_pics);
    w.ue(0); // slice_pic_parameter_set_id
    w.ue(2); // I slice
    w.u(1, picture.output);
    if (!picture.idr) {
        w.u(8, uint8_t(picture.poc));
        w.u(1, 0); // short_term_ref_pic_set_sps_flag
        std::vector<int> before, after;
        for (const int poc : picture.references) (poc < picture.poc ? before : after).push_back(poc);
        std::ranges::sort(before, std::greater());
        std::ranges::sort(after);
        w.ue(before.size());
        w.ue(after.size());
        for (const auto* part : {&before, &after})
            for (int last = picture.poc; const int poc : *part) {
                w.ue(uint64_t(std::abs(poc - last) - 1));
                w.u(1, 1); // used_by_curr_pic_flag
                last = poc;
            }
        w.u(1, 0); // slice_temporal_mvp_enabled_flag
    }
    w.u(2, 0); // no SAO
    w.se(0);   // slice_qp_delta
    stream_bytes bytes = w.finish();
    bytes.push_back(0x80);
    return bytes;
}

TEST(output_process, follows_the_standard_step_by_step) {
    std::minstd_rand random;
    const auto pick = [&random](int from, int to) { return from + int(random() % unsigned(to - from + 1)); };
    for (int run = 0; run < 100; ++run) {
        const int reorder = pick(0, 4), increase = pick(0, 4);
        const output_limits limits{pick(reorder + 1, 6), reorder, increase ? reorder + increase - 1 : 0};
        core_host host({.threading_mode = 0, .output_by_poc = 1});
        push_sets(host,
                  {{"sps_max_dec_pic_buffering_minus1", limits.max_dec_pic_buffering - 1},
                   {"sps_max_num_reorder_pics", reorder},
                   {"sps_max_latency_increase_plus1", increase}},
                  {{"output_flag_present_flag", 1}});

        plain_dpb dpb(limits);
        std::vector<int> expected, kept, used; // POCs; used in this sequence
        coded_picture last{};
        for (int n = 0, base = 0; n < 40; ++n) {
            coded_picture next{0, n == 0 || pick(0, 12) == 0, pick(0, 1) == 1, pick(0, 5) > 0, {}};
            if (next.idr) {
                base = 0;
                kept.clear();
                used.clear();
            } else {
                do next.poc = std::max(base + pick(-3, 4), 1);
                while (std::ranges::find(used, next.poc) != used.end());
                base = std::max(base, next.poc);
                for (const int poc : kept)
                    if (pick(0, 3) && int(next.references.size()) < limits.max_dec_pic_buffering - 1)
                        next.references.push_back(poc);
            }
            push_unit(host, next.idr ? 19 : 1, slice(next));
            // The unit before has been complete since this one's start code. One picture goes to the host
            // when another one begins, and others until a single one waits.
            EXPECT_EQ(host.pocs, expected) << "run " << run << ", picture " << n;
            const auto put_out = [&](size_t waiting) {
                for (; dpb.output.size() > waiting; dpb.output.pop_front())
                    expected.push_back(dpb.output.front());
            };
            put_out(0);
            if (n > 0) dpb.end(last);
            dpb.begin(next);
            put_out(1);
            kept = next.references;
            kept.push_back(next.poc);
            used.push_back(next.poc);
            last = next;
        }
        if (HasFailure()) return;
    }
}

// The RASL picture of a CRA picture that begins the stream refers to nothing and is left out. The others come
// out as if it had never been there.
TEST(output_process, takes_no_notice_of_rasl_pictures_left_out) {
    core_host host({.threading_mode = 0, .output_by_poc = 1});
    push_sets(host, {{"sps_max_dec_pic_buffering_minus1", 3}, {"sps_max_num_reorder_pics", 1}},
              {{"output_flag_present_flag", 1}});
    push_unit(host, 21, slice({5, false, false, true, {}}, true));
    push_unit(host, 7, slice({3, false, false, true, {5}}));
    push_unit(host, 9, slice({2, false, false, true, {1, 5}}));
    push_unit(host, 7, slice({4, false, false, true, {5}}));
    host.finish();
    EXPECT_EQ(host.pocs, (std::vector{3, 4, 5}));
}

} // namespace
