#include "fs/client/fileclient/cc/data/inodetab.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/common/assert.h"
#include "fs/common/clock.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataInodetab;

constexpr uint32_t FreshSeconds = 2;

using Hold = std::lock_guard<std::mutex>;
using Lock = std::unique_lock<std::mutex>;

bool IsHiddenFormOf(std::string_view name, std::string_view src, const Fid& fid) {
  constexpr std::string_view Prefix = ".fuse";
  if (!name.starts_with(Prefix)) return false;
  name.remove_prefix(Prefix.size());
  return name == src || name == std::to_string(fid.cid()) + "." + std::to_string(fid.cinum()) +
                                    "." + std::to_string(fid.uniq());
}

}  // namespace

InodeTab* NewInodeTab(ClusterClient* client) {
  return new InodeTab(client);
}

void RoomDeleter::operator()(InodeTab* itab) const {
  delete itab;
}

// The caller holds itabMtx_, or the lock of the fid's bucket.
Inode* InodeTab::FindLocked(const Fid& fid) const {
  return itab_.Find(BucketOf(fid), [&](const Inode& inode) { return inode.primaryFid_ == fid; });
}

// Calls `work` with the file's inode, and holds the inode's sizeLock_ meanwhile. False if the file
// isn't in this table.
template <class Work>
bool InodeTab::WithAttrsOf(const Fid& fid, Work work) {
  Hold inBucket(itab_.LockOf(BucketOf(fid)));
  Inode* const inode = FindLocked(fid);
  if (!inode) return false;
  Hold hold(inode->sizeLock_);
  work(inode);
  return true;
}

// Calls `work` for each inode of this file that is in use. The file may have several, for detached
// ones count, too.
template <class Work>
void InodeTab::ForEachInUseLocked(const Fid& fid, Work work) {
  if (Inode* const inode = FindLocked(fid); inode && InUse(*inode)) work(inode);
  for (Inode* inode = detached_.Front(); inode; inode = detached_.Next(inode)) {
    if (inode->primaryFid_ == fid) work(inode);
  }
}

Inode* InodeTab::CreateOrUpdate(const Fid& fid, const InodeUpdate& update) {
  GTRACE(Inode, DEBUG, "itab::upd >%llu.%llu.%llu getRef %lld", FID_ARGS(fid), update.getRef);
  // Each open passes here, and each reply that may tell a larger size. From then on, all streams on
  // the file must see what other clients have written before.
  if (update.getRef || update.updateIfCreated) client_->fidmap_->ForgetHoles(fid);
  Hold hold(itabMtx_);
  Inode* inode = FindLocked(fid);
  const bool isNew = !inode;
  if (isNew) {
    inode = NewInodeLocked(fid);
  } else {
    GTRACE(Inode, DEBUG, "itab::upd %llu.%llu.%llu cache hit, %p", FID_ARGS(fid), inode);
    LruPopLocked(inode);
  }

  if (isNew || update.updateIfCreated) {
    RecallWritesLocked(inode, update.asked);
    if (update.attrMsg) {
      inode->SetAttrsFromMsg(*update.attrMsg, update.touch, update.asked);
    } else if (update.fattr) {
      inode->SetAttrs(*update.fattr, update.touch, update.asked);
    }
  }
  if (isNew) {
    // Enter the inode only now that it has its attributes: threads that search a bucket don't wait
    // for itabMtx_, and may find it at once.
    itab_.Add(BucketOf(fid), inode);
    numTableInodes_ += inode->isTable_ = inode->IsTable();
    GTRACE(Inode, DEBUG, "itab::upd %s %llu.%llu.%llu create inode %p, #ino %lld #table ino %lld",
           inode->name(), FID_ARGS(fid), inode, inodes_.size(), numTableInodes_);
  }

  if (update.getRef) return AddRefLocked(inode) ? inode : nullptr;
  if (!InUse(*inode)) {
    GTRACE(Inode, DEBUG, "itab::upd  %llu.%llu.%llu return %p to lru", FID_ARGS(fid), inode);
    LruPushLocked(inode);
  }
  return inode;
}

