#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace vorl::fs {

struct DbClntPutBuffer;

// For each of many keys, the last buffer that has come with it. Its owner locks.
//
// A key is its hash, so two may pass for one. Hundreds of thousands come and go under the
// lock, a buffer's at a time: so they lie in one array, each at its place or soon behind it.
class KeyHolders {
 public:
  // Null if there is none.
  DbClntPutBuffer* Find(uint64_t key) const {
    return slots_.empty() ? nullptr : slots_[SlotOf(key)].holder;
  }

  // Calls `before` with each other holder whose place it takes.
  template <class Before = void (*)(DbClntPutBuffer*)>
  void Enter(
      std::span<const uint64_t> keys, DbClntPutBuffer* holder,
      Before before = [](DbClntPutBuffer*) {}) {
    if (2 * (count_ + keys.size()) > slots_.size()) Grow(2 * (count_ + keys.size()));
    ForEachSlot(keys, [&](Slot& slot, uint64_t key) {
      if (!slot.holder) ++count_;
      if (slot.holder && slot.holder != holder) before(slot.holder);
      slot = {key, holder};
    });
  }

  // Where nobody has taken its place.
  void Leave(std::span<const uint64_t> keys, const DbClntPutBuffer* holder) {
    ForEachSlot(keys, [&](Slot& slot, uint64_t) {
      if (slot.holder == holder) Remove(&slot - slots_.data());
    });
    if (count_ == 0 && slots_.size() > KeptSlots) slots_ = {};
  }

 private:
  struct Slot {
    uint64_t key;
    DbClntPutBuffer* holder;  // null: it is free
  };
  static constexpr size_t KeptSlots = 1 << 16;  // a mebibyte

  size_t mask() const { return slots_.size() - 1; }

  // The key's, or the free one that it would take.
  size_t SlotOf(uint64_t key) const {
    size_t i = key & mask();
    while (slots_[i].holder && slots_[i].key != key) i = (i + 1) & mask();
    return i;
  }

  template <class Visit>
  void ForEachSlot(std::span<const uint64_t> keys, Visit visit) {
    constexpr size_t Ahead = 8;  // on their way from memory
    for (size_t i = 0; i < keys.size(); ++i) {
      if (i + Ahead < keys.size()) __builtin_prefetch(&slots_[keys[i + Ahead] & mask()], 1);
      visit(slots_[SlotOf(keys[i])], keys[i]);
    }
  }

  void Grow(size_t atLeast) {
    std::vector<Slot> old(std::bit_ceil(atLeast));
    old.swap(slots_);
    for (const Slot& slot : old) {
      if (slot.holder) slots_[SlotOf(slot.key)] = slot;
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

  std::vector<Slot> slots_;  // a power of two, at most half full
  size_t count_ = 0;
};

}  // namespace vorl::fs
