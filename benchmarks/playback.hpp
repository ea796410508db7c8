// Plays streams as a host does, again and again, for as long as a measurement takes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct stream {
    explicit stream(const std::string& file); // throws std::runtime_error

    std::string name;
    std::vector<uint8_t> bytes;
};

struct decoder_setup {
    uint32_t threading = 0; // of CMD_SET_THREADING
    uint32_t threads = 1;
    uint32_t processes = 1; // that do the same at the same time
    bool simd = true;       // false: portable kernels only
};

struct playback {
    double pictures = 0;
    double luma_samples = 0;   // of these pictures
    double bytes = 0;          // of the stream
    double rate = 0;           // pictures per second
    double processor_time = 0; // seconds, of all threads
    double first_picture = 0;  // seconds until a new decoder gave it; of several, the last one
};

// Plays the whole stream until the time is over, once more before; or just once, when that is 0. In processes
// of its own, so that a measurement leaves nothing behind for the next.
playback play(const stream& stream, const decoder_setup& setup, double seconds);
