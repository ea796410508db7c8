// Pictures in a format and size of the host's choice, through the public interface.
#include "host.hpp"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr uint32_t width = 640, height = 360; // of landscape.hevc

// A frame in memory of the test's own, with the record pointing into the vectors. A copy of the
// struct would still point at the planes of the first.
struct converted_frame {
    std::vector<uint8_t> planes[3];
    frame_record record{};

    converted_frame(const char* fourcc, uint32_t to_width = width, uint32_t to_height = height) {
        std::memcpy(&record.fourcc, fourcc, sizeof record.fourcc);
        record.width = to_width;
        record.height = to_height;
        for (int i = 0; i < 3; ++i) {
            // Each plane gets 8 bytes for each pixel, more than the formats here need: packed XYZ
            // in 12 bits takes 6. The zeros that resize() writes let whole planes be compared
            // later, bytes beyond the picture included.
            planes[i].resize(size_t{to_width} * to_height * 8);
            record.planes[i] = planes[i].data();
            record.strides[i] = to_width * 8;
        }
    }
};

TEST(converted_frame, holds_the_decoded_samples) {
    const auto data = read_stream("landscape.hevc");
    host host;
    host.command(CMD_START);
    for (int picture = 0; picture < 5; ++picture) {
        ASSERT_TRUE(host.next_picture(data));
        frame_record native{};
        ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &native, sizeof native), 0u);
        converted_frame copy("YV12"), refused("BGRA");
        // A row of BGRA takes 4 * 640 = 2560 bytes, so a stride of 640 must be refused. The
        // request for `copy` afterwards shows that the refusal does not cost the picture.
        refused.record.strides[0] = width;
        EXPECT_EQ(host.command(CMD_GET_FRAME, 0, &refused.record, sizeof refused.record),
                  HEVCIN_COMMAND_FAILED);
        ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &copy.record, sizeof copy.record), 0u);
        for (int plane = 0; plane < 3; ++plane) {
            const int place = plane ? 3 - plane : 0; // Cr comes first
            for (uint32_t y = 0; y < height / (plane ? 2 : 1); ++y)
                ASSERT_EQ(std::memcmp(native.planes[plane] + y * native.strides[plane],
                                      copy.record.planes[place] + y * copy.record.strides[place],
                                      width / (plane ? 2 : 1)),
                          0)
                    << "plane " << plane << " row " << y;
        }
    }
}

TEST(converted_frame, is_the_top_left_part_for_a_small_host) {
    host host;
    host.command(CMD_START);
    ASSERT_TRUE(host.next_picture(read_stream("landscape.hevc")));
    // The part is a tenth of the picture each way. A scaled picture would differ from the corner
    // of the whole one, with which its rows are compared.
    converted_frame whole("I420"), part("I420", 64, 36);
    ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &whole.record, sizeof whole.record), 0u);
    ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &part.record, sizeof part.record), 0u);
    for (int plane = 0; plane < 3; ++plane)
        for (uint32_t y = 0; y < 36u / (plane ? 2 : 1); ++y)
            ASSERT_EQ(std::memcmp(whole.record.planes[plane] + y * whole.record.strides[plane],
                                  part.record.planes[plane] + y * part.record.strides[plane],
                                  64 / (plane ? 2 : 1)),
                      0)
                << "plane " << plane << " row " << y;
}

