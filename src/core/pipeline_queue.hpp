// The pipeline as the decoder sees it: complete pictures go in and come out decoded.
#pragma once

#include "core/ctu_progress.hpp"
#include "core/picture_ref.hpp"
#include "platform/allocator.hpp"

#include <cstdint>
#include <memory>

class SharedThreadPool;

namespace hevc::decoder::pipeline {

// Its destructor waits for the pictures in flight.
class queue : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;

    // Takes a picture whose slices are complete. `next` has just begun, and has to stay until this one has
    // ended; null at the end of the stream. True when it needs another pipeline: this one must then be
    // destroyed, which finishes its pictures.
    virtual bool decode_picture(dec_hevc_core::picture_ref picture, dec_hevc_core::picture_c* next) = 0;

    // Lets other tasks run until a CTU has come this far. Only called by the tasks of the pipeline itself;
    // where one thread does all in decoding order, nobody ever waits.
    virtual void wait_for_ctu(dec_hevc_core::ctu_progress&, dec_hevc_core::ctu_state) {}
    // Are so many other tasks ready to run that the threads won't be idle soon?
    virtual bool has_other_work() const { return false; }
    // A CTU that somebody watches has come further.
    virtual void ctu_advanced(dec_hevc_core::ctu_progress&) {}

    // Is there a free picture for the next one? When not, an output picture may have been handed to the host,
    // who then gets control before more data is taken.
    virtual bool ensure_free_picture() { return true; }

    // At the end of the stream: hands the next output picture to the host as soon as it is due. False when
    // none is in flight any more, and none due.
    virtual bool deliver_next() { return false; }

    // Returns when no picture is in flight.
    virtual void wait_idle() {}

    // Do the picture's parameter sets or the present settings ask for another pipeline?
    virtual bool config_differs(const dec_hevc_core::picture_c& picture) const = 0;

    // Null without worker threads.
    virtual SharedThreadPool* get_thread_pool() const { return nullptr; }
};

// For this picture and those like it. Throws std::bad_alloc.
std::unique_ptr<queue> create_pipeline(const dec_hevc_core::picture_c& first);

} // namespace hevc::decoder::pipeline