bool InodeTab::AddRefLocked(Inode* inode) {
  if (inode->ref_ == Inode::MaxInodeRefCount) {
    GTRACE(Inode, ERROR,
           "itab::upd File already opened maximum number of times, failing CreateOrUpdate of fid "
           "%llu.%llu.%llu",
           FID_ARGS(inode->primaryFid_));
    return false;
  }
  ++inode->ref_;
  return true;
}

// Answers an inode for a new file. The caller has to enter it into its bucket.
Inode* InodeTab::NewInodeLocked(const Fid& fid) {
  Inode* inode = lru_.Front();
  if (!inode || (inode->valid_ && inodes_.size() < MaxInodeCount)) {
    inode = &inodes_.emplace_back(this, fid);
    GTRACE(Inode, DEBUG, "itab:lrupophead > created new inode %p", inode);
  } else {
    VORL_ASSERT(!InUse(*inode));
    LruPopLocked(inode);
    if (inode->valid_) {
      GTRACE(Inode, DEBUG, "itab:lrupophead > recycled inode %p", inode);
      GTRACE(Inode, DEBUG, "itab::upd  %llu.%llu.%llu recycle %p, prev %llu.%llu.%llu",
             FID_ARGS(fid), inode, FID_ARGS(inode->primaryFid_));
      RemoveFromHashLocked(inode);
    } else {
      GTRACE(Inode, DEBUG, "itab:lrupophead > recycled invalid inode %p", inode);
    }
    numTableInodes_ -= inode->isTable_;
    std::destroy_at(inode);
    std::construct_at(inode, this, fid);
  }
  inode->lastUpdateTime_ = lastUpdateTime_;
  GTRACE(Inode, DEBUG,
         "itab:lrupophead > num inodes - %lld, num table inodes - %lld, num inodes in lru - %lld, "
         "num table inodes in lru - %lld",
         inodes_.size(), numTableInodes_, numInodesInLru_, numTableInodesInLru_);
  return inode;
}

void InodeTab::KeepRemnantLocked(const Remnant& remnant) {
  if (remnants_.size() < MaxRemnants) remnants_.emplace_back();
  remnants_[numRemnants_++ % MaxRemnants] = remnant;
  lastRemnant_ = remnant.released;
}

void InodeTab::RecallWritesLocked(Inode* inode, WriteStamp asked) {
  if (asked == NoStamp) return;
  for (size_t age = 1; age <= remnants_.size(); ++age) {
    const Remnant* const old = &remnants_[(numRemnants_ - age) % MaxRemnants];
    if (asked >= old->released) return;
    if (old->fid != inode->primaryFid_) continue;
    if (asked >= std::max(old->lastWritten, old->lastTruncated)) return;
    Hold hold(inode->sizeLock_);
    if (inode->lastTruncated_ > old->released) return;
    inode->fattr_.fileSize = std::max(inode->fattr_.fileSize, old->size);
    inode->lastWritten_ = std::max(inode->lastWritten_, old->lastWritten);
    inode->lastTruncated_ = std::max(inode->lastTruncated_, old->lastTruncated);
  }
}

// Only here an inode ceases to be valid.
void InodeTab::RemoveFromHashLocked(Inode* inode) {
  if (Hold hold(inode->sizeLock_);
      inode->lastWritten_ != NoStamp || inode->lastTruncated_ != NoStamp) {
    KeepRemnantLocked({inode->primaryFid_, inode->fattr_.fileSize, inode->lastWritten_,
                       inode->lastTruncated_, stamp_});
  }
  itab_.Remove(BucketOf(inode->primaryFid_), inode);
  inode->valid_ = false;
}

void InodeTab::LruPushLocked(Inode* inode) {
  if (!inode->valid_) inode->table_.Reset();
  if (inode->valid_) {
    lru_.PushBack(inode);
  } else {
    lru_.PushFront(inode);
  }
  Hold hold(inode->sizeLock_);
  inode->inlru_ = true;
  ++numInodesInLru_;
  numTableInodesInLru_ += inode->isTable_;
  lastUpdateTime_ = std::max(lastUpdateTime_, inode->lastUpdateTime_);
}

