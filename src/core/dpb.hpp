// The decoded picture buffer: which pictures are kept for reference, and when each goes to the host.
#pragma once

#include "core/picture.hpp"
#include "core/tiles.hpp"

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
    // the next one (8.3.2), which holds its references from now on. Where one has been lost, the kept picture
    // with the nearest POC stands in for it. Null at the end of the stream, which drops all references.
    void enter(picture_c& picture, picture_c* next);

    // RefPicList0 and RefPicList1 for the newest slice segment of that next picture (8.3.4).
    void build_ref_pic_lists(picture_c& picture) const;

    // Takes a decoded picture to wait for its output, and puts out what is due before the next one is decoded
    // (C.5.2). Pictures come in decoding order; null stands for the end of the stream.
    void bump(picture_ref picture, const picture_c* next);

    // Puts out all that wait.
    void flush_output();
    // The next picture for the host, or null.
    picture_ref pop_output();
    size_t waiting_outputs() const;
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
    struct candidate {
        picture_c* picture = nullptr; // null: lost, and no other is kept
        int32_t poc = 0;              // the one that the set names
        int16_t identity = Segment::no_picture;
        bool long_term = false;

        bool lost() const { return !picture || picture->pool_index != identity; }
    };
    struct candidate_list {
        static constexpr unsigned capacity = 16;
        std::array<candidate, capacity> entry;
        unsigned count = 0;

        void add(candidate c) {
            if (count < capacity) entry[count++] = c;
        }
        void append(const candidate_list& more) {
            for (const candidate& c : more) add(c);
        }
        const candidate* begin() const { return entry.data(); }
        const candidate* end() const { return begin() + count; }
    };
    // A reference picture, and for a while the memory of one: a picture in decoding order before the one that
    // dropped it must still count it, however early that happened.
    struct kept_picture {
        static constexpr uint32_t never = UINT32_MAX;
        picture_ref picture;
        uint32_t decode_number;
        uint32_t dropped_by = never; // decode number of the picture whose set left it out
        bool named = false;          // by the newest picture's set
    };

    struct waiting_picture {
        int32_t poc;
        uint32_t decode_number;
        unsigned latency; // PicLatencyCount
    };

    // Room for the pictures of its sequence, and the output order that the host wants by now.
    void adopt_sps(picture_c& first);
    // Without a picture, all references go. `decode_number` is the picture's, or would be.
    void apply_reference_set(picture_c* picture, uint32_t decode_number);
    void choose_references(picture_c& picture);
    bool is_waiting(uint32_t decode_number) const;
    void output_next();
    // Puts out or drops all that wait, as the first picture of the next sequence wants it.
    void end_sequence(const picture_c& next);
    void output_all();

    const allocator_pair memory_;
    mutable std::mutex mutex_;
    unsigned pool_size_ = 1;
    bool memory_is_short_ = false;
    bool output_by_poc_ = false; // as the sequence of the picture decoded last wants it

    host_vector<std::unique_ptr<picture_c>> pool_;
    host_vector<kept_picture> references_; // in decoding order
    host_vector<picture_ref> reorder_;     // decoded pictures that wait for output, in decoding order
    // H.265's view of them, by POC whatever the host asked for: it says when a picture leaves, and which ones
    // an IRAP picture drops. When the host takes pictures in decoding order, others than these leave, but as
    // many.
    host_vector<waiting_picture> window_;
    int32_t last_output_poc_ = INT32_MIN;      // in this sequence
    host_vector<picture_ref> output_;          // pictures for the host, in output order
    std::array<candidate_list, 2> candidates_; // RefPicListTemp0 and RefPicListTemp1, one pass each
};

} // namespace dec_hevc_core
