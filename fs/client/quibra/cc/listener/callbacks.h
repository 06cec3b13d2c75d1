#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs/client/quibra/cc/quibratopicfeed.h"

// A consumer's callbacks into the application. The C functions and the Java natives each have
// classes of their own for them. They are called through ListenerImpl::CallBackLocked, and may be
// destroyed on any thread.
namespace vorl::fs {

// A consumer's own handle of a partition. Records and callbacks share it.
using FeedHandle = std::shared_ptr<QuibraTopicFeed>;
using FeedHandles = std::vector<FeedHandle>;

// Shared by the subscription and by calls that are under way.
class ListenerRebalanceCallback {
 public:
  virtual ~ListenerRebalanceCallback() = default;
  virtual void DoPartitionAssignCallback(const FeedHandles& feeds) = 0;
  virtual void DoPartitionRevokeCallback(const FeedHandles& feeds) = 0;
};
using RebalanceCallbackRef = std::shared_ptr<ListenerRebalanceCallback>;

// Owned by one commit, and called once at most.
class ListenerCommitCallback {
 public:
  virtual ~ListenerCommitCallback() = default;
  // After a commit of all partitions, the lists tell which were committed, and where. If the caller
  // has named the partitions, the lists are empty.
  virtual void OnCommitCompletion(const FeedHandles& feeds, std::span<const int64_t> offsets,
                                  int error) = 0;
};

}  // namespace vorl::fs