void InodeTab::LruPopLocked(Inode* inode) {
  if (!std::exchange(inode->inlru_, false)) return;
  inode->Unlink();
  --numInodesInLru_;
  numTableInodesInLru_ -= inode->isTable_;
}

void InodeTab::Release(Inode* inode) {
  Lock lock(itabMtx_);
  VORL_ASSERT(inode->ref_ > 0);
  DropRef(inode, std::move(lock));
}

void InodeTab::DecrementRef(Inode* inode) {
  Lock lock(itabMtx_);
  if (!inode || inode->ref_ == 0) return;
  DropRef(inode, std::move(lock));
}

// Drops a reference. After the last one, nothing more will be written into the file's open buffer,
// so it is sent.
void InodeTab::DropRef(Inode* inode, Lock lock) {
  if (--inode->ref_ > 0) return;
  if (inode->pins_ == 0 || !inode->writesIfAny_) return ReleaseIfUnused(inode, std::move(lock));
  const std::shared_ptr<FileWrites> writes = inode->writesIfAny_.load()->shared_from_this();
  lock.unlock();
  writes->HandOver();
}

void InodeTab::Pin(Inode* inode) {
  Hold hold(itabMtx_);
  VORL_ASSERT(InUse(*inode));
  ++inode->pins_;
}

Inode* InodeTab::PinIfCached(const Fid& fid) {
  Hold hold(itabMtx_);
  Inode* const inode = FindLocked(fid);
  if (!inode) return nullptr;
  LruPopLocked(inode);
  ++inode->pins_;
  return inode;
}

// Pins the file's inode if it is in use and has been written. One that is merely cached isn't
// pinned, for Unpin would drop it from the cache.
Inode* InodeTab::PinIfWritten(const Fid& fid) {
  Hold hold(itabMtx_);
  Inode* const inode = FindLocked(fid);
  if (!inode || !InUse(*inode) || !inode->writesIfAny_) return nullptr;
  ++inode->pins_;
  return inode;
}

void InodeTab::Unpin(Inode* inode) {
  Lock lock(itabMtx_);
  VORL_ASSERT(inode->pins_ > 0);
  --inode->pins_;
  ReleaseIfUnused(inode, std::move(lock));
}

void InodeTab::ReleaseIfUnused(Inode* inode, Lock lock) {
  if (InUse(*inode)) return;
  VORL_ASSERT(!inode->inlru_);
  const Fid fid = inode->primaryFid_;
  const bool marked = std::exchange(inode->markDeleted_, false);
  const bool unlinks = marked && inode->primary_;
  const Inode::Place place = std::exchange(inode->place_, {});
  std::shared_ptr<const currentUserInfo> user = std::move(inode->markedBy_);

  if (inode->valid_ && !marked && inode->IsTable()) {
    GTRACE(Inode, DEBUG, "itab:rel >%llu.%llu.%llu back to lru tail %p", FID_ARGS(fid), inode);
  } else if (inode->valid_) {
    GTRACE(Inode, DEBUG, "itab:rel >%llu.%llu.%llu back to lru head %p", FID_ARGS(fid), inode);
    RemoveFromHashLocked(inode);
  }
  LruPushLocked(inode);
  std::optional<Removals::Removal> removal;
  if (unlinks && !place.name.empty()) removal.emplace(&removals_, fid);
  // Unlock before the request below. If its server is dead, other threads must not wait for this
  // table meanwhile.
  lock.unlock();

  if (!removal) return;
  ThreadIdentity asMarker(std::move(user));
  UnlinkIfStillThere(fid, place);
}

void InodeTab::UnlinkIfStillThere(const Fid& fid, const Inode::Place& place) {
  const FidMsg dir = place.dir.ToMsg();
  const char* const name = place.name.c_str();
  FidMsg found;
  int err = client_->LookupFid(name, &found, /*resolve_last=*/false, {.startFid = &dir});
  if (err == 0 && Fid(found) == fid) {
    err = client_->Unlink(&dir, name, &found);
    Invalidate(fid, false);  // the lookup has cached it again
  }
  if (err) GTRACE(Inode, ERROR, "Unlink failed on file %s with error %d \n", name, err);
}

