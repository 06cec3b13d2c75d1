#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "fs/common/prefetch.h"

namespace vorl::fs {

struct DbClntPutBuffer;

// Maps a row key's hash to the put buffer that was entered last with that key. Two keys with one
// hash pass for the same. Not thread-safe: the PutBuffers that owns this map locks.
//
// Only Reserve() needs memory. Call it for a buffer before Enter(), and Release() after Leave().
//
// Hundreds of thousands of keys come and go under the lock, all keys of a buffer at once. So this
// must be fast: the keys lie in one array, each at the place that its hash names or soon behind it.
// The array is made of spare pages, for new memory from the system would cost more time than all
// else that is done with a key. Without a reservation there is no array, for a process may have
// thousands of tables open.
class KeyHolders {
 public:
  // Null if no buffer was entered with this key.
  DbClntPutBuffer* Find(uint64_t key) const {
    return slots_.size() == 0 ? nullptr : slots_[PlaceOf(key)].holder;
  }

  // Makes room for `keys` keys of a buffer. `*room` is the number of keys for which this buffer has
  // room, and is updated.
  void Reserve(size_t keys, size_t* room) {
    if (keys <= *room) return;
    const size_t all = reserved_ + keys - *room;
    if (2 * all > slots_.size()) Grow(4 * all);
    reserved_ = all;
    *room = keys;
  }
  // Takes the room of a buffer back, but leaves it room for `keys` keys.
  void Release(size_t* room, size_t keys = 0) {
    reserved_ -= std::exchange(*room, keys) - keys;
    if (reserved_ == 0) slots_ = Slots();
  }

  // Makes `holder` the buffer of each of these keys. `keys` has size() and operator[]. Calls
  // `before` with each other buffer that had one of the keys until now.
  template <class Keys, class Before = void (*)(DbClntPutBuffer*)>
  void Enter(const Keys& keys, DbClntPutBuffer* holder, Before before = [](DbClntPutBuffer*) {}) {
    ForEachPlace(keys, [&](size_t place, uint64_t key) {
      Slot& slot = slots_[place];
      if (slot.holder && slot.holder != holder) before(slot.holder);
      slot = {key, holder};
    });
  }

  // Removes those of the keys that belong to `holder`, and not to a buffer that was entered later.
  template <class Keys>
  void Leave(const Keys& keys, const DbClntPutBuffer* holder) {
    ForEachPlace(keys, [&](size_t place, uint64_t) {
      if (slots_[place].holder == holder) Remove(place);
    });
  }

 private:
  struct Slot {
    uint64_t key;
    DbClntPutBuffer* holder;  // null if the slot is free
  };

  class Slots {
   public:
    static constexpr size_t InPage = 512;

    Slots() = default;
    // Makes at least `size` free slots, in whole pages.
    explicit Slots(size_t size);
    Slots(Slots&& other) noexcept : pages_(std::exchange(other.pages_, {})) {}
    Slots& operator=(Slots other) noexcept {
      pages_.swap(other.pages_);
      return *this;
    }
    ~Slots();

    size_t size() const { return pages_.size() * InPage; }
    Slot& operator[](size_t i) const { return pages_[i / InPage][i % InPage]; }

   private:
    std::vector<Slot*> pages_;
  };

  size_t mask() const { return slots_.size() - 1; }

  // The number of the slot where the key is, or would go.
  size_t PlaceOf(uint64_t key) const {
    size_t i = key & mask();
    while (slots_[i].holder && slots_[i].key != key) i = (i + 1) & mask();
    return i;
  }

  template <class Keys, class Visit>
  void ForEachPlace(const Keys& keys, Visit visit) {
    constexpr size_t Ahead = 8;  // how many keys before its use a slot is fetched from memory
    for (size_t i = 0; i < keys.size(); ++i) {
      if (i + Ahead < keys.size()) PrefetchToWrite(&slots_[keys[i + Ahead] & mask()]);
      visit(PlaceOf(keys[i]), keys[i]);
    }
  }

  void Grow(size_t atLeast) {
    const Slots old = std::exchange(slots_, Slots(std::bit_ceil(atLeast)));
    for (size_t i = 0; i < old.size(); ++i) {
      if (old[i].holder) slots_[PlaceOf(old[i].key)] = old[i];
    }
  }

  // Frees a slot. Keys behind it that aren't at the place that their hash names move up, or
  // PlaceOf() would no longer find them.
  void Remove(size_t hole) {
    for (size_t i = (hole + 1) & mask(); slots_[i].holder; i = (i + 1) & mask()) {
      const size_t place = slots_[i].key & mask();
      if (((i - place) & mask()) < ((i - hole) & mask())) continue;
      slots_[std::exchange(hole, i)] = slots_[i];
    }
    slots_[hole].holder = nullptr;
  }

  // Their number is a power of two. At most half of them are reserved, and a quarter after Grow().
  Slots slots_;
  size_t reserved_ = 0;
};

}  // namespace vorl::fs
