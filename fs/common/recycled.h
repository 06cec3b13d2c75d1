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

// The memory of objects that are made on one thread and destroyed on another by the million: the
// worst that can happen to malloc. A class derives from it, and has its own pieces. Threads hand
// freed ones on in bundles. The process keeps some 10 MB of each class at most, and each thread
// one bundle.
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

  // Of full bundles.
  struct Depot {
    Depot() {
      pthread_key_create(&threadsEnd, EndThread);
      // Or a forked child could wait for a thread that it doesn't have.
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
    std::mutex mtx;  // innermost
    int count = 0;
    Bundle* bundles[MostBundles];
  };

  // Plain data, for a program may destroy objects after this thread's destructors have run.
  struct ThreadsPieces {
    Bundle* bundle;
    int untilNextLook;  // into a depot that was empty
    bool hasEnded;
  };

  // By a key, for programs have operations destroyed by theirs, after all C++ destructors.
  static void EndThread(void*) { delete std::exchange(own_, {nullptr, 0, true}).bundle; }

  // False, and it is gone, if nobody would free it at the thread's end.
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
    // Another processor has had it last.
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
  // Made as the library is loaded: a process may fork during its first use, and its child would
  // find it half made. Never destroyed, for threads go on while the process ends.
  static inline Depot& depot_ = *new Depot;
};

}  // namespace vorl::fs