void InodeTab::Invalidate(const Fid& fid, bool force) {
  // Later opens and truncations won't find this inode. If it still had buffers, these would
  // overwrite what comes later.
  if (force) FlushBuffers(fid);
  Hold hold(itabMtx_);
  Inode* const inode = FindLocked(fid);
  if (!inode || (InUse(*inode) && !force)) return;
  GTRACE(Inode, DEBUG, "itab:inval >%llu.%llu.%llu back to lru %p", FID_ARGS(fid), inode);
  InvalidateLocked(inode);
}

void InodeTab::InvalidateLocked(Inode* inode) {
  RemoveFromHashLocked(inode);
  LruPopLocked(inode);
  if (InUse(*inode)) {
    detached_.PushBack(inode);
  } else {
    LruPushLocked(inode);
  }
}

bool InodeTab::FillFattrFromInodeCache(const Fid& fid, ClientFileAttr* fattr) {
  bool filled = false;
  GTRACE(Inode, DEBUG, "itab:fill >%llu.%llu.%llu", FID_ARGS(fid));
  const uint32_t now = Clock::Get().WallSeconds();
  const auto fill = [&](Inode* inode) {
    // A table that is only open for a change of its schema may have no attributes.
    if (!inode->fattr_.valid) return;
    filled = now - inode->lastTouched_ <= FreshSeconds || inode->fattr_.IsTable();
    if (!filled) return;
    GTRACE(Inode, DEBUG, "itab:fill  %llu.%llu.%llu cache hit, copied fattrs from %p ",
           FID_ARGS(fid), inode);
    if (!fattr) return;
    static_cast<PlainFileAttr&>(*fattr) = inode->fattr_;
    fattr->volAttr.reset();
  };
  if (!WithAttrsOf(fid, fill) || filled) return filled;

  Hold hold(itabMtx_);
  Inode* const inode = FindLocked(fid);
  if (!inode) return false;
  {
    Hold attrs(inode->sizeLock_);
    fill(inode);
  }
  if (filled || InUse(*inode)) return filled;
  GTRACE(Inode, DEBUG, "itab:fill  %llu.%llu.%llu cache hit, but stale, recyc %p", FID_ARGS(fid),
         inode);
  InvalidateLocked(inode);
  return false;
}

int InodeTab::FileSizeFromCache(const Fid& fid, uint64_t* size) {
  Hold hold(itabMtx_);
  const Inode* const inode = FindLocked(fid);
  if (!inode || !InUse(*inode)) return 1;
  *size = inode->fileSize();
  return 0;
}

uint64_t InodeTab::SizeAfterReply(const Fid& fid, uint64_t told, WriteStamp asked) {
  uint64_t size = told;
  WithAttrsOf(fid, [&](Inode* inode) { size = inode->SizeAfterReplyLocked(told, asked); });
  // Look at lastRemnant_ only after the search: an inode that is released first leaves its remnant,
  // and then its bucket.
  if (asked >= lastRemnant_) return size;

  Hold hold(itabMtx_);
  Inode forgotten(this, fid);
  Inode* inode = FindLocked(fid);
  if (!inode) inode = &forgotten;
  RecallWritesLocked(inode, asked);
  Hold attrs(inode->sizeLock_);
  return inode->SizeAfterReplyLocked(told, asked);
}

void InodeTab::NoteAttrs(const Fid& fid, const AttrMsg& told, WriteStamp asked,
                         ClientFileAttr* fattr) {
  // A record that has described another file must not keep that file's type.
  if (fattr->fid != fid) fattr->valid = false;
  GetAttrFromMsg(told, fattr);
  fattr->fid = fid;
  fattr->asked = asked;
  if (!told.has_size()) return;
  fattr->fileSize = SizeAfterReply(fid, told.size(), asked);

  // Without this, the next look-up could answer the old size again. On a mount, the daemon may know
  // a size of an open file that the server doesn't know yet.
  bool isNews = false;
  WithAttrsOf(fid, [&](Inode* inode) {
    isNews = inode->fattr_.fileSize != fattr->fileSize;
    if (asked >= inode->lastAsked_) inode->NoteTimeLocked(told, asked);  // else it may be old
  });
  if (isNews && !(client_->isFuseClient_ && OpenCount(fid) > 0)) CacheThisInode(fid, told, asked);
}

