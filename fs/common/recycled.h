#pragma once

#include <pthread.h>

#include <algorithm>
#include <climits>
#include <cstddef>
#include <mutex>
#include <new>
#include <utility>

#include "fs/common/poison.h"
#include "fs/common/prefetch.h"

namespace vorl::fs {

// Reuses the memory of objects that are made on one thread and destroyed on another, by the
// million: malloc is slow at just that. A class derives from this one, and gets its own stock of
// free pieces. Threads pass them on in bundles. For each such class the process keeps at most some
// 10 MB of free pieces, and each thread one bundle.
template <class Object>
class Recycled {
 public:
  static void* operator new(size_t) { return Take(); }
  static void operator delete(void* piece) { Give(piece); }

 private:
  static constexpr int PiecesInBundle = 256;

  struct Bundle {
    ~Bundle() {
      for (int i = 0; i < count; ++i) ::operator delete(pieces[i]);
    }

    int count = 0;
    void* pieces[PiecesInBundle];
  };

  // The full bundles that all threads share.
  struct Depot {
    Depot() {
      pthread_key_create(&threadsEnd, EndThread);
      // Holds the lock while the process forks. If another thread held it at that moment, the child
      // would wait forever, for it doesn't have that thread.
      const auto unlock = [] { depot_.mtx.unlock(); };
      pthread_atfork([] { depot_.mtx.lock(); }, unlock, unlock);
    }

    Bundle* Take() {
      std::lock_guard<std::mutex> hold(mtx);
      return count > 0 ? bundles[--count] : nullptr;
    }
    bool Put(Bundle* bundle) {
      std::lock_guard<std::mutex> hold(mtx);
      if (count == MostBundles) return false;
      bundles[count++] = bundle;
      return true;
    }

    static constexpr int MostBundles = (10 << 20) / PiecesInBundle / sizeof(Object);

    pthread_key_t threadsEnd = PTHREAD_KEYS_MAX;
    std::mutex mtx;  // no other lock is taken while this one is held
    int count = 0;
    Bundle* bundles[MostBundles];
  };

  // What one thread keeps. Has no destructor, for a program may still destroy objects after the
  // destructors of the thread's C++ objects have run.
  struct ThreadsPieces {
    Bundle* bundle;
    // The depot was empty when the thread last asked it for a bundle. It asks again after this many
    // allocations.
    int untilNextLook;
    bool hasEnded;
  };

  // A pthread key calls this when the thread ends, after the destructors of all its C++ objects.
  // Keys of the program may destroy objects even later: their memory goes back to the heap.
  static void EndThread(void*) { delete std::exchange(own_, {nullptr, 0, true}).bundle; }

  // Gives the calling thread `bundle` in place of its old one. If EndThread can't be registered,
  // nothing would free the bundle when the thread ends: then this function deletes it and answers
  // false.
  static bool Keep(Bundle* bundle) {
    const bool kept = pthread_setspecific(depot_.threadsEnd, &own_) == 0;
    delete (kept ? std::exchange(own_.bundle, bundle) : bundle);
    return kept;
  }

  static void* Take() {
    ThreadsPieces& own = own_;
    if (!own.bundle || own.bundle->count == 0) {
      if (own.hasEnded || own.untilNextLook-- > 0) return ::operator new(sizeof(Object));
      Bundle* const full = depot_.Take();
      own.untilNextLook = full ? 0 : PiecesInBundle;
      if (!full || !Keep(full)) return ::operator new(sizeof(Object));
    }
    Bundle& bundle = *own.bundle;
    void* const piece = bundle.pieces[--bundle.count];
    // Fetches the piece that will be taken in the fourth call from now. Another processor has used
    // it last, so it isn't in this one's cache.
    const char* const soon = static_cast<char*>(bundle.pieces[std::max(bundle.count - 4, 0)]);
    for (size_t i = 0; i < sizeof(Object); i += 64) PrefetchToWrite(soon + i);
    PrefetchToWrite(soon + sizeof(Object) - 1);
    ASAN_UNPOISON_MEMORY_REGION(piece, sizeof(Object));
    return piece;
  }

  static void Give(void* piece) {
    ThreadsPieces& own = own_;
    if (own.hasEnded) return ::operator delete(piece);
    if (own.bundle && own.bundle->count == PiecesInBundle) {
      Bundle* const full = std::exchange(own.bundle, nullptr);
      if (!depot_.Put(full)) delete full;
    }
    if (!own.bundle) {
      Bundle* const empty = new (std::nothrow) Bundle;
      if (!empty || !Keep(empty)) return ::operator delete(piece);
    }
    ASAN_POISON_MEMORY_REGION(piece, sizeof(Object));
    own.bundle->pieces[own.bundle->count++] = piece;
  }

  static inline constinit thread_local ThreadsPieces own_ = {};
  // Made when the library is loaded. If its first use made it, the process could fork at that
  // moment, and the child would find it half made. Never destroyed, for threads go on while the
  // process ends.
  static inline Depot& depot_ = *new Depot;
};

}  // namespace vorl::fs
