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

// How a picture is cut into regions, how the work is threaded, and whether pictures are decoded at all.
enum class type : uint32_t {
    plain = 0x100,
    tiles = 0x200,
    wavefront = 0x400,
    division = 0xF00,

    single_threaded = 0x10,
    one_picture = 0x20,      // regions of one picture in parallel
    several_pictures = 0x40, // several pictures in flight
    threading = 0xF0,

    decode = 0x1,
    leave_undecoded = 0x2,
    variant = 0xF,
};
constexpr type operator|(type a, type b) { return type(uint32_t(a) | uint32_t(b)); }
constexpr type operator&(type a, type b) { return type(uint32_t(a) & uint32_t(b)); }

// The pipeline that the decoder's settings ask for with these (complete) parameter sets.
type choose_type(const dec_hevc_core::param_set_refs& refs);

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

// Puts the fastest kernels that this processor runs into all kernel tables. Harmless to repeat.
void install_kernels();

} // namespace hevc::decoder::pipeline