bool InodeTab::HasWrittenSince(const Fid& fid, WriteStamp asked) {
  bool written = false;
  WithAttrsOf(fid, [&](Inode* inode) { written = asked < inode->lastWritten_; });
  return written;
}

uint32_t InodeTab::OpenCount(const Fid& fid) {
  Hold hold(itabMtx_);
  const Inode* const inode = FindLocked(fid);
  return inode ? inode->ref_ : 0;
}

bool InodeTab::HasPendingBuffers(const Fid& fid) {
  Hold hold(itabMtx_);
  const Inode* const inode = FindLocked(fid);
  return inode && inode->ref_ > 0 && inode->HasUnwrittenBuffers();
}

void InodeTab::UpdateFattrMTime(const Fid& fid, const AttrMsg& attrMsg) {
  WithAttrsOf(fid, [&](Inode* inode) { inode->UpdateFattrMTimeLocked(attrMsg); });
}

void InodeTab::OutdateAttrs(const Fid& fid) {
  WithAttrsOf(fid, [](Inode* inode) { inode->lastTouched_ = 0; });
}

void InodeTab::IncrementVersion(const Fid& fid, uint64_t size) {
  WithAttrsOf(fid, [&](Inode* inode) {
    inode->NoteChangeFromLocked(std::min(size, inode->fattr_.fileSize));
  });
}

bool InodeTab::Truncated(const Fid& fid, std::optional<uint64_t> size) {
  Inode* const written = PinIfWritten(fid);
  bool cached;
  {
    Lock noWrites;
    const uint64_t unsentEnd = written ? written->writes()->Truncated(&noWrites) : 0;
    Hold hold(itabMtx_);
    cached = WithAttrsOf(fid, [&](Inode* inode) {
      if (size) inode->fattr_.fileSize = std::max(*size, unsentEnd);
      inode->sizeIsUnsure_ = !size;
      inode->lastTruncated_ = ++stamp_;
    });
    if (!cached && size) {
      const WriteStamp now = ++stamp_;
      KeepRemnantLocked({fid, *size, NoStamp, now, now});
    }
  }
  if (written) Unpin(written);
  return cached;
}

void InodeTab::DoubtSize(const Fid& fid) {
  WithAttrsOf(fid, [](Inode* inode) { inode->sizeIsUnsure_ = true; });
}

bool InodeTab::AwaitCrossedWrites(const Fid& fid) {
  Inode* const inode = PinIfWritten(fid);
  if (!inode) return false;
  const bool crossed = inode->writes()->AwaitCrossed();
  Unpin(inode);
  return crossed;
}

void InodeTab::SettleSize(const Fid& fid, uint64_t told, WriteStamp asked) {
  Inode* const written = PinIfWritten(fid);
  {
    Lock noWrites;
    const uint64_t later = written ? written->writes()->EndSinceTruncation(&noWrites) : 0;
    WithAttrsOf(fid, [&](Inode* inode) {
      if (asked < inode->lastTruncated_) return;  // the later truncation will settle the size
      // If the server had all writes when it told the size, that size counts as it is: another
      // client may have truncated the file, too.
      const bool hadAll = inode->unwritten_ == 0 && inode->lastWritten_ <= asked;
      if (written) inode->fattr_.fileSize = hadAll ? told : std::max(told, later);
      inode->sizeIsUnsure_ = false;
    });
  }
  if (written) Unpin(written);
}

void InodeTab::SetPlace(Inode* inode, const Fid& dir, std::string_view name) {
  Hold hold(itabMtx_);
  // The noted name of a marked or hidden file stays. Else another link could be removed instead of
  // the one that the program has removed.
  if (inode->markDeleted_ || inode->place_.hidden) return;
  inode->place_ = {dir, std::string(name)};
}

void InodeTab::Renamed(const Fid& fid, const Fid& srcDir, std::string_view src, const Fid& dstDir,
                       std::string_view dst) {
  const bool hides = srcDir == dstDir && IsHiddenFormOf(dst, src, fid);
  Hold hold(itabMtx_);
  ForEachInUseLocked(fid, [&](Inode* inode) {
    Inode::Place& place = inode->place_;
    if (place.hidden && (place.dir != srcDir || place.name != src)) return;
    place = {dstDir, std::string(dst), hides || (place.hidden && inode->markDeleted_)};
    Hold attrs(inode->sizeLock_);
    inode->name_ = dst;
    inode->fattr_.parentFid = dstDir;
  });
}

