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
#include "fs/client/fileclient/cc/data/removals.h"

namespace vorl::fs {

// For InodeTab::CreateOrUpdate().
struct InodeUpdate {
  // The file's attributes. If both are given, `attrMsg` counts.
  const ClientFileAttr* fattr = nullptr;
  const AttrMsg* attrMsg = nullptr;
  WriteStamp asked = NoStamp;  // from before the request for them (InodeTab::Stamp)

  bool getRef = false;           // gives the inode one more reference
  bool touch = false;            // the attributes count as fresh from now on
  bool updateIfCreated = false;  // an inode that exists takes the attributes over, too
};

// The open-file table, which is also the attribute cache. An inode is
//
//   in use    it has a reference (the file is open) or a pin (some work needs it)
//   cached    found by its fid, and at the young end of the LRU list
//   detached  in use, but no longer found: after a forced Invalidate
//   free      at the old end of the list
//
// The call that drops an inode's last reference or pin releases it. A table's inode then stays
// cached, and any other becomes free. If the file is marked for deletion, it is removed on the
// server. So hold no lock when you drop a reference or a pin.
//
// Owned by its client. Any thread may call.
class InodeTab {
 public:
  static constexpr size_t ITabSz = 4097;
  // Once there are this many inodes, cached ones are reused for other files. There is no limit for
  // inodes in use.
  static constexpr size_t MaxInodeCount = 12288;

  explicit InodeTab(ClusterClient* client) : client_(client) { remnants_.reserve(MaxRemnants); }

  ClusterClient* client() const { return client_; }

  // Note this before a request whose reply brings attributes, and pass it as `asked` along with
  // these.
  WriteStamp Stamp() { return ++stamp_; }

  // Finds the inode of a file, or makes it. A new inode takes over the attributes. With `getRef`,
  // answers null if the inode has too many references. Without `getRef` the inode may be reused for
  // another file at any time.
  Inode* CreateOrUpdate(const Fid& fid, const InodeUpdate& update);
  Inode* Lookup(const Fid& fid) { return CreateOrUpdate(fid, {}); }
  void CacheThisInode(const Fid& fid, const AttrMsg& attrMsg, WriteStamp asked = NoStamp) {
    CreateOrUpdate(fid,
                   {.attrMsg = &attrMsg, .asked = asked, .touch = true, .updateIfCreated = true});
  }
  void Release(Inode* inode);
  // Gives back a reference, like Release, but ignores null and an inode without references.
  void DecrementRef(Inode* inode);
  // Forgets a file. Without `force`, does so only if its inode isn't in use. With `force`, first
  // waits until the file's buffers are written.
  void Invalidate(const Fid& fid, bool force);

  // Pins keep an inode for its file without making the file count as open.

  // The caller has a reference or a pin already.
  void Pin(Inode* inode);
  // Pins the inode of a file and answers it. Null if the file isn't in this table.
  Inode* PinIfCached(const Fid& fid);
  void Unpin(Inode* inode);

  // What is cached.

  // Answers whether this table has the file's attributes, and they are still good. Only then
  // `fattr` is filled, but for its name. `fattr` may be null.
  bool FillFattrFromInodeCache(const Fid& fid, ClientFileAttr* fattr);
  // Answers 0 and the size if the file is in use, else 1.
  int FileSizeFromCache(const Fid& fid, uint64_t* size);
  // Call this when a server has `told` the size of a file. Answers the size that counts. That is
  // the cached one if the server may not have had all of this client's writes, or if another reply
  // may be newer.
  uint64_t SizeAfterReply(const Fid& fid, uint64_t told, WriteStamp asked);
  // Fills `fattr` with the attributes that a server has `told`, and with the size that counts.
  // Later look-ups then answer no older size.
  void NoteAttrs(const Fid& fid, const AttrMsg& told, WriteStamp asked, ClientFileAttr* fattr);
  // Whether a buffer of the file has been written since `asked` was noted.
  bool HasWrittenSince(const Fid& fid, WriteStamp asked);
  // How often this client has the file open. Doesn't enter the file into this table.
  uint32_t OpenCount(const Fid& fid);
  bool HasPendingBuffers(const Fid& fid);
  void UpdateFattrMTime(const Fid& fid, const AttrMsg& attrMsg);
  // Call this when the file's attributes have changed. The next caller that needs them asks the
  // server. Streams on the file go on.
  void OutdateAttrs(const Fid& fid);
  // Call this when the file has changed from `size` on. Cached pages from there on, or from the
  // file's end on if that is lower, are then out of date.
  void IncrementVersion(const Fid& fid, uint64_t size);
  // Call this after a truncation. `size` is the file's new size, or empty if the reply was lost, so
  // that the file may have been truncated or not. False if the file isn't in this table.
  bool Truncated(const Fid& fid, std::optional<uint64_t> size);
  // Call this if the server couldn't be asked for the size after a truncation. The next open of the
  // file then asks for it.
  void DoubtSize(const Fid& fid);
  // Whether writes have crossed the last truncation: they had been sent before its reply came, but
  // weren't answered yet. Waits until they are.
  bool AwaitCrossedWrites(const Fid& fid);
  // Call this after AwaitCrossedWrites, with the size that the server has `told` when asked again.
  // Adds what has been written since the truncation.
  void SettleSize(const Fid& fid, uint64_t told, WriteStamp asked);

