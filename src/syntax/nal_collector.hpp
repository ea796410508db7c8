// Cuts the byte stream into NAL units (Annex B) and takes the emulation prevention bytes out (7.4.2).
#pragma once

#include "platform/allocator.hpp"

#include <cstddef>
#include <cstdint>
#include <span>

namespace dec_hevc_core {

class nal_collector_t {
public:
    explicit nal_collector_t(const allocator_pair& memory) : buffer_(memory), dropped_(memory) {}

    // Takes bytes up to the end of the start code that ends the unit, or all of them. Returns how many.
    // Throws std::bad_alloc; the unit is lost then, and clear() must follow.
    size_t collect(std::span<const uint8_t> bytes);

    // Makes room for the units of pictures with so many luma samples. Where one is longer, the next start
    // code is lost, or what follows is no video: its rest isn't kept.
    void expect_pictures(uint32_t luma_samples);

    // The stream has ended, and the unit with it.
    void end_stream();

    // Is there a whole unit?
    bool complete() const { return complete_; }

    // Without trailing zero bytes; may be empty. Only the header of a unit that the decoder has no use for.
    std::span<const uint8_t> unit() const { return {buffer_.data(), size_}; }
    // Where emulation prevention bytes were dropped, counted in received bytes from the unit's first one.
    std::span<const uint32_t> dropped_positions() const { return dropped_; }

    // Makes room for the next unit.
    void next_unit();
    // The last byte of the start code in front of it will come again.
    void expect_start_code_end() { zeros_ = 2; }
    // Forgets a unit whose end has not come. Right behind a start code there is none, and the next one
    // counts.
    void drop_partial_unit() {
        if (size_) clear();
    }
    // Forgets the stream; bytes count again from the next start code on.
    void clear();

private:
    void append(std::span<const uint8_t> bytes);
    void store(std::span<const uint8_t> bytes);
    void finish_unit();

    static constexpr size_t longest_message = 8 << 20;

    aligned_buffer_c<uint8_t> buffer_;
    size_t size_ = 0, longest_unit_ = longest_message;
    host_vector<uint32_t> dropped_;
    uint32_t zeros_ = 0;    // zero bytes received last, up to a limit
    bool in_unit_ = false;  // a start code has been seen
    bool ignoring_ = false; // what comes until the next one
    bool complete_ = false;
};

} // namespace dec_hevc_core