Inode* InodeTab::MarkDelete(const Fid& fid, const Fid& parentFid) {
  Hold hold(itabMtx_);
  return MarkDeleteLocked(fid, parentFid);
}

Inode* InodeTab::MarkDeleteOrBegin(const Fid& fid, const Fid& parentFid,
                                   std::optional<Removals::Removal>* removal) {
  Hold hold(itabMtx_);
  bool hidden = false;
  ForEachInUseLocked(fid, [&](Inode* inode) { hidden |= inode->place_.hidden; });
  // A file that has a hidden name needs no second one.
  Inode* const open = hidden ? nullptr : MarkDeleteLocked(fid, parentFid);
  if (!open) removal->emplace(&removals_, fid);
  return open;
}

Inode* InodeTab::MarkDeleteLocked(const Fid& fid, const Fid& parentFid) {
  Inode* const inode = FindLocked(fid);
  if (!inode || inode->ref_ == 0 || !AddRefLocked(inode)) return nullptr;
  if (std::exchange(inode->markDeleted_, true)) return inode;
  inode->markedBy_ = ThreadIdentity::Current();
  // If the noted name is in another directory, it belongs to another link. The rename that hides
  // the file will tell the right name.
  if (!inode->place_.hidden && inode->place_.dir != parentFid) inode->place_ = {parentFid, ""};
  Hold attrs(inode->sizeLock_);
  inode->fattr_.parentFid = inode->place_.dir;
  return inode;
}

void InodeTab::UnmarkDelete(Inode* inode) {
  Hold hold(itabMtx_);
  inode->markDeleted_ = false;
  inode->markedBy_ = nullptr;
}

bool InodeTab::IsMarkedForDelete(const Fid& fid) {
  Hold hold(itabMtx_);
  bool marked = false;
  ForEachInUseLocked(fid, [&](Inode* inode) { marked |= inode->markDeleted_; });
  return marked;
}

void InodeTab::HiddenElsewhere(Inode* inode) {
  Hold hold(itabMtx_);
  if (!inode->place_.hidden) inode->place_ = {inode->place_.dir, "", /*hidden=*/true};
}

void InodeTab::ForEachUnusedTable(const std::function<bool(TableState&)>& visit) {
  Hold hold(itabMtx_);
  for (Inode* inode = lru_.Front(); inode; inode = lru_.Next(inode)) {
    TableState* const table = inode->table_.state;
    if (table && !visit(*table)) return;
  }
}

size_t InodeTab::numInodes() {
  Hold hold(itabMtx_);
  return inodes_.size();
}

int ClusterClient::Close(Inode* inode, bool flush, uint64_t knownErrors) {
  if (!inode) return EINVAL;
  if (GTrace::Records(TraceModule::Client, TraceLevel::DEBUG) && inode->IsTable()) {
    if (inode->Attrs().filesubType == FSTKvTable) {
      GTRACE(Client, DEBUG, "Close for primary table %llu.%llu.%llu",
             FID_ARGS(inode->primaryFid()));
    } else {
      GTRACE(Client, DEBUG, "Close for index table %llu.%llu.%llu", FID_ARGS(inode->primaryFid()));
    }
  }
  const int err = flush ? inode->FlushBuffers(this, 0, true, knownErrors) : 0;
  const int rowsErr = flush ? inode->FlushPutBuffers() : 0;
  // Java has the inode's address as its handle. If it closes a file twice, its process must not
  // end.
  itab_->DecrementRef(inode);
  return err ? err : rowsErr;
}

int ClusterClient::LocalTruncate(const FidMsg* fid, const char* /*path*/, uint64_t size) {
  itab_->FlushBuffers(*fid);
  itab_->Truncated(*fid, size);
  fidmap_->ClearAllEntriesForFid(*fid);
  return 0;
}

}  // namespace vorl::fs
