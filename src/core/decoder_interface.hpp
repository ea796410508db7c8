// What the decoder core and the library around it know of each other.
#pragma once

#include "hevcin.h"
#include "platform/allocator.hpp"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

class SharedThreadPool;

namespace dec_hevc_core {

// Data that the host queues, and that come back with pictures. Each kind has a queue of its own.
enum class user_data_kind : uint8_t { plain, identified }; // the latter begin with a 16-byte identifier

// A decoded picture, shared by reference counting: whoever calls add_ref() or receives a picture by
// on_picture_output() owes one release().
class i_picture : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;

    // Both return the new count. At 0 the picture goes back to the decoder's pool.
    virtual uint32_t add_ref() = 0;
    virtual uint32_t release() = 0;

    virtual const picture_frame_info& get_frame_info() const = 0;
    virtual sei_message_list get_sei_messages() const = 0;
    // What came with the picture, or nothing. Can be taken once, and stays until the last release.
    virtual std::span<const uint8_t> take_user_data(user_data_kind kind) = 0;
};

// The decoder's reports. Non-zero results make decode() return after the unit in hand.
// on_picture, on_picture_decoded and on_error may come from worker threads, the others never do.
class i_dec_callbacks {
public:
    virtual uint8_t on_sps(const sps_t& sps) = 0;
    virtual uint8_t on_pps(const pps_t& pps) = 0;
    virtual uint8_t on_vps(const vps_t& vps) = 0;
    virtual uint8_t on_sei(const sei_message_record& message) = 0;
    virtual uint8_t on_slice_header(const slice_header_t& header) = 0;
    virtual uint8_t on_picture(i_picture& picture) = 0;
    virtual uint8_t on_picture_decoded(i_picture& picture) = 0;
    virtual uint8_t on_picture_output(i_picture& picture) = 0; // hands over one reference
    virtual uint8_t on_nalu(const nal_header_t& header) = 0;
    virtual uint8_t on_error(hevcin_error code) = 0;

protected:
    ~i_dec_callbacks() = default;
};

// The host's services.
class i_ext_func {
public:
    virtual get_rc_t get_resource_lookup() = 0;
    virtual void* get_resource(const char* name) = 0;

protected:
    ~i_ext_func() = default;
};

// However many a host asks for, or a machine has.
inline constexpr uint32_t max_threads = 256;

// Owned by the caller and read live: a change takes effect at the next picture that looks.
struct dec_settings_t {
    uint16_t thread_count = 0;    // 0: as many as there are processors at the start; at most max_threads
    int32_t threading_mode = -1;  // 0 one thread, 2 regions of one picture in parallel, else several pictures
    uint32_t mode_word = 1;       // kept for the host
    uint8_t output_by_poc = 0;    // 1: smallest POC first within the reorder window, 0: decoding order
    uint8_t pipeline_variant = 0; // not 0: pictures are taken and left undecoded
};

class i_dec_hevc : public CExtAllacator {
public:
    using CExtAllacator::CExtAllacator;

    // Needed before slices are decoded, and again after reset(). False without callbacks.
    virtual bool start(const dec_settings_t& settings) = 0;
    // Forgets the stream: pictures, parameter sets and the pipeline. Pictures that the host holds must have
    // been released.
    virtual void reset() = 0;
    // discard: drops everything on its way, as for a seek. Else hands out the next waiting picture, if any.
    virtual void flush(bool discard) = 0;
    // Takes bytes of the stream and returns how many: all, or fewer where a report asked to stop, or where an
    // output picture had to make room first. Null data or a size of 0 ends the stream; the result is then 1
    // when there is more to do. Sets HEVCIN_STATUS_ERROR in the status word when memory is short, and when a
    // unit is damaged or refused that is no slice.
    virtual uint32_t decode(const uint8_t* data, size_t size, uint32_t& status) = 0;

    // These may change at any time.
    virtual void set_started(bool started) = 0;       // while false, every picture is skipped
    virtual void set_skip_mode(uint32_t mode) = 0;    // a hevcin_skip in the low byte
    virtual void set_temporal_layers(int layers) = 0; // 1 to 7; units of higher ones are dropped

    // Data that travel with the next picture: their first 256 bytes. False when 31 items wait.
    virtual bool add_user_data(user_data_kind kind, std::span<const uint8_t> data) = 0;

    // The workers that decode, or null.
    virtual SharedThreadPool* get_thread_pool() const = 0;
};

struct decoder_creation_record {
    i_ext_func* services = nullptr;
    i_dec_callbacks* callbacks = nullptr;
    SharedThreadPool* shared_pool = nullptr; // null: the decoder makes workers of its own
};

// Null without services. Throws std::bad_alloc. reset() the decoder before it is destroyed.
std::unique_ptr<i_dec_hevc> create_decoder(const decoder_creation_record& record);

} // namespace dec_hevc_core
