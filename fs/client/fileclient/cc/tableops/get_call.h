#pragma once

#include <sys/uio.h>

#include <atomic>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/common/stats.h"

// What apiCommonGet and apiCommonMultiTabletGet have in common.
namespace vorl::fs {

struct ArenaChainDeleter {
  void operator()(Arena* head) const { apiCommonFreeArenas(head); }
};
// Owns an arena and all arenas behind it in its chain.
using ArenaChain = std::unique_ptr<Arena, ArenaChainDeleter>;

ArenaChain getNewArena(StatsCounter* made);
// Puts all arenas of `front` before those of `chain`. It walks through `front`, so that should be
// the shorter one.
void Prepend(ArenaChain front, ArenaChain* chain);

// The rows that one tablet has answered. The `batchOp` of a get points to the FetchedRows that hold
// its row.
struct FetchedRows {
  const GetResponse* reply = nullptr;
  iovec iov = {};
};

// What the requests of one call share; it lives on the call's stack. The requests may run on any
// thread. They change only `updateSchema` here, and the `batchOp` of their own gets.
struct GetCall {
  // Resets the `batchOp` of all gets, so that none has a row yet.
  GetCall(std::vector<ApiCommonGet*>& vorlGets, bool flush, Inode* table, ClusterClient* cluster);

  // If `shouldFlush` is set, sends the buffered puts of this key, so that a get sees them.
  void FlushFor(const StringRef& key) const;
  // Hands the get its row. Answers 0 also if no reply has brought a row for it.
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

// The parts of one get. They are released when this object ends.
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
