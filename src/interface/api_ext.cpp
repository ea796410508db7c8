// The extension query: versions as hosts ask for them.
#include "hevcin.h"

#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view version_text = "5.0.14.0503";
constexpr std::string_view platform_text = "ZOZEDOZIZU_V64";
constexpr uint32_t interface_version = 1;

uint32_t hevcin_api_ext_query(uint32_t id, void* out) {
    if (!out) return 1;
    switch (id) {
    case EXT_INTERFACE_VERSION:
        std::memcpy(out, &interface_version, sizeof interface_version);
        return 0;
    case EXT_VERSION_TEXT:
        std::memcpy(out, version_text.data(), version_text.size());
        return 0;
    case EXT_PLATFORM_TEXT:
        std::memcpy(out, platform_text.data(), platform_text.size());
        return 0;
    }
    return 1;
}

} // namespace

void* hevcin_Video_GetAPIExt(uint32_t id) {
    return id == 1 ? reinterpret_cast<void*>(&hevcin_api_ext_query) : nullptr;
}
