// Is this build watched by the address or the thread sanitizer?
#pragma once

#if defined(__SANITIZE_ADDRESS__)
#define HEVCIN_ASAN 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define HEVCIN_ASAN 1
#endif
#endif
#if defined(__SANITIZE_THREAD__)
#define HEVCIN_TSAN 1
#elif defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define HEVCIN_TSAN 1
#endif
#endif
