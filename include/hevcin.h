/* H.265 decoder: opens a stream object that takes bytes of an elementary stream and gives pictures back.
 *
 *     video_stream_t *stream = open_hevcin_Video_stream();
 *     stream->command(stream, HEVCIN_OPTION_OUTPUT_ORDER, CMD_SET_OPTIONS, NULL, 0);
 *     stream->command(stream, HEVCIN_SKIP_NOTHING, CMD_START, NULL, 0);
 *     push bytes; after each push:  status = stream->command(stream, 0, CMD_GET_AND_CLEAR_STATUS, NULL, 0);
 *     on HEVCIN_STATUS_PICTURE:     stream->command(stream, 0, CMD_GET_FRAME, &frame, sizeof frame);
 *     at the end push no data for as long as the push returns 1, taking the picture after each push;
 *     stream->close(stream);
 *
 * One thread at a time may use a stream object; several stream objects are independent of each other. A child
 * made by fork() can open its own, but only close those that it has inherited.
 *
 * From the first open to the last close the library handles SIGFPE, SIGSEGV, SIGBUS and SIGILL, so that a
 * fault while it decodes costs a picture and not the process. All other faults go on to the handlers that the
 * host had installed before. Built with -D HEVCIN_FAULT_HANDLERS=OFF, it leaves the signals alone. */
#ifndef HEVCIN_H
#define HEVCIN_H

#include "hevcin_records.h"

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define HEVCIN_API __attribute__((visibility("default")))

/* ---- Opening ---- */

/* The host's services by name: the address of a function, or null for what the host does not offer.
 *
 *   "malloc", "free"    as in the C library; both or none
 *   "err_printf"        int (const char *format, ...): why a stream is refused, a line without its end
 *   "sps_callback", "pps_callback", "vps_callback", "slice_header_callback", "nalu_callback", "sei_callback"
 *                       a sps_t, pps_t, vps_t, slice_header_t, nal_header_t or sei_message_record was read
 *   "pic_callback", "pic_decoded_callback", "pic_output_callback"
 *                       a picture is about to be decoded, is decoded, is held for output: a
 *                       picture_frame_info. The first two also come for skipped pictures, whose samples
 *                       mean nothing
 *   "error_callback"    decoding met an error: a hevcin_error instead of a record
 *
 * Callbacks are host_callback_t. "pic_callback", "pic_decoded_callback" and "error_callback" may come from
 * any thread, and push, reset, flush and close wait for them: they must not wait for a lock that the host
 * holds meanwhile. From inside a callback, push, reset, CMD_RESET and CMD_FLUSH are refused, and close must
 * not be called. On threads of the decoder, use only commands that get something: they find no held picture,
 * and an empty status word.
 *
 * A result whose low 8 bits are 0 lets the push take more bytes before the host sees the status word, and the
 * next picture may replace the held one. After any other result, or without the callback, the push returns if
 * the status word has something to tell. Who clears it in the callback reads the samples there, too. */
typedef void* (*get_rc_t)(const char* name);
typedef int (*host_callback_t)(const void* record, void* application);
typedef int (*host_error_callback_t)(uint32_t code, void* application);

enum hevcin_error {
    HEVCIN_ERROR_PICTURE_DATA = 0,  /* a picture is damaged; it is put out as far as it was decoded */
    HEVCIN_ERROR_MEMORY = 1,        /* memory is short: a unit of the stream is lost */
    HEVCIN_ERROR_PICTURE_START = 2, /* there is no room for a picture */
    HEVCIN_ERROR_SLICE = 3          /* a slice is lost: damaged, or of no picture that was begun */
};

typedef struct video_stream_t video_stream_t;

/* Null when memory is short. Without get_rc the C library serves, and messages go to standard output. The
 * application pointer is handed to every callback. */
HEVCIN_API video_stream_t* open_hevcin_Video_stream_ex(get_rc_t get_rc, void* application);
HEVCIN_API video_stream_t* open_hevcin_Video_stream(void);

