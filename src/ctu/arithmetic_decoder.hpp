// The binary arithmetic decoder of H.265 (9.3.4.3).
#pragma once

#include "ctu/arithmetic_tables.hpp"

#include <cstdint>
#include <cstring>
#include <span>

namespace dec_hevc_core {

// ivlOffset is not shifted bit by bit: it stays in front of the bits that have been read ahead, and
// ivlCurrRange is scaled up to it. Loops that decode many bins work on a copy of the whole object, which then
// lives in registers, and store it back.
class arithmetic_decoder {
public:
    // So many bypass bins can always be taken at once.
    static constexpr int window = 21;

    // 9.3.2.5. Past the end of the data follow zeros. Throws a bitstream_error when the first 9 bits are not
    // allowed.
    void start(std::span<const uint8_t> data);

    // context: pStateIdx x 2 + valMps.
    [[gnu::always_inline]] bool decode_decision(uint8_t& context) {
        const uint64_t state = context_states[context];
        const bool more_probable = context & 1;
        const uint32_t lps = uint8_t(state >> (range_ >> 3 & 24)), mps = range_ - lps;
        const uint64_t scaled = uint64_t{mps} << ahead_;
        if (offset_ < scaled) {
            context = uint8_t(state >> 32);
            renormalise(mps, int(mps >> 8) ^ 1);
            return more_probable;
        }
        offset_ -= scaled;
        context = uint8_t(state >> 40);
        renormalise(lps, int(state >> 48 >> (range_ >> 4 & 12) & 15));
        return !more_probable;
    }

    // The same without a branch on the bin: faster where nobody can predict it. state: the entry of the
    // context in context_states, which goes from bin to bin with it.
    [[gnu::always_inline]] bool decode_uncertain_decision(uint8_t& context, uint64_t& state) {
        const uint32_t lps = uint8_t(state >> (range_ >> 3 & 24)), mps = range_ - lps;
        const uint64_t scaled = uint64_t{mps} << ahead_;
        const uint32_t lps_shift = state >> 48 >> (range_ >> 4 & 12) & 15;
        const uint32_t next_after_lps = uint8_t(state >> 40);
        // As if the bin was the more probable one. Then all is exchanged at once: compilers would rather
        // branch, or take three times as long to make a mask of the comparison.
        uint32_t next = uint8_t(state >> 32), shift = mps >> 8 ^ 1, range = mps & 256 ? mps : 2 * mps;
        uint64_t next_state = context_states[next], offset = offset_;
        bool less_probable;
        asm("sub %[scaled], %[offset]\n\t"
            "cmovb %[old_offset], %[offset]\n\t"
            "cmovae %[lps_range], %[range]\n\t"
            "cmovae %[lps_shift], %[shift]\n\t"
            "cmovae %[lps_next], %[next]\n\t"
            "cmovae %[lps_state], %[state]"
            : "=@ccae"(less_probable), [offset] "+&r"(offset), [range] "+&r"(range), [shift] "+&r"(shift),
              [next] "+&r"(next), [state] "+&r"(next_state)
            : [scaled] "r"(scaled), [old_offset] "r"(offset_), [lps_range] "rm"(lps << lps_shift),
              [lps_shift] "rm"(lps_shift), [lps_next] "rm"(next_after_lps),
              [lps_state] "rm"(context_states[next_after_lps]));
        const bool bin = (context ^ less_probable) & 1;
        context = uint8_t(next);
        state = next_state;
        offset_ = offset;
        range_ = range;
        ahead_ -= int(shift);
        if (ahead_ < window) refill();
        return bin;
    }

    [[gnu::always_inline]] bool decode_bypass() {
        const uint64_t scaled = uint64_t{range_} << --ahead_;
        const uint64_t bin = offset_ >= scaled;
        offset_ -= scaled & -bin;
        if (ahead_ < window) refill();
        return bin;
    }

    // count: 0 to `window`. First bin most significant.
    [[gnu::always_inline]] uint32_t decode_bypass_bins(int count) {
        const uint64_t seen = peek_bypass();
        skip_bypass(seen, count);
        return uint32_t(first_bins(seen, count));
    }

    // Bypass bins can be looked at without taking them: all `bins_ahead` of them, first bin most significant.
    // The range does not change between them, so they are the quotient of offset and range, which a
    // multiplication finds.
    int bins_ahead() const { return ahead_; }
    [[gnu::always_inline]] uint64_t peek_bypass() const {
        const auto product = static_cast<unsigned __int128>(offset_) * range_reciprocal[range_ - 256];
        return uint64_t(product >> reciprocal_shift) << (64 - ahead_);
    }
    // Takes the first `count` of the bins that peek_bypass() has returned.
    [[gnu::always_inline]] void skip_bypass(uint64_t bins, int count) {
        ahead_ -= count;
        offset_ -= first_bins(bins, count) * range_ << ahead_;
        if (ahead_ < window) refill();
    }
    // count: 0 to 63.
    static uint64_t first_bins(uint64_t bins, int count) { return bins >> 1 >> (63 - count); }

    // Reads on, so that 45 bins or more lie ahead; but not close to the end of the data.
    [[gnu::always_inline]] void read_ahead() {
        if (end_ - next_ < 4) [[unlikely]]
            return;
        uint32_t word;
        std::memcpy(&word, next_, 4);
        const int bytes = (most_ahead - ahead_) / 8;
        next_ += bytes;
        ahead_ += 8 * bytes;
        offset_ = offset_ << 8 * bytes | uint64_t{__builtin_bswap32(word)} >> (32 - 8 * bytes);
    }

    bool decode_terminate() {
        range_ -= 2;
        if (offset_ >= uint64_t{range_} << ahead_) return true;
        renormalise(range_, int(range_ >> 8) ^ 1);
        return false;
    }

    // Have bins been decoded from the zeros behind the data? Sound data never need them.
    bool past_end() const { return 8 * padding_ > ahead_; }

    // After a terminating 1: the data from the next byte boundary on, where PCM samples or another substream
    // start.
    std::span<const uint8_t> rest() const {
        return {next_ - (ahead_ / 8 > padding_ ? ahead_ / 8 - padding_ : 0), end_};
    }

private:
    [[gnu::always_inline]] void renormalise(uint32_t range, int shift) {
        range_ = range << shift;
        ahead_ -= shift;
        if (ahead_ < window) refill();
    }

    [[gnu::always_inline]] void refill() {
        uint32_t word = 0;
        if (end_ - next_ >= 4) [[likely]] {
            std::memcpy(&word, next_, 4);
            next_ += 4;
        } else {
            word = last_word(next_, end_);
            padding_ += 4 - int(end_ - next_);
            next_ = end_;
        }
        offset_ = offset_ << 32 | __builtin_bswap32(word);
        ahead_ += 32;
    }
    // Not a member: a call that could change the object would keep it out of the registers.
    static uint32_t last_word(const uint8_t* next, const uint8_t* end);

    static constexpr int most_ahead = window + 31;

    uint64_t offset_; // ivlOffset and `ahead_` more bits
    uint32_t range_;  // ivlCurrRange
    int ahead_;       // `window` to `most_ahead` between calls
    int padding_;     // bytes of 0 that were read past the end
    const uint8_t *next_, *end_;
};

} // namespace dec_hevc_core
