#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/data/buckets.h"
#include "fs/client/fileclient/cc/data/inode.h"

namespace vorl::fs {

// The open-file table, which is also the attribute cache. An inode is
//
//   in use    somebody has a reference (it is open) or a pin (work points at it)
//   cached    found by its fid, and at the young end of the LRU list
//   detached  in use, but no longer found: after a forced Invalidate
//   free      at the old end of the list
//
// Who drops the last reference or pin releases it: a table stays cached, all else
// is free, and a marked file is removed on the server. So he must hold no lock.
//
// Owned by its client. Any thread may call.
class InodeTab {
 public:
  static constexpr size_t ITabSz = 4097;
  // From here on cached inodes are recycled. Those in use have no limit.
  static constexpr size_t MaxInodeCount = 12288;

  explicit InodeTab(ClusterClient* client) : client_(client) { remnants_.reserve(MaxRemnants); }

  ClusterClient* client() const { return client_; }

  // To be noted before a request whose reply brings attributes, and passed as `asked`.
  WriteStamp Stamp() const { return stamp_; }

  // Finds or makes the inode. A new one takes the attributes, from `attrMsg` if both
  // are given; one that exists only with `updateIfCreated`. Null if it has too many
  // references. Without `getRef` the answer may be another file's at any time.
  Inode* CreateOrUpdate(const Fid& fid, const ClientFileAttr* fattr, const AttrMsg* attrMsg,
                        bool getRef, bool touch, bool updateIfCreated, bool* inodeCreated = nullptr,
                        bool isTable = false, WriteStamp asked = NoStamp);
  Inode* Lookup(const Fid& fid) {
    return CreateOrUpdate(fid, nullptr, nullptr, false, false, false);
  }
  void CacheThisInode(const Fid& fid, const AttrMsg& attrMsg, WriteStamp asked = NoStamp) {
    CreateOrUpdate(fid, nullptr, &attrMsg, false, true, true, nullptr, false, asked);
  }
  void Release(Inode* inode);
  // The same, but null and an inode without references are ignored.
  void DecrementRef(Inode* inode);
  // Without `force`, only if it isn't in use. With, it waits for the file's buffers.
  void Invalidate(const Fid& fid, bool force);

  // Pins keep an inode for its file without making the file count as open.

  // The caller has a reference or a pin already.
  void Pin(Inode* inode);
  // Null if the table doesn't have it.
  Inode* PinIfCached(const Fid& fid);
  void Unpin(Inode* inode);

  // What is cached.

  // 0 if the table has the file; `usable` then tells whether `fattr`, which may be
  // null and keeps its name, was filled. Else 1.
  int FillFattrFromInodeCache(const Fid& fid, ClientFileAttr* fattr, bool isFuse,
                              bool* usable = nullptr);
  // 0 for a file in use, else 1.
  int FileSizeFromCache(const Fid& fid, uint64_t* size);
  // The size for a caller, after a server has told this one: the cached size if the
  // server can't have known of all writes.
  uint64_t SizeAfterReply(const Fid& fid, uint64_t told, WriteStamp asked);
  // The same for all attributes of a reply.
  void TellAttrs(const Fid& fid, const AttrMsg& told, WriteStamp asked, ClientFileAttr* fattr);
  // Whether a buffer of the file has been written since then.
  bool HasWrittenSince(const Fid& fid, WriteStamp asked);
  // How often it is open. Makes no entry.
  uint32_t OpenCount(const Fid& fid);
  bool HasPendingBuffers(const Fid& fid);
  void UpdateFattrMTime(const Fid& fid, const AttrMsg& attrMsg);
  // They have changed, and are to be fetched anew. Streams go on.
  void OutdateAttrs(const Fid& fid);
  // Cached pages from `size` on, or from the file's end if that is lower, are stale.
  void IncrementVersion(const Fid& fid, uint64_t size);
  // The file has this size on the server now; without one, nobody has heard whether it has been
  // truncated. False if the table doesn't have it.
  bool Truncated(const Fid& fid, std::optional<uint64_t> size);
  // The server couldn't be asked what size a truncation has left.
  void DoubtSize(const Fid& fid);
  // Whether writes have crossed that: they had left, and were unanswered. Waits for them.
  bool AwaitCrossedWrites(const Fid& fid);
  // Then this is the size that the server told, without what has been written since.
  void SettleSize(const Fid& fid, uint64_t told, WriteStamp asked);

  // Buffered writes (write.cc). Both answer the file's write error; 0 if the table
  // doesn't have it.

