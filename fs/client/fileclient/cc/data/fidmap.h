#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/rpc/intrusive_list.h"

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
  // Each truncation that crosses a request can put another fid in the place of its chunk's.
  // After the first it follows so many more.
  static constexpr int MaxReplacements = 10;

  // 0 or an error code. With `isUpdate` a chunk that doesn't exist is allocated.
  // Without, `*eof` tells that the server knows no such chunk, and `fid` is left
  // alone. `sfid` and `eof` may be null.
  int GetFidForOffset(ClusterClient* client, Inode* inode, uint64_t offset, bool isUpdate,
                      FidMsg* fid, SecondaryFid* sfid, bool* eof);

  // The container of the byte at `offset`, without a call: the file's own one if the chunk
  // isn't known.
  uint32_t CachedCid(const Inode& inode, uint64_t offset);

  // A server has answered ESTALE for the chunk at `offset`.
  void ClearEntryForOffset(Inode* inode, uint64_t offset);
  // The file has been truncated.
  void ClearAllEntriesForFid(const Fid& fid);
  // Call this when the file is opened. Forgets its holes, for no server tells that another client
  // has filled one. Keeps its fids: if another client has removed a chunk, the server answers
  // ESTALE.
  void ForgetHoles(const Fid& fid);

 private:
  // Primary fid and number of the entry: a file's entries stand together.
  using Key = std::tuple<uint32_t, uint32_t, uint32_t, uint64_t>;
  using Fids = std::array<Fid, MaxFids>;

  // Of consecutive chunks. It is in the LRU list unless it is being filled.
  struct FidEntry : ListLink<FidEntry> {
    void ForgetIfExpired();
    void ForgetHoles();

    Key key;
    uint64_t entryCTime = 0;  // steady ms
    uint64_t valid = 0;       // a bit for each of `fids`
    bool filling = false;     // a thread asks the server, others wait for it
    bool overtaken = false;   // meanwhile fids have died: its answer may hold them
    bool opened = false;      // meanwhile the file was opened: its answer may hold old holes
    Fids fids;
  };

  static Key KeyOf(const Fid& pfid, uint64_t feId) {
    return {pfid.cid(), pfid.cinum(), pfid.uniq(), feId};
  }
  int Find(ClusterClient* client, Inode* inode, uint64_t offset, uint64_t chunkIdx, bool isUpdate,
           std::optional<Fid>* found);
  FidEntry* EntryLocked(const Key& key);
  template <class Work>
  void ForEachEntryLocked(const Fid& fid, Work work);
  int Fill(ClusterClient* client, Inode* inode, uint64_t offset, uint64_t chunkIdx, bool isUpdate,
           FidEntry* entry, std::unique_lock<std::mutex>& lock, std::optional<Fid>* found);

  std::mutex mtx_;  // guards all
  std::condition_variable filled_;
  std::map<Key, FidEntry> map_;
  List<FidEntry, FidEntry> lru_;  // the oldest in front
};

}  // namespace vorl::fs
