#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "fs/common/prefetch.h"

namespace vorl::fs {

struct DbClntPutBuffer;

// For each of many keys, the last buffer that has come with it. Its owner locks.
//
// A key is its hash, so two may pass for one. Hundreds of thousands come and go under the
// lock, a buffer's at a time: so they lie in one array, each at its place or soon behind it.
// That is made of spare pages, for each flush empties it, and memory that is new to the
// process takes longer than all else that is done with a key. Empty it has none, for a process
// may have thousands of tables open.
class KeyHolders {
 public:
  // Null if there is none.
  DbClntPutBuffer* Find(uint64_t key) const {
    return slots_.size() == 0 ? nullptr : slots_[PlaceOf(key)].holder;
  }

  // After this, entering so many can't fail for lack of memory.
  void MakeRoom(size_t keys) {
    if (2 * (count_ + keys) > slots_.size()) Grow(4 * (count_ + keys));
  }

  // `keys` has them by number, as an array does. Calls `before` with each other holder whose
  // place it takes.
  template <class Keys, class Before = void (*)(DbClntPutBuffer*)>
  void Enter(
      const Keys& keys, DbClntPutBuffer* holder, Before before = [](DbClntPutBuffer*) {}) {
    MakeRoom(keys.size());
    ForEachPlace(keys, [&](size_t place, uint64_t key) {
      Slot& slot = slots_[place];
      if (!slot.holder) ++count_;
      if (slot.holder && slot.holder != holder) before(slot.holder);
      slot = {key, holder};
    });
  }

  // Where nobody has taken its place.
  template <class Keys>
  void Leave(const Keys& keys, const DbClntPutBuffer* holder) {
    if (count_ == 0) return;  // who has taken its places has left before
    ForEachPlace(keys, [&](size_t place, uint64_t) {
      if (slots_[place].holder == holder) Remove(place);
    });
    if (count_ == 0) slots_ = Slots();
  }

 private:
  struct Slot {
    uint64_t key;
    DbClntPutBuffer* holder;  // null: it is free
  };

  class Slots {
   public:
    static constexpr size_t InPage = 512;

    Slots() = default;
    // All of them free, in whole pages.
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

  // Where the key is, or else would go.
  size_t PlaceOf(uint64_t key) const {
    size_t i = key & mask();
    while (slots_[i].holder && slots_[i].key != key) i = (i + 1) & mask();
    return i;
  }

  template <class Keys, class Visit>
  void ForEachPlace(const Keys& keys, Visit visit) {
    constexpr size_t Ahead = 8;  // on their way from memory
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

  // Those behind it that aren't at their place move up, or they would no longer be found.
  void Remove(size_t hole) {
    for (size_t i = (hole + 1) & mask(); slots_[i].holder; i = (i + 1) & mask()) {
      const size_t place = slots_[i].key & mask();
      if (((i - place) & mask()) < ((i - hole) & mask())) continue;
      slots_[std::exchange(hole, i)] = slots_[i];
    }
    slots_[hole].holder = nullptr;
    --count_;
  }

  Slots slots_;  // a power of two, at most half full, and less after it has grown
  size_t count_ = 0;
};

}  // namespace vorl::fs