struct video_stream_t {
    uint32_t (*unused0[3])(void);
    /* Takes bytes of the stream, cut anywhere, and returns how many: fewer than size only when the status
     * word has something to tell. Null data ends the stream: returns 1 while there is more to take, or the
     * status word is not cleared. After a 0 another stream may follow, which begins with an IRAP picture.
     *
     * Here the time goes. Other threads decode while the host does something else, but when as many pictures
     * are on their way as there is room for, a push waits for one of them. With HEVCIN_THREADING_OFF it
     * decodes. */
    uint32_t (*push)(video_stream_t* stream, const uint8_t* data, uint32_t size);
    uint32_t (*unused4)(void);
    /* Carries out one of CMD_...; returns 0, or HEVCIN_COMMAND_FAILED. */
    uint32_t (*command)(video_stream_t* stream, uint32_t value, uint32_t code, void* buf, uint32_t size);
    uint32_t (*unused6)(void);
    void (*reset)(video_stream_t* stream); /* as CMD_RESET, but goes on without another CMD_START */
    void (*close)(video_stream_t* stream); /* the stream object ends here */
    uint64_t reserved[4];
    void* context;
};

/* ---- Status word ---- */

/* Bits stay until the host clears them, or until the push after a picture; while one of them would stop a
 * push, further pushes take nothing. Pictures raise HEVCIN_STATUS_SPS and HEVCIN_STATUS_PPS, too. */
enum hevcin_status {
    HEVCIN_STATUS_STOPPED = 0x1, /* the push stopped because of one of the bits below HEVCIN_STATUS_ERROR */
    HEVCIN_STATUS_ERROR = 0x2,   /* a parameter set is damaged or refused, a unit has a reserved type (22 to
                                  * 31, 41 to 47), or memory is short. Clear it and push on. Lost slices and
                                  * damage inside of pictures only reach "error_callback" and `damaged` of
                                  * picture_frame_info */
    HEVCIN_STATUS_SPS = 0x100,   /* a sequence parameter set was read; stops only before CMD_START */
    HEVCIN_STATUS_PPS = 0x800,   /* a picture parameter set was read; stops only before CMD_START */
    HEVCIN_STATUS_PICTURE = 0x100000, /* a picture is held for output, until the next push */
    HEVCIN_STATUS_SEI = 0x4000000     /* SEI messages were read, for "sei_callback", or came with the held
                                       * picture, for CMD_GET_SEI */
};

/* ---- Commands ---- */

#define HEVCIN_COMMAND_FAILED 0xFFFFFFFFu /* refused, or an unknown code */
#define HEVCIN_COMMAND_NOTHING 1u         /* there is nothing to give */

/* "gives" a record: its address is written to buf, where size must be at least 8. The record is the
 * library's: read it before the next push, reset, flush or close, and before the same command is used again.
 *
 * CMD_START fails on a started stream, but the skipping changes all the same. After CMD_FLUSH, go on with an
 * IRAP picture: others come out damaged, without those that they refer to. User data, such as time stamps,
 * wait for a picture only until a start, flush or reset, 31 at most: queue them after CMD_START, and some for
 * every picture, before its first byte. One that has none may take those of the next, and so may all behind
 * it. */
enum hevcin_command {
    CMD_RESET = 0x10000,         /* forgets the stream and stops. Settings stay, and parameter sets do as long
                                  * as no picture has begun */
    CMD_START = 0x10001,         /* value: pictures to skip, a hevcin_skip */
    CMD_SET_OPTIONS = 0x10002,   /* value: HEVCIN_OPTION_... bits */
    CMD_GET_STATUS = 0x10003,    /* returns the status word */
    CMD_GET_SEQ_INFO = 0x10004,  /* gives a sequence_info, filled up to `reserved24` */
    CMD_GET_PIC_INFO = 0x10006,  /* gives a picture_info of the held picture, filled up to `reserved12` */
    CMD_GET_FRAME = 0x10007,     /* buf: a frame_record, for the held picture; not after CMD_STOP */
    CMD_ADD_USER_DATA = 0x10008, /* buf, size: up to 256 bytes that travel with the next picture */
    CMD_GET_USER_DATA = 0x10009, /* gives the bytes, not their number, for the held picture; any size */
    CMD_FLUSH = 0x1000c,         /* drops all pictures on their way, as before a seek; parameter sets stay */
    CMD_GET_PIC_INFO_EX = 0x1000f,      /* gives a picture_info, filled whole */
    CMD_GET_AND_CLEAR_STATUS = 0x10010, /* returns the status word and clears it */
    CMD_GET_SEQ_INFO_EX = 0x10014,      /* gives a sequence_info, filled whole */
    CMD_GET_USER_DATA2 = 0x10021,       /* as CMD_GET_USER_DATA, for a second, independent queue */
    CMD_ADD_USER_DATA2 = 0x10025,       /* as CMD_ADD_USER_DATA; data that starts with a 16-byte identifier */
    CMD_SET_THREADING = 0x10083,        /* value: a hevcin_threading */
    CMD_SET_THREADS = 0x10084,          /* value: number of threads, up to 256, or 0 for one on each processor
                                         * that the thread of CMD_START may use. A running stream may keep
                                         * its threads until CMD_FLUSH */
    CMD_SET_MODE_B = 0x10085,           /* value: 0 to 2; kept, without effect */
    CMD_SET_TEMPORAL_LAYERS = 0x1008d,  /* value: 1 to 7 temporal sub-layers to decode; else all */
    CMD_GET_VPS = 0x10090,              /* gives the vps_t of the held picture, else the last one read */
    CMD_GET_SPS = 0x10091,              /* likewise the sps_t */
    CMD_GET_PPS = 0x10092,              /* likewise the pps_t */
    CMD_STOP = 0x101b3,                 /* pictures are skipped until the next CMD_START */
    CMD_SET_THREADS_ALT = 0x101b5,      /* same as CMD_SET_THREADS */
    CMD_GET_SEI = 0x101b6,              /* buf: a sei_message_list, filled for the held picture; any size */
    CMD_SET_THREADING_ALT = 0x101b7,    /* same as CMD_SET_THREADING */
    CMD_NOP = 0x10202,                  /* does nothing */
    CMD_GET_DEFAULTS = 0x300005         /* buf: a host_defaults to fill; size must fit exactly */
};

