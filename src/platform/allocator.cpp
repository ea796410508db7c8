#include "platform/allocator.hpp"

#include <sys/mman.h>

allocator_pair host_allocator(get_rc_t lookup) {
    if (!lookup) return {};
    void* const allocate = lookup("malloc");
    void* const release = lookup("free");
    if (!allocate || !release) return {};
    return {reinterpret_cast<void* (*)(size_t)>(allocate), reinterpret_cast<void (*)(void*)>(release)};
}

// Only advice: where the system can't follow it, all is as before.
void prefer_large_pages(void* data, size_t size) noexcept { madvise(data, size, MADV_HUGEPAGE); }

void* CExtAllacator::operator new(size_t size, const allocator_pair& memory) { return memory.allocate(size); }

void CExtAllacator::operator delete(void* block, const allocator_pair& memory) noexcept {
    memory.free(block);
}

void CExtAllacator::operator delete(CExtAllacator* object, std::destroying_delete_t) noexcept {
    const allocator_pair memory = object->memory_;
    void* const block = dynamic_cast<void*>(object);
    object->~CExtAllacator();
    memory.free(block);
}
