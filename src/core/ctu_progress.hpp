// How far the decoding of one CTU has come.
#pragma once

#include <atomic>
#include <cstdint>

namespace dec_hevc_core {

// Each state includes those before it.
enum class ctu_state : uint32_t {
    waiting = 0,
    parsed = 1,
    filtered = 3, // decoded, but for what a finishing pass of the in-loop filter will change
    complete = 7, // later pictures may refer to it
};

// The in-loop filters lag behind: so many samples at the right and lower end of a complete CTU, in each
// plane, are final only when the CTUs there are complete, too.
inline constexpr int filter_lag = 9;

class ctu_progress {
public:
    bool reached(ctu_state state) const {
        return (word_.load(std::memory_order_acquire) & uint32_t(state)) == uint32_t(state);
    }
    // True when somebody may be waiting for this CTU.
    bool advance(ctu_state state) {
        return (word_.fetch_or(uint32_t(state), std::memory_order_acq_rel) & watched) != 0;
    }
    // Makes every advance from now on tell. False when the state has been reached already.
    bool watch(ctu_state state) {
        return (word_.fetch_or(watched, std::memory_order_acq_rel) & uint32_t(state)) != uint32_t(state);
    }
    void reset() { word_.store(0, std::memory_order_relaxed); }

private:
    static constexpr uint32_t watched = 8;
    std::atomic<uint32_t> word_{0};
};

} // namespace dec_hevc_core
