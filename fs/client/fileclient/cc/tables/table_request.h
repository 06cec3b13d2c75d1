#pragma once

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

// What all requests to table servers have in common.
namespace vorl::fs {

constexpr RequestPolicy TableRequest(uint16_t procedure, const char* name, bool toMaster = true) {
  return {.program = DBServerProgramId,
          .procedure = procedure,
          .name = name,
          .isUpdate = toMaster,
          .ofTable = true};
}

// Adds the credentials of the user that the thread is bound to, and sends the request.
template <class Request, class Reply>
int SendAsCaller(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
                 Request* request, Reply* reply, const RequestOptions& options = {}) {
  if (const int err = client->AddCredentials(request->mutable_creds())) return err;
  return Send(client, policy, fid, *request, reply, options);
}

// The tablet is gone, or doesn't hold the key: it has to be looked up again.
inline bool IsTabletStale(int err) {
  return err == ESTALE || err == ERANGE;
}

// Slows down a loop that follows tablets, or is told to try again.
class RetryPace {
 public:
  // Call this when a row has got through: the next pauses are short again.
  void Progress() { *this = {}; }
  // Call this after a tablet was found stale. Pauses, but not the first time since Progress().
  void Relocated() {
    if (std::exchange(relocated_, true)) Pause();
  }
  void Pause() { Clock::Get().SleepFor(millis_ = nextMillis()); }
  int nextMillis() const { return std::min(millis_ + 100, 1000); }
  // Call this if the table's map still names `tablet`, which has just answered ESTALE. Answers
  // whether to ask it again: a server may refuse a tablet that moves earlier than the map names its
  // new place.
  bool HasPatienceWith(const Fid& tablet) {
    if (tablet != std::exchange(refusing_, tablet)) refusals_ = 0;
    return ++refusals_ < 7;
  }

 private:
  bool relocated_ = false;
  int millis_ = 0;
  Fid refusing_;  // the tablet that `refusals_` counts for
  int refusals_ = 0;
};

// Times an operation, if slow ones must be logged.
class SlowOperation {
 public:
  // 0 unless it has been slow.
  uint64_t MillisIfSlow() const {
    const uint64_t millis = threshold_ ? Clock::Get().SteadyMillis() - start_ : 0;
    return millis >= threshold_ ? millis : 0;
  }

 private:
  const uint64_t threshold_ = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  const uint64_t start_ = threshold_ ? Clock::Get().SteadyMillis() : 0;
};

// A key as a trace line may show it.
inline std::string Printable(std::string_view key) {
  char text[256];
  return DumpPrintableString(key.data(), key.size(), text, sizeof text);
}

}  // namespace vorl::fs
