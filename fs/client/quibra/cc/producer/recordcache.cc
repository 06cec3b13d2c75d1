#include "fs/client/quibra/cc/producer/recordcache.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "fs/common/prefetch.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(piece, size)
#define ASAN_UNPOISON_MEMORY_REGION(piece, size)
#endif

namespace vorl::fs {
namespace {

constexpr int PiecesInBundle = 256, MostBundles = 512;

struct Bundle {
  ~Bundle() {
    for (int i = 0; i < count; ++i) ::operator delete(pieces[i]);
  }

  int count = 0;
  void* pieces[PiecesInBundle];
};

// Of full bundles. Never destroyed, for threads go on while the process ends.
struct Depot {
  static Depot& Get() {
    static Depot& depot = *new Depot;
    return depot;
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

  std::mutex mtx;  // innermost
  int count = 0;
  Bundle* bundles[MostBundles];
};

// Plain data, for a program may destroy records after this thread's destructors have run.
struct ThreadsPieces {
  Bundle* bundle;
  int untilNextLook;  // into a depot that was empty
  bool hasEnded;
};
constinit thread_local ThreadsPieces own = {};

void Keep(Bundle* bundle) {
  struct AtEnd {
    ~AtEnd() { delete std::exchange(own, {nullptr, 0, true}).bundle; }
  };
  thread_local AtEnd atEnd;
  delete std::exchange(own.bundle, bundle);
}

}  // namespace

void* TakeRecordMemory() {
  if (!own.bundle || own.bundle->count == 0) {
    if (own.hasEnded || own.untilNextLook-- > 0) return ::operator new(RecordMemorySize);
    Bundle* const full = Depot::Get().Take();
    own.untilNextLook = full ? 0 : PiecesInBundle;
    if (!full) return ::operator new(RecordMemorySize);
    Keep(full);
  }
  Bundle& bundle = *own.bundle;
  void* const piece = bundle.pieces[--bundle.count];
  // Another processor has had it last.
  const char* const soon = static_cast<char*>(bundle.pieces[std::max(bundle.count - 4, 0)]);
  PrefetchToWrite(soon);
  PrefetchToWrite(soon + RecordMemorySize - 1);
  ASAN_UNPOISON_MEMORY_REGION(piece, RecordMemorySize);
  return piece;
}

void GiveRecordMemory(void* piece) {
  if (own.hasEnded) return ::operator delete(piece);
  if (own.bundle && own.bundle->count == PiecesInBundle) {
    Bundle* const full = std::exchange(own.bundle, nullptr);
    if (!Depot::Get().Put(full)) delete full;
  }
  if (!own.bundle) Keep(new Bundle);
  ASAN_POISON_MEMORY_REGION(piece, RecordMemorySize);
  own.bundle->pieces[own.bundle->count++] = piece;
}

}  // namespace vorl::fs
