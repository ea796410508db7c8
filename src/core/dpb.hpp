// The decoded picture buffer: owns all pictures, and says which are kept for reference.
#pragma once

#include "core/output_process.hpp"
#include "core/picture.hpp"

#include <array>
#include <mutex>

namespace dec_hevc_core {

// Every operation locks the buffer, so that worker threads may end pictures while the host's thread begins
// others. What is decided depends only on the order of pictures, never on how far their decoding has come.
class dpb_c {
public:
    explicit dpb_c(const allocator_pair& memory);

    // Before the first picture after a start or flush. Sizes the pool for the sequence and takes the output
    // order from the decoder's settings, as does every change of the SPS.
    void begin_sequence(picture_c& first);

    // A free picture, or null when all are in use.
    picture_ref acquire_picture(decoder_c& decoder);

    // Keeps a picture, whose slices are complete, as a reference, and applies the reference picture set of
    // the next one (8.3.2), which holds its references from now on. Where one is missing (8.3.3), the kept
    // picture with the nearest POC stands in for it. Null at the end of the stream, which drops all
    // references.
    void enter(picture_c& picture, picture_c* next);

    // RefPicList0 and RefPicList1 for the newest slice segment of that next picture (8.3.4).
    void build_ref_pic_lists(picture_c& picture) const;

    // Gives a decoded picture to the output process, which then says what is due before the next one is
    // decoded (C.5.2). Pictures come in decoding order; null stands for the end of the stream.
    void take_decoded(picture_ref picture, const picture_c* next);

    // All that wait are due.
    void flush_output();
    // The next picture that is due for the host, or null.
    picture_ref pop_output();
    size_t due_outputs() const;
    // Drops every picture on its way to the host.
    void clear_output();

    // Pictures that are not referenced any more are free; are there none, and no room for another one?
    bool all_pictures_busy() const;
    // Room for one more picture than the sequence needs; false at the limit.
    bool grow_pool();
    // Memory is short: until the next start or flush, the pictures that have some will do. One that is free
    // gives its own back; false when there is none.
    bool save_memory();

    // Forgets all pictures. Nobody may hold one.
    void reset();

private:
    // A reference picture. The entry stays for a while after the reference has gone: slices are read ahead of
    // decoding, and pictures that end later, but come before the one that dropped it, still count it
    // (C.5.2.2).
    struct kept_picture {
        static constexpr uint32_t never = UINT32_MAX;
        picture_ref picture;
        uint32_t decode_number;
        uint32_t dropped_by = never; // decode number of the picture whose set left it out
        bool named = false;          // by the newest picture's set
    };

    // Room for the pictures of its sequence, and the output order that the host wants by now.
    void adopt_sps(picture_c& first);
    // Without a picture, all references go. `decode_number` is the picture's, or would be.
    void apply_reference_set(picture_c* picture, uint32_t decode_number);
    void choose_references(picture_c& picture);

    const allocator_pair memory_;
    mutable std::mutex mutex_;
    unsigned pool_size_ = 1;
    bool memory_is_short_ = false;

    host_vector<std::unique_ptr<picture_c>> pool_;
    host_vector<kept_picture> references_;     // in decoding order
    std::array<reference_list, 2> candidates_; // RefPicListTemp0 and RefPicListTemp1, one pass each
    output_process output_;
};

} // namespace dec_hevc_core
