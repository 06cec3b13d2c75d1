#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/quibra/cc/listener/feedbuffer.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {

class ListenerImpl;

// One request of a MessageFetcher, and what it has brought.
//
// Its fetcher fills it, and takes the outcome, under listenerMtx_. In between one thread runs it
// with no lock held, and touches only the item and the scanners in its slots.
class FetcherWorkItem {
 public:
  // One partition.
  struct Slot {
    FeedRef feed;
    uint64_t epoch;
    int64_t position;
    std::shared_ptr<Scanner> scanner;  // made when it is needed, if there is none

    enum Outcome { Failed, NoResponse, Empty, Progress } outcome = Failed;
    int bytesAdded = 0;
    int err = 0;  // poll gets it
  };

  explicit FetcherWorkItem(bool helper) : helper_(helper) {}

  // Asks `binding_` for all its partitions, and hands their rows to the scanners.
  void FetchMessages(ListenerImpl* listener, ClusterClient* client);
  // Call this if memory was short. A message that has found no memory for a part of it can't be
  // used again.
  void RenewMessages() {
    MessageFetchRequest().Swap(&req_);
    MessageFetchResponse().Swap(&resp_);
  }

  const bool helper_;
  bool busy_ = false;       // it has been filled
  bool hasThread_ = false;  // a thread of the pool runs it, or it is queued there
  RpcBinding* binding_ = nullptr;
  uint64_t populatedAtSeq_ = 0;
  uint64_t startedAt_ = 0;
  std::vector<Slot> slots_;
  int err_ = 0;  // of the whole fetch

  MessageFetchRequest req_;
  MessageFetchResponse resp_;

 private:
  bool AddRequest(Slot* slot);
  void UpdateFeedBuffer(const ScanResponse& response, iovec* payload, Slot* slot);
};

}  // namespace vorl::fs
