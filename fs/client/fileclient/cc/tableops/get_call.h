#pragma once

#include <sys/uio.h>

#include <atomic>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/common/stats.h"

// What the two kinds of get have in common.
namespace vorl::fs {

struct ArenaChainDeleter {
  void operator()(Arena* head) const { apiCommonFreeArenas(head); }
};
// An arena, and all behind it.
using ArenaChain = std::unique_ptr<Arena, ArenaChainDeleter>;

ArenaChain getNewArena(StatsCounter* made);
// Takes as long as `front` is.
void Prepend(ArenaChain front, ArenaChain* chain);

// One tablet's answer. The `batchOp` of a get points at this.
struct FetchedRows {
  const GetResponse* reply = nullptr;
  iovec iov = {};
};

// Of one call, on its stack. Its requests may run on any thread; all that they touch here is
// `updateSchema`, and the `batchOp` of their own gets.
struct GetCall {
  // No get has a row then.
  GetCall(std::vector<ApiCommonGet*>& vorlGets, bool flush, Inode* table, ClusterClient* cluster);

  // Sends the puts that a get of this key is to see, if the caller wants that.
  void FlushFor(const StringRef& key) const;
  // 0 also for one that has no row.
  int Deliver(ApiCommonGet* get, Arena* userArena) const;
  void UpdateSchemaIfOld() const;
  void HandOver(ArenaChain arenas) const;

  std::vector<ApiCommonGet*>& gets;
  const bool shouldFlush;
  Inode* const inode;
  ClusterClient* const client;
  CredentialsMsg creds;
  std::atomic<bool> updateSchema{false};
};

// What a get asks for, for as long as this lives.
struct GetParts {
  explicit GetParts(ApiCommonGet* of)
      : get(of), filter(of->getFilterMsg()), key(of->getKey()), rc(of->getRowConstraint()) {}
  ~GetParts() {
    get->releaseRowConstraint(rc);
    get->releaseFilterMsg(filter);
    get->releaseKey(key);
  }
  GetParts(const GetParts&) = delete;

  ApiCommonGet* const get;
  FilterMsg* const filter;
  StringRef* const key;
  ApiCommonRowConstraint* const rc;
};

}  // namespace vorl::fs