enum hevcin_option {
    HEVCIN_OPTION_OUTPUT_ORDER = 0x10, /* pictures in output order; without it they come in decoding order.
                                        * Set it before CMD_START: a running sequence keeps its order */
    /* any of these: converted pictures tell their slice type and POC */
    HEVCIN_OPTION_INFORMATION_BAND = 0x1e000
};

enum hevcin_threading {
    HEVCIN_THREADING_OFF = 0,
    HEVCIN_THREADING_PICTURES = 1, /* several pictures at a time, and their regions; the default */
    HEVCIN_THREADING_REGIONS = 2   /* one picture at a time, its tiles, slices or rows in parallel */
};

enum hevcin_skip {
    HEVCIN_SKIP_NOTHING = 0,
    HEVCIN_SKIP_UNREFERENCED_B = 1,
    HEVCIN_SKIP_ALL_BUT_INTRA = 2,
    HEVCIN_SKIP_EVERYTHING = 3,
    HEVCIN_SKIP_UNREFERENCED = 4
};

/* ---- Records ---- */

/* A picture for the host. FourCC 0 asks for the decoder's own planes: the record is filled, and the samples
 * stay where they are until the next push, reset, flush or close. They take 1 byte in a plane of 8 bits, else
 * 2 bytes with the value in the low bits. The FourCC then names the layout by the luma depth: "I420", or
 * "X009" to "X014". A record that comes back as such a call left it, whatever stream object it was for, asks
 * for the decoder's own planes again.
 *
 * Any other FourCC asks for a copy in the host's buffers, and the host fills in everything. A size below the
 * picture's takes its top left part, a larger one enlarges it. A negative stride, as an int32_t, is for rows
 * that begin at the bottom: the plane's address is that of the last row in memory, the top of the picture.
 * The command fails, and writes nothing, for an unknown FourCC, a missing plane, rows that do not fit into
 * their stride, a size that the format's chroma subsampling does not divide, and an odd width or height below
 * the picture's.
 *
 *   planes Y, Cb, Cr    "I420" "IYUV" "IMC3" "IMC4"; "I422"; "I444"; "YUV9" with a chroma sample for 4x4 luma
 *                       samples; "X010" and its kind: after the X a 0 for 4:2:0, 2 for 4:2:2 or 4 for 4:4:4,
 *                       and the bits, 09, 10, 11, 12, 14 or 16, that lie low in 2 bytes
 *   planes Y, Cr, Cb    "YV12" "IMC1" "IMC2"; "YV16"; "YV24"; "YVU9"; "W010" and its kind
 *   Y alone             "GRAY"; " Y10"; " Y16"
 *   Y, then CbCr        "NV12"; "NV24"; 16 bits: "P010" "P016", "P210" "P216". "NV21" has CrCb
 *   4:2:2 packed        "UYVY" "UyVy"; "YUY2" "YUYV" "YuYv"; "YVYU"; "VYUY"; 10 bits: "v210"; 16 bits:
 *                       "v216", U Y V Y; "Y216", and "Y210" with the upper 10 bits alone, Y U Y V
 *   4:4:4 packed        "AYUV", bytes A Y U V; "VUYA", bytes V U Y A; "Y410", 10 bits each of U Y V from the
 *                       lowest on, 2 of A; 16 bits: "Y416", U Y V A; "Y32F", floats V U Y A, Y up to 1, U
 *                       and V from -0.5 to 0.5
 *   4:1:1 packed        "Y41P"; "CLJR"; "Y211" with every second luma sample
 *   RGB packed          "BGRA" "R32C" "BGR4", bytes B G R A; "ARGB" "argb", bytes A R G B; "RGBA", bytes
 *                       R G B A; "BGR3" "R24C", bytes B G R; "R555" "R565", R in the high bits; "B32F",
 *                       floats B G R A, 1 for 255; 16 bits: "b64a", B G R A
 *   planes R, G, B      "R30P" "R36P" "R42P" "R48P": 10, 12, 14 and 16 bits, low in 2 bytes
 *   X'Y'Z' packed       0x085A5958, "XYZ" and a byte 8; 12 bits in 2 bytes: 0x0C5A5958, "XYZ" and a byte 12
 *   planes X', Y', Z'   0x08595850, "PXY" and a byte 8; 12 bits in 2 bytes: 0x0C595850, "PXY" and a byte 12
 *
 * Samples keep the levels of the stream: ordinary video gives RGB from 16 to 235, which a host that shows 0
 * to 255 spreads by (x - 16) * 255 / 219, clipped to that range. In X'Y'Z', the colours of digital cinema,
 * black is always 0. A is opaque, but 0 in "RGBA" and "BGR4". Samples that lose one bit become x >> 1, two
 * bits (x + 1) >> 2, and more are rounded; bits that they gain are 0. Chroma samples count as lying in the
 * middle of their luma samples. RGB and X'Y'Z' take the stream's matrix_coeffs 4 to 7 and 9; all others count
 * as BT.709. */
