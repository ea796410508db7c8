// Where parameter sets are kept: the newest one for each id, and older ones for as long as pictures use them.
#pragma once

#include "platform/allocator.hpp"
#include "syntax/limits.hpp"

#include <array>
#include <atomic>
#include <cassert>
#include <cstdint>
#include <cstring>

namespace dec_hevc_core {

// Besides one set for each id, every picture can hold an older one, and hosts look at one. Use counts change
// atomically; everything else is for the thread that parses.
template <class Set, unsigned Ids> class parameter_set_history_c {
public:
    explicit parameter_set_history_c(const allocator_pair& memory) : memory_(memory) {}
    virtual ~parameter_set_history_c() {
        for (Set* entry : entries_)
            if (entry) memory_.free(entry);
    }
    parameter_set_history_c(const parameter_set_history_c&) = delete;
    parameter_set_history_c& operator=(const parameter_set_history_c&) = delete;

    const allocator_pair& memory() const { return memory_; }

    // The newest set with this id, or null.
    Set* current(unsigned id) const { return id < Ids ? current_[id] : nullptr; }
    // The set received last; null once it has been dropped.
    const Set* last_stored() const { return current_[last_id_]; }

    // The same, for the host: it may look at this set until it gets another one, whatever is stored and
    // dropped meanwhile.
    const Set& show_last_stored() { return *(shown_ = last_stored()); }

    // A picture holds the sets that it is decoded with.
    void hold(const Set& set) { uses(set).fetch_add(1, std::memory_order_relaxed); }
    void release(const Set& set) {
        const uint32_t before = uses(set).fetch_sub(1, std::memory_order_acq_rel);
        assert(before > 0);
        if (before == 1) unused(const_cast<Set&>(set));
    }

    // Makes a copy of `set` the current one for `id`. Null when every entry is in use; throws std::bad_alloc.
    Set* store(unsigned id, const Set& set) {
        Set* const entry = free_entry();
        if (!entry) return nullptr;
        std::memcpy(static_cast<void*>(entry), &set, sizeof set); // padding too: sets are compared as bytes
        entry->sequence_number = sequence_counter_++;
        entry->activated = 0;
        entry->use_count = 1;
        if (Set* before = current_[id]) release(*before);
        last_id_ = uint8_t(id);
        return current_[id] = entry;
    }

    // The current set for `id` has been received once more.
    void repeat(unsigned id) { last_id_ = uint8_t(id); }

    // Takes the id of the set received last out of use.
    void drop_last_stored() {
        if (Set* set = current_[last_id_]) release(*set);
        current_[last_id_] = nullptr;
    }

    // Forgets all sets, also those that are held: their holders must not release them any more.
    void clear() {
        current_ = {};
        sequence_counter_ = 0;
        for (Set* entry : entries_)
            if (entry && uses(*entry).exchange(0, std::memory_order_acq_rel)) unused(*entry);
    }

protected:
    virtual void unused(Set&) {}

private:
    Set* free_entry() {
        for (Set*& entry : entries_) {
            if (!entry) {
                entry = static_cast<Set*>(memory_.allocate(sizeof(Set)));
                entry->use_count = 0;
            }
            if (entry != shown_ && uses(*entry).load(std::memory_order_acquire) == 0) return entry;
        }
        return nullptr;
    }

    // Every set that anyone can hold lies in an entry, and entries are not const.
    static std::atomic_ref<uint32_t> uses(const Set& set) {
        return std::atomic_ref<uint32_t>(const_cast<Set&>(set).use_count);
    }

    allocator_pair memory_;
    uint32_t sequence_counter_ = 0;
    std::array<Set*, Ids> current_{};
    std::array<Set*, Ids + max_pictures + 1> entries_{}; // made when first needed
    const Set* shown_ = nullptr;
    uint8_t last_id_ = 0; // of the set received last
};

template <class Set> using parameter_set_store_t = parameter_set_history_c<Set, 16>;

} // namespace dec_hevc_core
