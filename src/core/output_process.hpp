// Which decoded pictures the host gets, in what order and when: the output order operation of H.265 (C.5.2).
#pragma once

#include "core/picture.hpp"

#include <cstdint>

namespace dec_hevc_core {

// Pictures come in decoding order and wait until they are due. The picture buffer owns this and locks it.
class output_process {
public:
    explicit output_process(const allocator_pair& memory);

    // A picture has been decoded (C.5.2.3).
    void add(picture_ref picture);
    // One more is due: the "bumping" process (C.5.2.4).
    void bump();
    void bump_all();
    // All are due or dropped, as the first picture of the next sequence wants it (C.5.2.2).
    void end_sequence(const picture_c& next);
    // Drops every picture, also those that are due.
    void clear();

    size_t waiting() const { return window_.size(); }
    bool is_waiting(uint32_t decode_number) const;

    size_t due() const { return due_.size(); }
    // The next one that is due, or null.
    picture_ref take();

private:
    struct waiting_picture {
        int32_t poc;
        uint32_t decode_number;
        unsigned latency; // PicLatencyCount
    };

    host_vector<picture_ref> reorder_; // those that wait, in decoding order
    // H.265's view of them, by POC whatever the host asked for: it says when a picture leaves, and which ones
    // an IRAP picture drops. When the host takes pictures in decoding order, others than these leave, but as
    // many.
    host_vector<waiting_picture> window_;
    host_vector<picture_ref> due_; // in output order
    bool by_poc_ = false;          // as the sequence of the picture decoded last wants it
    int32_t last_poc_ = INT32_MIN; // put out in this sequence
};

} // namespace dec_hevc_core
