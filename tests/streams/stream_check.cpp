// Decodes streams through the public interface and checks all that comes out: every picture against the hash
// that the stream carries for it, and all of them, as they were put out and cropped, against the MD5 in
// md5.txt beside the stream. For the first wrong picture it tells where one thread decodes it otherwise.
#include "hevcin.h"
#include "picture_hash.hpp"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace {

constexpr char usage[] = "usage: stream_check [--threads=N] [--threading=MODE] [--push=BYTES] STREAM...\n";
constexpr uint32_t decoded_picture_hash = 132; // payloadType
constexpr const char* plane_names[] = {"Y", "Cb", "Cr"};

std::string hexadecimal(const std::vector<uint8_t>& bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

std::string expected_md5(const std::filesystem::path& stream) {
    std::ifstream list(stream.parent_path() / "md5.txt");
    for (std::string md5, name; list >> md5 >> name;)
        if (name == stream.filename()) return md5;
    return "no MD5 for it";
}

plane_bytes copy_plane(const uint8_t* samples, uint32_t stride, unsigned width, unsigned height, int depth) {
    plane_bytes plane{width, height, depth > 8 ? 2u : 1u, {}};
    for (unsigned y = 0; y < height; ++y, samples += stride)
        plane.bytes.insert(plane.bytes.end(), samples, samples + width * plane.sample_size);
    return plane;
}

class stream_checker {
public:
    stream_checker(uint32_t threading, uint32_t threads) {
        stream_ = open_hevcin_Video_stream_ex(find_service, this);
        if (!stream_) throw std::bad_alloc();
        command(CMD_SET_OPTIONS, HEVCIN_OPTION_OUTPUT_ORDER);
        command(CMD_SET_THREADING, threading);
        command(CMD_SET_THREADS, threads);
        if (command(CMD_START) != 0) complain("the decoder does not start");
    }
    ~stream_checker() { stream_->close(stream_); }

    // Returns what is wrong, or nothing.
    std::string check(const std::filesystem::path& name, uint32_t push_size) {
        decode(name, push_size);
        if (!kept_.empty()) complain(compare_with_one_thread(name));
        if (const std::string md5 = hexadecimal(output_.finish()); md5 != expected_md5(name))
            complain(std::to_string(pictures_) + " pictures with MD5 " + md5 + ", expected " +
                     expected_md5(name));
        return complaints_;
    }

private:
    void decode(const std::filesystem::path& name, uint32_t push_size) {
        std::ifstream file(name, std::ios::binary);
        const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
        auto data = reinterpret_cast<const uint8_t*>(bytes.data());
        for (size_t left = bytes.size(); left;) {
            const auto size = uint32_t(std::min<size_t>(left, push_size));
            const uint32_t taken = stream_->push(stream_, data, size);
            take_events();
            data += taken;
            left -= taken;
        }
        while (stream_->push(stream_, nullptr, 0)) take_events();
    }

    static void* find_service(const char* name) {
        if (std::strcmp(name, "pic_output_callback")) return nullptr;
        const host_callback_t remember = [](const void* record, void* checker) {
            static_cast<stream_checker*>(checker)->frame_ = static_cast<const picture_frame_info*>(record);
            return 1;
        };
        return reinterpret_cast<void*>(remember);
    }

    uint32_t command(uint32_t code, uint32_t value = 0, void* buf = nullptr, uint32_t size = 0) {
        return stream_->command(stream_, value, code, buf, size);
    }

    void complain(const std::string& what) { complaints_ += "  " + what + "\n"; }

    void take_events() {
        if (!(command(CMD_GET_AND_CLEAR_STATUS) & HEVCIN_STATUS_PICTURE)) return;
        frame_record cropped{};
        if (command(CMD_GET_FRAME, 0, &cropped, sizeof cropped) != 0) return complain("no frame");
        const sps_t& sps = *frame_->sps;
        std::vector<plane_bytes> whole;
        for (int i = 0; i < 3; ++i) {
            const unsigned part = i ? 2 : 1; // 4:2:0
            const int depth = i ? sps.BitDepthC : sps.BitDepthY;
            whole.push_back(copy_plane(frame_->plane[i], frame_->stride[i],
                                       sps.pic_width_in_luma_samples / part,
                                       sps.pic_height_in_luma_samples / part, depth));
            output_.add(copy_plane(cropped.planes[i], cropped.strides[i], cropped.width / part,
                                   cropped.height / part, depth)
                            .bytes);
        }
        if (!check_hash(whole) && kept_number_ == UINT32_MAX) kept_number_ = pictures_;
        if (kept_number_ == pictures_++) kept_ = std::move(whole);
    }

    std::string compare_with_one_thread(const std::filesystem::path& name) const {
        stream_checker single(HEVCIN_THREADING_OFF, 1);
        single.kept_number_ = kept_number_;
        single.decode(name, UINT32_MAX);
        for (size_t i = 0; i < single.kept_.size(); ++i) {
            const plane_bytes &plane = kept_[i], &other = single.kept_[i];
            const auto at =
                std::mismatch(plane.bytes.begin(), plane.bytes.end(), other.bytes.begin(), other.bytes.end());
            if (at.first == plane.bytes.end()) continue;
            const size_t sample = (at.first - plane.bytes.begin()) / plane.sample_size;
            return std::string("  one thread decodes it otherwise, from ") + plane_names[i] + " (" +
                   std::to_string(sample % plane.width) + ", " + std::to_string(sample / plane.width) +
                   ") on";
        }
        return "  one thread decodes it alike";
    }

    // False after a complaint.
    bool check_hash(const std::vector<plane_bytes>& planes) {
        sei_message_list messages{};
        command(CMD_GET_SEI, 0, &messages, sizeof messages);
        auto at = reinterpret_cast<const uint8_t*>(messages.first);
        for (uint32_t i = 0; i < messages.count; ++i) {
            sei_message_record message;
            std::memcpy(&message, at, sizeof message);
            at += sizeof message + message.payload_size;
            if (message.payload_type != decoded_picture_hash) continue;

            std::string wrong;
            std::span<const uint8_t> expected(message.payload + 1, message.payload_size - 1);
            for (size_t i = 0; i < planes.size(); ++i) {
                const auto hash = hash_plane(hash_type{message.payload[0]}, planes[i]);
                const size_t size = std::min(hash.size(), expected.size());
                if (!std::ranges::equal(hash, expected.first(size)))
                    wrong += std::string(" ") + plane_names[i];
                expected = expected.subspan(size);
            }
            if (!wrong.empty())
                complain("picture " + std::to_string(pictures_) + ", POC " +
                         std::to_string(frame_->PicOrderCntVal) + ": wrong hash of" + wrong);
            return wrong.empty();
        }
        complain("picture " + std::to_string(pictures_) + " comes without its hash");
        return false;
    }

    video_stream_t* stream_;
    const picture_frame_info* frame_ = nullptr;
    md5 output_;
    uint32_t pictures_ = 0;
    uint32_t kept_number_ = UINT32_MAX; // of the first wrong picture,
    std::vector<plane_bytes> kept_;     // to compare it with another decoder's
    std::string complaints_;
};

} // namespace

int main(int count, char** arguments) {
    uint32_t threads = 0, threading = HEVCIN_THREADING_PICTURES, push = 1 << 16;
    int passed = 0, failed = 0;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        auto value = [&](const char* name, uint32_t& out) {
            if (argument.rfind(name, 0) != 0) return false;
            out = uint32_t(std::stoul(argument.substr(std::strlen(name))));
            return true;
        };
        if (value("--threads=", threads) || value("--threading=", threading) || value("--push=", push))
            continue;
        const std::string complaints = stream_checker(threading, threads).check(argument, push);
        if (!complaints.empty()) std::printf("%s:\n%s", argument.c_str(), complaints.c_str());
        ++(complaints.empty() ? passed : failed);
    }
    if (passed + failed == 0) return std::fputs(usage, stderr), 2;
    std::printf("%d passed, %d failed\n", passed, failed);
    return failed != 0;
}