  // Buffered writes (write.cc). Both answer the file's write error, or 0 if the file isn't in this
  // table.

  // Returns once all that was written to the file is on the server.
  int FlushBuffers(const Fid& fid);
  // Returns once the buffers that start at or below `size` are on the server. Also marks the cached
  // pages from `size` on as out of date.
  int FlushBuffers(const Fid& fid, uint64_t size);

  // Files that are removed while they are open.

  // Notes the file's name and directory. The caller has a reference, and has just found the file
  // under this name.
  void SetPlace(Inode* inode, const Fid& dir, std::string_view name);
  // Call this when a name of the file has been renamed. If the new name is ".fuse" with the old
  // name or with the fid behind it, in the same directory, the file is hidden from now on. Its
  // noted name then doesn't change when another name of the file is renamed.
  void Renamed(const Fid& fid, const Fid& srcDir, std::string_view src, const Fid& dstDir,
               std::string_view dst);
  // Marks an open file for deletion: when its inode is released, the noted name is removed on the
  // server, as the user of the thread that calls this now. It isn't removed if it belongs to
  // another file by then. Answers the inode with one more reference, which the caller gives back by
  // DecrementRef. Null if the file isn't open.
  Inode* MarkDelete(const Fid& fid, const Fid& parentFid);
  // Call this before you remove a name of the file. Answers like MarkDelete, and then you must hide
  // the file. Null if the name can go for good, because the file isn't open or has a hidden name
  // already. `removal` is then under way until you reset it.
  Inode* MarkDeleteOrBegin(const Fid& fid, const Fid& parentFid,
                           std::optional<Removals::Removal>* removal);
  // Takes the mark back. The caller has a reference.
  void UnmarkDelete(Inode* inode);
  bool IsMarkedForDelete(const Fid& fid);
  // Call this when another client has removed the file's name, or has hidden the file. From then on
  // this client removes no name when the file is closed: a name that the file still has belongs to
  // another hard link. Changes nothing if this client has hidden the file itself. The caller has a
  // reference.
  void HiddenElsewhere(Inode* inode);
  Removals& removals() { return removals_; }

  size_t numInodes();

  // For the table client: the bytes of tablet maps and index lists that it has cached.
  std::atomic<uint64_t> tableCachedInfoSize_{0};
  // Calls `visit` for each table that isn't in use, until it answers false. Begins with the table
  // that wasn't used for longest. `visit` runs under the mutex of this object.
  void ForEachUnusedTable(const std::function<bool(TableState&)>& visit);

 private:
  friend class Inode;

  // What is kept of a file's inode once that has been released. A reply may arrive only then,
  // though its request was sent before the file was last written or truncated. The remnant shows
  // that the size in this reply is out of date.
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
  Inode* MarkDeleteLocked(const Fid& fid, const Fid& parentFid);
  Inode* NewInodeLocked(const Fid& fid);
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
  std::atomic<WriteStamp> lastRemnant_{NoStamp};  // the stamp when the last remnant was made

  Removals removals_;

  // Lock order: the path cache's mutex, itabMtx_, a bucket's lock, Inode::sizeLock_.
  std::mutex itabMtx_;  // guards all below
  std::deque<Inode> inodes_;
  Buckets<Inode, &Inode::hashNext_, ITabSz> itab_;
  List<Inode, Inode> lru_;  // cached and free inodes; the front one is reused next
  List<Inode, Inode> detached_;
  // Used as a ring. Its room is reserved from the start, for releasing an inode mustn't need
  // memory.
  std::vector<Remnant> remnants_;
  size_t numRemnants_ = 0;  // how many there have ever been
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
