// Memory comes from the host: every object and buffer of the decoder keeps the malloc/free pair that it was
// made with, and goes back to it. Running out of memory is always a std::bad_alloc.
#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

// The host's lookup function: the address of the service called `name`, or null.
using get_rc_t = void* (*)(const char* name);

// Two functions that belong together. Blocks are aligned as the C library's: for any fundamental type.
struct allocator_pair {
    void* (*malloc)(size_t) = std::malloc;
    void (*free)(void*) = std::free;

    void* allocate(size_t bytes) const {
        // A size of 0 may answer null without being a failure.
        if (void* block = malloc(bytes ? bytes : 1)) return block;
        throw std::bad_alloc();
    }

    bool operator==(const allocator_pair&) const = default;
};

// The host's "malloc" and "free" when it answers both, else the C library's two: never one of each.
allocator_pair host_allocator(get_rc_t lookup);

// Base of the decoder's classes, always the first one of the list. Make objects with make_object(); `delete`
// and std::unique_ptr end them, also through a pointer to any class between.
class CExtAllacator {
public:
    explicit CExtAllacator(const allocator_pair& memory) noexcept : memory_(memory) {}
    virtual ~CExtAllacator() = default;

    CExtAllacator(const CExtAllacator&) = delete;
    CExtAllacator& operator=(const CExtAllacator&) = delete;

    const allocator_pair& memory() const noexcept { return memory_; }

    // Out of line: where the compiler sees through to malloc, it calls the pair below mismatched.
    static void* operator new(size_t size, const allocator_pair& memory);
    // Called when a constructor throws.
    static void operator delete(void* block, const allocator_pair& memory) noexcept;
    // The pair lies in the object, so it has to be read before the destructor runs.
    static void operator delete(CExtAllacator* object, std::destroying_delete_t) noexcept;

private:
    allocator_pair memory_;
};

// Allocates a T from `memory` and constructs it with (memory, arguments...).
template <class T, class... Arguments>
std::unique_ptr<T> make_object(const allocator_pair& memory, Arguments&&... arguments) {
    static_assert(std::is_base_of_v<CExtAllacator, T>);
    static_assert(alignof(T) <= alignof(std::max_align_t), "use aligned_buffer_c for what needs more");
    return std::unique_ptr<T>(new (memory) T(memory, std::forward<Arguments>(arguments)...));
}

// The same pair for the standard containers, which have to be given one.
template <class T> struct host_allocator_of {
    using value_type = T;
    // A block stays with its pair when containers change hands.
    using propagate_on_container_move_assignment = std::true_type;
    using propagate_on_container_swap = std::true_type;

    host_allocator_of(const allocator_pair& pair) noexcept : memory(pair) {}
    template <class U> host_allocator_of(const host_allocator_of<U>& other) noexcept : memory(other.memory) {}

    T* allocate(size_t count) {
        static_assert(alignof(T) <= alignof(std::max_align_t));
        if (count > std::numeric_limits<size_t>::max() / sizeof(T)) throw std::bad_array_new_length();
        return static_cast<T*>(memory.allocate(count * sizeof(T)));
    }
    void deallocate(T* block, size_t) noexcept { memory.free(block); }

    template <class U> bool operator==(const host_allocator_of<U>& other) const {
        return memory == other.memory;
    }

    allocator_pair memory;
};
template <class T> using host_vector = std::vector<T, host_allocator_of<T>>;

// The next multiple of a unit.
constexpr size_t round_up(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

// The system finds memory when it is first written, page by page. For the buffer of a picture that can take
// longer than decoding some pictures; in large pages it takes a tenth.
inline constexpr size_t large_page = size_t{1} << 21;
void prefer_large_pages(void* data, size_t size) noexcept;

// A growable block of plain values, aligned to Alignment bytes, or to large pages where it is as long as one.
// New room is not initialised.
template <class T, size_t Alignment = 16> class aligned_buffer_c {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);
    static_assert((Alignment & (Alignment - 1)) == 0 && Alignment >= alignof(T));

public:
    explicit aligned_buffer_c(const allocator_pair& memory) noexcept : memory_(memory) {}
    aligned_buffer_c(const allocator_pair& memory, size_t count) : memory_(memory) { reserve(count); }
    ~aligned_buffer_c() { release(); }

    aligned_buffer_c(aligned_buffer_c&& other) noexcept
        : memory_(other.memory_),
          block_(std::exchange(other.block_, nullptr)),
          data_(std::exchange(other.data_, nullptr)),
          capacity_(std::exchange(other.capacity_, 0)) {}
    aligned_buffer_c& operator=(aligned_buffer_c&& other) noexcept {
        std::swap(memory_, other.memory_);
        std::swap(block_, other.block_);
        std::swap(data_, other.data_);
        std::swap(capacity_, other.capacity_);
        return *this;
    }

    // Makes room for `count` values and keeps those that were there. On std::bad_alloc nothing has changed.
    void reserve(size_t count) {
        if (count <= capacity_) return;
        if (count > std::numeric_limits<size_t>::max() / 2 / sizeof(T)) throw std::bad_alloc();
        size_t size = count * sizeof(T);
        // What nearly fills its last large page gets it whole.
        const size_t whole = round_up(size, large_page);
        if (whole - size <= size / 8) size = whole;
        const size_t alignment = size < large_page ? Alignment : std::max(Alignment, large_page);

        void* block = memory_.allocate(size + alignment - 1);
        const auto address = reinterpret_cast<uintptr_t>(block);
        T* data = reinterpret_cast<T*>((address + alignment - 1) & ~uintptr_t{alignment - 1});
        if (size >= large_page) prefer_large_pages(data, size);
        if (capacity_) std::memcpy(data, data_, capacity_ * sizeof(T));
        release();
        block_ = block;
        data_ = data;
        capacity_ = size / sizeof(T);
    }

    void release() noexcept {
        if (block_) memory_.free(block_);
        block_ = nullptr;
        data_ = nullptr;
        capacity_ = 0;
    }

    T* data() noexcept { return data_; }
    const T* data() const noexcept { return data_; }
    size_t capacity() const noexcept { return capacity_; }
    std::span<T> span() noexcept { return {data_, capacity_}; }

    T& operator[](size_t index) noexcept { return assert(index < capacity_), data_[index]; }
    const T& operator[](size_t index) const noexcept { return assert(index < capacity_), data_[index]; }

private:
    allocator_pair memory_;
    void* block_ = nullptr;
    T* data_ = nullptr;
    size_t capacity_ = 0;
};

// One plain object that needs more alignment than the host's blocks have.
template <class T> class aligned_object {
public:
    explicit aligned_object(const allocator_pair& memory) : place_(memory, 1) { new (place_.data()) T{}; }

    T& operator*() noexcept { return place_[0]; }
    T* operator->() noexcept { return place_.data(); }

private:
    aligned_buffer_c<T, alignof(T)> place_;
};