// Black, white and a colour of video become those of digital cinema.
TEST(converted_frame, can_be_in_xyz) {
    // The stream has one picture for each colour, in this order; the values are on the scale of 8
    // bits.
    constexpr int colours[3][3]{{0, 0, 0}, {242, 247, 247}, {153, 137, 82}};
    for (const char* name : {"encoder_flat_8b.hevc", "encoder_flat_10b.hevc"}) {
        const auto data = read_stream(name);
        host host;
        host.command(CMD_START);
        for (const auto& colour : colours) {
            ASSERT_TRUE(host.next_picture(data));
            for (const char* fourcc : {"XYZ\x08", "XYZ\x0C", "PXY\x08", "PXY\x0C"}) {
                converted_frame out(fourcc, 64, 64);
                ASSERT_EQ(host.command(CMD_GET_FRAME, 0, &out.record, sizeof out.record), 0u);
                // The first letter tells packed from planar, the last byte 8 bits from 12.
                const bool packed = fourcc[0] == 'X', deep = fourcc[3] == 12;
                const int size = deep ? 2 : 1;
                for (int c = 0; c < 3; ++c) {
                    // Points at the last sample, in column and row 63. In packed 12 bits its third
                    // component lies (63 * 3 + 2) * 2 = 382 bytes into the row. All planes have
                    // the same stride, so that of the first serves for each.
                    const uint8_t* last = out.record.planes[packed ? 0 : c] + 63 * out.record.strides[0] +
                                          (packed ? 63 * 3 + c : 63) * size;
                    // Brings 12 bits to the scale of 8: the bytes 0x20 and 0x0F make 3872, and
                    // 3872 / 16 is 242.
                    const double value = deep ? (last[0] + 256 * last[1]) / 16.0 : last[0];
                    EXPECT_NEAR(value, colour[c], 1) << name << " as " << fourcc << " component " << c;
                }
            }
        }
    }
}

// The band covers a corner, in black and white, and nothing else changes.
TEST(converted_frame, tells_type_and_number_in_a_band) {
    const auto data = read_stream("landscape.hevc");
    host plain, told;
    plain.command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER);
    // The options differ in this one bit, so what differs between the pictures comes from it.
    // Output order lets the loop counter stand for the number in the band.
    told.command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER | 0x4000);
    plain.command(CMD_START);
    told.command(CMD_START);

    std::vector<uint8_t> last_band;
    for (int poc = 0; poc < 12; ++poc) {
        ASSERT_TRUE(plain.next_picture(data) && told.next_picture(data));
        converted_frame without("GRAY"), with("GRAY");
        ASSERT_EQ(plain.command(CMD_GET_FRAME, 0, &without.record, sizeof without.record), 0u);
        ASSERT_EQ(told.command(CMD_GET_FRAME, 0, &with.record, sizeof with.record), 0u);

        // Letter, FRAME, POC and the digits, with gaps of 4, in whole 16 columns.
        const uint32_t band_width = poc < 10 ? 112 : 128;
        std::vector<uint8_t> band;
        for (uint32_t y = 0; y < 12; ++y) {
            uint8_t* row = with.record.planes[0] + y * with.record.strides[0];
            band.insert(band.end(), row, row + band_width);
            // Puts the plain picture over the band once the band is saved, so that comparing whole
            // planes below shows any change outside it.
            std::copy_n(without.record.planes[0] + y * without.record.strides[0], band_width, row);
        }
        EXPECT_TRUE(std::all_of(band.begin(), band.end(), [](uint8_t s) { return s == 0 || s == 255; }));
        // The band has at least 112 * 12 = 1344 samples; this keeps an all-black one from passing.
        EXPECT_GT(std::count(band.begin(), band.end(), 255), 200);
        // last_band is empty the first time, so this tells something from the second picture on.
        EXPECT_NE(band, last_band) << "POC " << poc;
        EXPECT_EQ(with.planes[0], without.planes[0]) << "POC " << poc;
        last_band = band;
    }

    // Too small for it: the picture comes alone.
    converted_frame small("GRAY", 96, 64), small_plain("GRAY", 96, 64);
    // Both hosts still hold the last picture, number 11, whose band would need 128 columns where
    // there are 96.
    ASSERT_EQ(told.command(CMD_GET_FRAME, 0, &small.record, sizeof small.record), 0u);
    ASSERT_EQ(plain.command(CMD_GET_FRAME, 0, &small_plain.record, sizeof small_plain.record), 0u);
    EXPECT_EQ(small.planes[0], small_plain.planes[0]);
}

} // namespace
