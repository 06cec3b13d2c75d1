#pragma once

#include <cstdint>

#include "fs/common/dispatch.h"
#include "fs/rpc/call.h"

namespace vorl::fs {

// Finds the call that a reply belongs to. RPC thread only.
class CallTable {
 public:
  // Call this each time that the call's request has been given an epoch. A reply that came before
  // that can't be for this call.
  void Add(RpcWorkArea* wa) { Bucket(wa->callId, wa->callEpoch).PushBack(wa); }

  // Each binding numbers its own calls, so several calls may have this id: `isIt` tells whether a
  // call is the right one.
  template <class Test>
  RpcWorkArea* Find(uint32_t callId, uint32_t epoch, const Test& isIt) {
    Calls& calls = Bucket(callId, epoch);
    for (RpcWorkArea* wa = calls.Front(); wa; wa = calls.Next(wa)) {
      if (wa->callId == callId && wa->callEpoch == epoch && isIt(*wa)) return wa;
    }
    return nullptr;
  }

 private:
  static constexpr int CallsTabSize = 513;
  using Calls = List<RpcWorkArea, InCallTable>;

  Calls& Bucket(uint32_t callId, uint32_t epoch) {
    return callsTab_[(callId + epoch) % CallsTabSize];
  }

  Calls callsTab_[CallsTabSize];
};

// Ends calls that take too long: a wheel whose slots are 100 ms apart. RPC thread only.
class CallTimer {
 public:
  // Starts the wheel, which then turns as long as the process lives.
  void Start() { KickTimer(); }

  // How many ticks a time-out lasts.
  static uint64_t Ticks(uint64_t millis);

  void RememberWA(RpcWorkArea* wa);
  uint64_t era() const { return rpcStartEra_; }  // ticks since the start

  // One tick of the wheel: ends the calls that are due and increments the era.
  void RunCallTimer();

 private:
  static constexpr uint64_t TickMillis = 100;
  static constexpr uint64_t Slots = 3000;

  void KickTimer();
  static void TimeoutCall(RpcWorkArea* wa);

  List<RpcWorkArea, InTimer> running_[Slots];
  uint64_t rpcStartEra_ = 0;  // ticks since the start
  GlobalDispatchWA callTimerWA_;
};

}  // namespace vorl::fs