typedef struct frame_record {
    uint32_t width, height;
    uint32_t fourcc; /* first character in the lowest byte */
    uint32_t reserved12;
    uint8_t* planes[3]; /* Y, Cb, Cr without a FourCC */
    uint64_t reserved40;
    uint32_t strides[3]; /* in bytes */
    uint32_t reserved60[7];
} frame_record;

/* From the SPS of the held picture, else from the last one read. */
typedef struct sequence_info {
    uint32_t width, height; /* of the conformance window */
    uint32_t aspect_ratio_idc;
    uint32_t reserved12, reserved16, reserved20, reserved24;
    uint32_t display_aspect_width, display_aspect_height;
    uint32_t time_scale, num_units_in_tick; /* 0xFFFFFFFF when the stream tells neither */
    uint32_t sub_layers;
} sequence_info;

typedef struct picture_info {
    int32_t poc;
    uint32_t type, type_again; /* slice_type of the first slice: 0 B, 1 P, 2 I */
    uint32_t reserved12[5];
    uint32_t reserved32[5];
    uint32_t field; /* 0 frame, 1 top field, 2 bottom field */
    uint32_t top_field_first;
    uint32_t reserved60[5];
    uint32_t repeat; /* 1: the first field comes again after the second. With `progressive`, the frame comes
                      * twice, and three times with `top_field_first`, too */
    uint32_t reserved84;
    uint32_t progressive;
    uint32_t reserved92[2];
    uint32_t field_seq; /* field_seq_flag */
    uint32_t reserved104[3];
} picture_info;

/* Constants that some hosts look for. New ones need none of them. */
typedef struct host_defaults {
    uint32_t size, version;
    uint32_t values[419];
} host_defaults;

/* ---- Extensions ---- */

/* Returns 0, or 1 for an unknown id or a null out. Texts are written without a closing NUL. */
typedef uint32_t (*hevcin_api_ext_query_t)(uint32_t id, void* out);

enum hevcin_ext_query {
    HEVCIN_EXT_INTERFACE_VERSION = 3, /* a uint32_t */
    HEVCIN_EXT_VERSION_TEXT = 4,      /* 11 characters */
    HEVCIN_EXT_PLATFORM_TEXT = 5      /* 14 characters, always the same */
};

/* The hevcin_api_ext_query_t for id 1, null for any other. */
HEVCIN_API void* hevcin_Video_GetAPIExt(uint32_t id);

#ifdef __cplusplus
}
#endif

#endif
