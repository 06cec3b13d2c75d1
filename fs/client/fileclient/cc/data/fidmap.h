#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>
#include <unordered_map>

#include "fs/client/fileclient/cc/core/fid.h"

namespace vorl::fs {

class ClusterClient;
class Inode;

// A caller's own memo of the chunk that he used last: while he stays in it, he
// takes no lock. It never holds a hole.
struct SecondaryFid {
  static constexpr uint64_t NoChunk = UINT64_MAX;

  uint64_t chunkIdx = NoChunk;
  uint32_t cid = 0;
  uint32_t cinum = 0;
  uint32_t uniq = 0;
};

// The chunk map: which fid holds a byte of a file (pieces.h). A fid with container
// 0 is a hole.
//
// Owned by its client. Any thread may call; no lock is held while a server is asked.
class Fidmap {
 public:
  static constexpr bool IsUpdate = true;
  static constexpr int MaxFids = 64;  // chunks in an entry
  static constexpr size_t FidLruSz = 16384;
  static constexpr uint64_t FidEntryTimeout = 60;  // seconds

  // 0 or an error code. With `isUpdate` a chunk that doesn't exist is allocated.
  // Without, `*eof` tells that the server knows no such chunk, and `fid` is left
  // alone. `sfid` and `eof` may be null.
  int GetFidForOffset(ClusterClient* client, Inode* inode, uint64_t offset, bool isUpdate,
                      FidMsg* fid, SecondaryFid* sfid, bool* eof);

  // A server has answered 116 for the chunk at `offset`.
  void ClearEntryForOffset(Inode* inode, uint64_t offset);
  // The file has been truncated.
  void ClearAllEntriesForFid(const Fid& fid);
};

}  // namespace vorl::fs