  // Returns once all is on the server.
  int FlushBuffers(const Fid& fid);
  // Only what starts at or below `size`; cached pages from there on are stale.
  int FlushBuffers(const Fid& fid, uint64_t size);

  // Files that are removed while they are open.

  // The caller has a reference, and has just met the file under this name.
  void SetPlace(Inode* inode, const Fid& dir, std::string_view name);
  // A name of the file has been moved. ".fuse" and the old name, or ".fuse" and the
  // fid, in the same directory, is a hidden name: other links don't move that place.
  void Renamed(const Fid& fid, const Fid& srcDir, std::string_view src, const Fid& dstDir,
               std::string_view dst);
  // If the file is open: at its release its place is unlinked, for the calling thread's
  // user, provided that is still this file. The answer has a further reference, for
  // DecrementRef. Null if it isn't open.
  Inode* MarkDelete(const Fid& fid, const Fid& parentFid);
  // Takes the mark back. The caller has a reference.
  void UnmarkDelete(Inode* inode);
  bool IsMarkedForDelete(const Fid& fid);
  // Whether it is in use, and has a hidden name.
  bool IsHidden(const Fid& fid);
  // Another client has taken the name away, so any that is known here, now or later, is
  // another link's and must stay. The caller has a reference.
  void HiddenElsewhere(Inode* inode);

  size_t numInodes();

  // For the table client: the bytes of tablet maps and index lists that it has cached.
  std::atomic<uint64_t> tableCachedInfoSize_{0};
  // Shows the tables that nobody uses, the longest unused first, until `visit` says
  // false. It runs under the table's mutex.
  void ForEachUnusedTable(const std::function<bool(TableState&)>& visit);

 private:
  friend class Inode;

  // What is left of a file's inode, for replies that were asked for before its last
  // buffer was written or it was truncated, and come when the table has forgotten it.
  struct Remnant {
    Fid fid;
    uint64_t size;
    WriteStamp lastWritten;
    WriteStamp lastTruncated;
    WriteStamp released;
  };
  static constexpr size_t MaxRemnants = 4096;

  static size_t BucketOf(const Fid& fid) {
    return (fid.uniq() + fid.cinum() + 2 * fid.cid()) % ITabSz;
  }
  static bool InUse(const Inode& inode) { return inode.ref_ > 0 || inode.pins_ > 0; }

  Inode* FindLocked(const Fid& fid) const;
  template <class Work>
  bool WithAttrsOf(const Fid& fid, Work work);
  template <class Work>
  void ForEachInUseLocked(const Fid& fid, Work work);
  bool AddRefLocked(Inode* inode);
  Inode* NewInodeLocked(const Fid& fid, bool isTable);
  void KeepRemnantLocked(const Remnant& remnant);
  void RecallWritesLocked(Inode* inode, WriteStamp asked);
  void RemoveFromHashLocked(Inode* inode);
  void InvalidateLocked(Inode* inode);
  void LruPushLocked(Inode* inode);
  void LruPopLocked(Inode* inode);
  Inode* PinIfWritten(const Fid& fid);
  void DropRef(Inode* inode, std::unique_lock<std::mutex> lock);
  void ReleaseIfUnused(Inode* inode, std::unique_lock<std::mutex> lock);
  void UnlinkIfStillThere(const Fid& fid, const Inode::Place& place);

  ClusterClient* const client_;
  std::atomic<WriteStamp> stamp_{NoStamp + 1};
  std::atomic<WriteStamp> lastRemnant_{NoStamp};  // when the youngest was left

  // Lock order: the path cache's mutex, itabMtx_, a bucket's lock, Inode::sizeLock_.
  std::mutex itabMtx_;  // guards all below
  std::deque<Inode> inodes_;
  Buckets<Inode, &Inode::hashNext_, ITabSz> itab_;
  List<Inode, Inode> lru_;  // the next to be recycled in front
  List<Inode, Inode> detached_;
  // A ring with room from the start, for the end of an inode must need no memory.
  std::vector<Remnant> remnants_;
  size_t numRemnants_ = 0;  // that there have ever been
  int numTableInodes_ = 0;
  int numInodesInLru_ = 0;
  int numTableInodesInLru_ = 0;
  uint64_t lastUpdateTime_ = 0;
};

// A reference that is given back with its scope, unless somebody takes it over by release().
struct ReleaseInode {
  void operator()(Inode* inode) const { inode->iTab()->Release(inode); }
};
using InodeRef = std::unique_ptr<Inode, ReleaseInode>;

}  // namespace vorl::fs
