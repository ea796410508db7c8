// How libFuzzer changes streams: whole units, and bits within them, so that most of a stream stays sound.
#include <algorithm>
#include <array>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

namespace {

using bytes = std::vector<uint8_t>;

constexpr std::array<uint8_t, 3> start_code{0, 0, 1};

// Cut before each start code.
std::vector<bytes> split(std::span<const uint8_t> stream) {
    std::vector<bytes> units;
    for (auto at = stream.begin(); at != stream.end();) {
        // Searches from at + 1, or the start code that opens the unit would be found again and the
        // loop would never move on. No unit is empty, and joined they give the whole stream. In 00
        // 00 00 01 the first zero becomes a unit of its own.
        const auto end = std::search(at + 1, stream.end(), start_code.begin(), start_code.end());
        units.emplace_back(at, end);
        at = end;
    }
    return units;
}

// Stops at max_size, within a unit if need be. The units are copies, so `data` may be the stream
// they came from.
size_t join(const std::vector<bytes>& units, uint8_t* data, size_t max_size) {
    size_t size = 0;
    for (const bytes& unit : units) {
        const size_t count = std::min(unit.size(), max_size - size);
        std::copy_n(unit.begin(), count, data + size);
        size += count;
    }
    return size;
}

class unit_mutator {
public:
    unit_mutator(std::span<const uint8_t> stream, unsigned seed) : random_(seed), units_(split(stream)) {}

    void mutate() {
        // An empty input or the erasure of the last unit leaves nothing to choose from, and
        // below() cannot take 0.
        if (units_.empty()) units_.emplace_back(start_code.begin(), start_code.end());
        bytes& unit = any_unit();
        switch (below(10)) {
        case 0:
            std::swap(unit, any_unit());
            break;
        case 1:
            // The copy is made first, since the insertion moves the units and `unit` refers to one
            // of them.
            units_.insert(units_.begin() + below(units_.size()), bytes(unit));
            break;
        case 2:
            units_.erase(units_.begin() + (&unit - units_.data()));
            break;
        case 3:
            // Keeps at least one byte, as the other cases count on units that are not empty.
            unit.resize(below(unit.size()) + 1);
            break;
        case 4:
            insert_action(unit);
            break;
        case 5:
        case 6: // anything libFuzzer thinks of, behind the unit's header
            if (const size_t header = 5, size = unit.size(); size > header) {
                // Makes room to grow: a unit of 20 bytes becomes 36, and LLVMFuzzerMutate gets the
                // 15 bytes behind the header with space for 31.
                unit.resize(size + 16);
                unit.resize(header + LLVMFuzzerMutate(&unit[header], size - header, unit.size() - header));
            }
            break;
        default: // single bits, most of them in slice data
            for (size_t count = below(4) + 1; count; --count) unit[below(unit.size())] ^= 1 << below(8);
        }
    }

    void insert(const std::vector<bytes>& others) {
        // The run stays within `others`: of 5 units with `first` at 3, it takes 1 or 2.
        const size_t first = below(others.size()), count = below(others.size() - first) + 1;
        units_.insert(units_.begin() + below(units_.size() + 1), others.begin() + first,
                      others.begin() + first + count);
    }

    size_t below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random_); }
    const std::vector<bytes>& units() const { return units_; }

private:
    bytes& any_unit() { return units_[below(units_.size())]; }

    void insert_action(bytes& unit) {
        // The limit is a power of two from 1 to 65536, so small values come up often and the
        // largest, 65535, still fits two bytes.
        const size_t value = below(1 << below(17));
        const uint8_t action[]{0, 0, 1, 0xFF, uint8_t(below(256)), uint8_t(value), uint8_t(value >> 8)};
        unit.insert(unit.begin() + (below(2) ? 0 : below(unit.size())), std::begin(action), std::end(action));
    }

    std::mt19937 random_;
    std::vector<bytes> units_;
};

} // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size, unsigned seed) {
    unit_mutator mutator({data, size}, seed);
    for (size_t count = mutator.below(4) + 1; count; --count) mutator.mutate();
    return join(mutator.units(), data, max_size);
}

extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* data, size_t size, const uint8_t* other,
                                            size_t other_size, uint8_t* out, size_t max_size, unsigned seed) {
    unit_mutator mutator({data, size}, seed);
    // An empty stream splits into no units, and insert() needs at least one.
    if (other_size) mutator.insert(split({other, other_size}));
    return join(mutator.units(), out, max_size);
}
