#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "fs/common/arena.h"

namespace vorl::fs {

// A chained hash table whose number of buckets never changes. If it lives in an arena, its memory
// is freed in one step with the arena's.
//
// Insert doesn't look for duplicates: a key that is inserted again hides its older entry until
// Remove has taken the newer one away. An Iterator visits bucket after bucket, and in each of them
// the newest entry first. The caller locks, and owns what keys and values point at.
//
// H is the type of the function that maps a key to 64 bits, E that of the function that tells
// whether two keys are equal. The compiler can inline function objects, but not function pointers.
template <class K, class V, class H = uint64_t (*)(K), class E = bool (*)(K, K)>
class HashTable {
  struct Entry {
    K key_;
    Entry* next_;
    V value_;
  };

 public:
  HashTable(uint32_t numBuckets, H hash, E equals, Arena* arena = nullptr)
      : numBuckets_(numBuckets ? numBuckets : 1),
        reciprocal_(UINT64_MAX / numBuckets_),
        Fptr_(std::move(hash)),
        Cptr_(std::move(equals)),
        arena_(arena) {
    // An arena frees its memory without calling destructors.
    VORL_ASSERT(!arena || (std::is_trivially_destructible_v<Entry> && alignof(Entry) <= 8));
    table_ = static_cast<Entry**>(Allocate(sizeof(Entry*) * numBuckets_));
    std::fill_n(table_, numBuckets_, nullptr);
  }

  ~HashTable() {
    if (arena_) return;
    for (uint32_t i = 0; i < numBuckets_; ++i) {
      for (Entry *entry = table_[i], *next; entry; entry = next) {
        next = entry->next_;
        Free(entry);
      }
    }
    ::operator delete(table_);
  }

  HashTable(const HashTable&) = delete;
  HashTable& operator=(const HashTable&) = delete;

  void Insert(K key, V value) {
    Entry** bucket = &table_[Hash(key)];
    *bucket = new (Allocate(sizeof(Entry))) Entry{std::move(key), *bucket, std::move(value)};
    ++numElements_;
  }

  // Answers V() if the table doesn't have the key.
  V Lookup(const K& key) const { return LookupWithHash(key, Hash(key)); }

  // Lookup in two steps: Hash answers the number of the key's bucket, and LookupWithHash searches
  // that bucket.
  uint32_t Hash(const K& key) const {
    // This computes Fptr_(key) % numBuckets_ without a division, which is slow. The quotient that
    // the reciprocal gives is right or 1 too small.
    const uint64_t hash = Fptr_(key);
    const uint64_t quotient = static_cast<unsigned __int128>(hash) * reciprocal_ >> 64;
    const uint64_t rest = hash - quotient * numBuckets_;
    return rest >= numBuckets_ ? rest - numBuckets_ : rest;
  }
  V LookupWithHash(const K& key, uint32_t bucket) const {
    for (const Entry* entry = table_[bucket]; entry; entry = entry->next_) {
      if (Cptr_(entry->key_, key)) return entry->value_;
    }
    return V();
  }

  void Remove(const K& key) {
    for (Entry** link = &table_[Hash(key)]; *link; link = &(*link)->next_) {
      Entry* entry = *link;
      if (!Cptr_(entry->key_, key)) continue;
      *link = entry->next_;
      --numElements_;
      if (!arena_) Free(entry);
      return;
    }
  }

  uint32_t numBuckets() const { return numBuckets_; }
  uint32_t size() const { return numElements_; }

  //   for (Table::Iterator it(&table); it.IsValid(); it.Next()) ...
  // The current entry may be removed before Next is called.
  class Iterator {
   public:
    Iterator() = default;
    explicit Iterator(const HashTable* table) { Init(table); }

    void Init(const HashTable* table) {
      *this = Iterator();
      htable_ = table;
      Next();
    }
    bool IsValid() const { return cur_ != nullptr; }
    const K& Key() const { return cur_->key_; }
    const V& Value() const { return cur_->value_; }
    void Next() {
      cur_ = next_;
      while (!cur_ && curIdx_ + 1 < htable_->numBuckets_) cur_ = htable_->table_[++curIdx_];
      next_ = cur_ ? cur_->next_ : nullptr;
    }

   private:
    const HashTable* htable_ = nullptr;
    int64_t curIdx_ = -1;
    const Entry* cur_ = nullptr;
    const Entry* next_ = nullptr;
  };

 private:
  void* Allocate(size_t bytes) {
    return arena_ ? arena_->AllocateAligned(bytes) : ::operator new(bytes);
  }
  static void Free(Entry* entry) {
    std::destroy_at(entry);
    ::operator delete(entry);
  }

  const uint32_t numBuckets_;
  uint32_t numElements_ = 0;
  const uint64_t reciprocal_;
  Entry** table_;
  [[no_unique_address]] const H Fptr_;
  [[no_unique_address]] const E Cptr_;
  Arena* const arena_;
};

}  // namespace vorl::fs
