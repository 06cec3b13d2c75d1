#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs/client/quibra/cc/quibratopicfeed.h"

// What a consumer tells its application. Each face has its variants. They are called through
// ListenerImpl::CallBackLocked, and may end on any thread.
namespace vorl::fs {

// A consumer's own handle of a partition. Records and callbacks share it.
using FeedHandle = std::shared_ptr<QuibraTopicFeed>;
using FeedHandles = std::vector<FeedHandle>;

// Shared by its subscription and the calls that are under way.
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
  // The lists are those of a commit of all partitions. Who names the partitions knows them.
  virtual void OnCommitCompletion(const FeedHandles& feeds, std::span<const int64_t> offsets,
                                  int error) = 0;
};

}  // namespace vorl::fs
