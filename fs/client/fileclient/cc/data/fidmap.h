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

// The fid of the chunk that a caller used last. The caller keeps this record itself, and passes it
// to GetFidForOffset, which needs no lock as long as the offsets stay in this chunk. Never holds a
// hole.
struct SecondaryFid {
  static constexpr uint64_t NoChunk = UINT64_MAX;

  uint64_t chunkIdx = NoChunk;
  uint32_t cid = 0;
  uint32_t cinum = 0;
  uint32_t uniq = 0;
};

// The chunk map: which fid holds a byte of a file (pieces.h). A fid with container 0 stands for a
// hole, a chunk that has never been written.
//
// Owned by its client. Any thread may call; no lock is held while a server is asked.
class Fidmap {
 public:
  static constexpr bool IsUpdate = true;
  static constexpr int MaxFids = 64;  // chunks in an entry
  static constexpr size_t FidLruSz = 16384;
  static constexpr uint64_t FidEntryTimeout = 60;  // seconds
  // While a request is on its way, a truncation can replace the fid of its chunk, and the server
  // answers ESTALE. The request is then repeated once, with the chunk's present fid. If it gets
  // ESTALE again, it is repeated up to MaxReplacements times more, as long as the fid has changed
  // each time.
  static constexpr int MaxReplacements = 10;

  // Finds the fid that holds the byte at `offset`. Answers 0 or an error code. With `isUpdate` a
  // chunk that doesn't exist is allocated. Without, `*eof` becomes true if the server knows no such
  // chunk, and `fid` is left alone. `sfid` and `eof` may be null.
  int GetFidForOffset(ClusterClient* client, Inode* inode, uint64_t offset, bool isUpdate,
                      FidMsg* fid, SecondaryFid* sfid, bool* eof);

  // Answers the container of the byte at `offset`, without asking a server. If the map doesn't have
  // the chunk, it is the container of the file's first part.
  uint32_t CachedCid(const Inode& inode, uint64_t offset);

  // Call this when a server has answered ESTALE for the chunk at `offset`. Forgets the chunk's fid.
  void ClearEntryForOffset(Inode* inode, uint64_t offset);
  // Call this when the file has been truncated. Forgets the fids of all its chunks.
  void ClearAllEntriesForFid(const Fid& fid);
  // Call this when the file is opened. Forgets its holes, for no server tells that another client
  // has filled one. Keeps its fids: if another client has removed a chunk, the server answers
  // ESTALE.
  void ForgetHoles(const Fid& fid);

 private:
  // The file's primary fid, and the number of the entry in the file. So the entries of one file
  // stand next to each other in the map.
  using Key = std::tuple<uint32_t, uint32_t, uint32_t, uint64_t>;
  using Fids = std::array<Fid, MaxFids>;

  // The fids of consecutive chunks. The entry is in the LRU list unless it is being filled.
  struct FidEntry : ListLink<FidEntry> {
    void ForgetIfExpired();
    void ForgetHoles();

    Key key;
    uint64_t entryCTime = 0;  // steady ms
    uint64_t valid = 0;       // a bit for each of `fids`
    bool filling = false;     // a thread is asking a server for the fids, and others wait for it
    // Both are set while such a request is on its way, for its reply may then be out of date.
    bool overtaken = false;  // fids have become invalid, and the reply may still have them
    bool opened = false;  // the file was opened, and the reply may have holes that are filled now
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
