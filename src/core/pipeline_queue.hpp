// The pipeline as the decoder sees it: complete pictures go in and come out decoded.
#pragma once

#include "core/ctu_progress.hpp"
#include "core/param_set_refs.hpp"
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

    // Takes a picture whose slices are complete. `following` belongs to the first slice of the picture after
    // it; at the end of the stream it names only the decoder. True when that picture needs another pipeline:
    // this one must then be destroyed, which finishes its pictures.
    virtual bool decode_picture(dec_hevc_core::picture_ref picture,
                                const dec_hevc_core::param_set_refs& following) = 0;

    // Lets other tasks run until a CTU has come this far. Only called by the tasks of the pipeline itself;
    // where one thread does all in decoding order, nobody ever waits.
    virtual void wait_for_ctu(dec_hevc_core::ctu_progress& ctu, dec_hevc_core::ctu_state state) {
        (void)ctu, (void)state;
    }
    // A CTU that somebody watches has come further.
    virtual void ctu_advanced(dec_hevc_core::ctu_progress& ctu) { (void)ctu; }

    // Is there a free picture for the next one? When not, an output picture may have been handed to the host,
    // who then gets control before more data is taken.
    virtual bool ensure_free_picture() { return true; }

    // Returns when no picture is in flight.
    virtual void wait_idle() {}

    // Do these parameter sets or the present settings ask for another pipeline? False for incomplete sets.
    virtual bool config_differs(const dec_hevc_core::param_set_refs& refs) const = 0;

    // False, null and 0 without worker threads.
    virtual bool get_thread_pool(SharedThreadPool*& pool, uint32_t& thread_count) const {
        pool = nullptr;
        thread_count = 0;
        return false;
    }
};

// Throws std::bad_alloc. The sets must be complete.
std::unique_ptr<queue> create_pipeline(const dec_hevc_core::param_set_refs& refs);

} // namespace hevc::decoder::pipeline
