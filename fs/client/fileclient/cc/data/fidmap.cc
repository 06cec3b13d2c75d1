/*
 * Finds the fid that stores the chunk at a file offset, and allocates one when a write needs it.
 * GetFidForOffset answers from the primary fid, then from the caller's last result, then through
 * Find from a cache whose entries each cover MaxFids neighbouring chunks. On a miss, Fill asks a
 * server with FetchFidsForChunks or AllocateFid. The cache is guarded by mtx_, which is released
 * during that call: `filling` makes other threads wait, while `overtaken` and `opened` record
 * invalidations that the answer must respect.
 */
#include "fs/client/fileclient/cc/data/fidmap.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataFidmap;

// Takes a chunk's index within the file or within its entry, as the modulus maps both to the same
// bit: MaxFids + 3 and 3 both give bit 3.
constexpr uint64_t BitOf(uint64_t chunkIdx) {
  return uint64_t{1} << chunkIdx % Fidmap::MaxFids;
}

}  // namespace

Fidmap* NewFidmap() {
  return new Fidmap;
}

void RoomDeleter::operator()(Fidmap* fidmap) const {
  delete fidmap;
}

// The age is in milliseconds and the timeout in seconds. Only the bits are cleared, so the entry
// keeps its place in the map and can be refilled.
void Fidmap::FidEntry::ForgetIfExpired() {
  if (Clock::Get().SteadyMillis() - entryCTime >= FidEntryTimeout * 1000) valid = 0;
}

void Fidmap::FidEntry::ForgetHoles() {
  for (int i = 0; i < MaxFids; i++) {
    if (fids[i].cid() == 0) valid &= ~BitOf(i);
  }
}

// Three results come with a return of 0: a real fid, a hole, whose cid is 0, and the end of the
// file, where `fid` is left as it was and only `eof` tells.
int Fidmap::GetFidForOffset(ClusterClient* client, Inode* inode, uint64_t offset, bool isUpdate,
                            FidMsg* fid, SecondaryFid* sfid, bool* eof) {
  GTRACE(Fidmap, DEBUG, "GetFidForOffset: File %s, Looking for fid at offset %lu", inode->name(),
         offset);
  if (eof) *eof = false;
  const uint64_t chunkSize = inode->chunkSize();
  if (IsInPrimaryFid(offset, chunkSize)) {
    GTRACE(Fidmap, DEBUG, "GetFidForOffset: File %s, Copying from primaryFid for offset ",
           inode->name());
    inode->primaryFid().CopyTo(fid);
    return 0;
  }
  const uint64_t chunkIdx = offset / chunkSize;
  // This copy belongs to the caller and is used without a lock or a check of its age. Clearing the
  // cache does not reach it.
  if (sfid && sfid->chunkIdx == chunkIdx && sfid->cid != 0) {
    GTRACE(Fidmap, DEBUG, "GetFidForOffset: File %s, Copying from sfid for offset ", inode->name());
    Fid(sfid->cid, sfid->cinum, sfid->uniq).CopyTo(fid);
    return 0;
  }

  std::optional<Fid> found;
  if (const int err = Find(client, inode, offset, chunkIdx, isUpdate, &found)) return err;
  if (eof) *eof = !found;
  if (!found) return 0;
  found->CopyTo(fid);
  // A hole is not kept here, because a cid of 0 marks an unset `sfid` and the chunk may be
  // allocated later.
  if (sfid && found->cid() != 0) *sfid = {chunkIdx, FID_ARGS(*found)};
  return 0;
}

int Fidmap::Find(ClusterClient* client, Inode* inode, uint64_t offset, uint64_t chunkIdx,
                 bool isUpdate, std::optional<Fid>* found) {
  const Key key = KeyOf(inode->primaryFid(), chunkIdx / MaxFids);
  const int idx = chunkIdx % MaxFids;
  std::unique_lock lock(mtx_);
  for (;;) {
    FidEntry* entry = EntryLocked(key);
    entry->ForgetIfExpired();
    // A cached hole answers a read, but counts as a miss for an update, which then allocates the
    // chunk.
    if (entry->valid & BitOf(idx) && !(isUpdate && entry->fids[idx].cid() == 0)) {
      *found = entry->fids[idx];
      if (!entry->filling) lru_.PushBack(entry);
      lock.unlock();
      GTRACE(Fidmap, DEBUG,
             "GetFidForOffset: File %s, Found valid fid in cache for off %llu, idx %lld",
             inode->name(), offset, idx);
      return 0;
    }
    if (entry->filling) {
      // The thread that was filling may have removed the entry after an error, so the loop looks
      // it up again instead of using the old pointer.
      filled_.wait(lock);
      continue;
    }

    const int err = Fill(client, inode, offset, chunkIdx, isUpdate, entry, lock, found);
    // `err` must be tested first, since after an error the entry no longer exists. If it was
    // invalidated during the call, the answer is dropped and the loop starts over.
    if (err || !entry->overtaken) return err;
  }
}

Fidmap::FidEntry* Fidmap::EntryLocked(const Key& key) {
  const auto [place, isNew] = map_.try_emplace(key);
  if (!isNew) return &place->second;
  place->second.key = key;
  // Entries being filled are not in lru_, and neither is the new one, so they cannot be evicted
  // here. The map may therefore exceed FidLruSz for a while. The key is copied because erasing
  // destroys the original.
  if (FidEntry* oldest = map_.size() > FidLruSz ? lru_.PopFront() : nullptr) {
    map_.erase(Key(oldest->key));
  }
  return &place->second;
}

// Asks a server for the fids of `entry`. Unlocks `lock` while it asks. After an error the entry has
// been removed.
int Fidmap::Fill(ClusterClient* client, Inode* inode, uint64_t offset, uint64_t chunkIdx,
                 bool isUpdate, FidEntry* entry, std::unique_lock<std::mutex>& lock,
                 std::optional<Fid>* found) {
  const int idx = chunkIdx % MaxFids;
  // Off the list, the entry cannot be evicted by another thread while the lock is released and
  // this pointer is in use.
  entry->Unlink();
  entry->filling = true;
  entry->overtaken = entry->opened = false;
  lock.unlock();

  Fids fids;
  uint64_t bitmap = 0;
  // No exception may pass here: other threads wait until `filling` is false.
  const int err = CodeOf([&] {
    if (!isUpdate) {
      GTRACE(Fidmap, DEBUG, "GetFidForOffset: File %s, FetchFids for off %llu, idx %lld",
             inode->name(), offset, idx);
      // Asks for the whole entry from its first chunk on: for chunk 2 * MaxFids + 5, idx is 5 and
      // the request starts at 2 * MaxFids.
      return client->FetchFidsForChunks(inode, chunkIdx - idx, MaxFids, fids.data(), &bitmap);
    }
    GTRACE(Fidmap, DEBUG,
           "GetFidForOffset: File %s, AllocateFid for %llu.%llu.%llu, off %llu, idx %lld",
           inode->name(), FID_ARGS(inode->primaryFid()), offset, idx);
    bitmap = BitOf(idx);
    return client->AllocateFid(inode, chunkIdx, &fids[idx]);
  });

  lock.lock();
  entry->filling = false;
  filled_.notify_all();
  if (err) {
    map_.erase(Key(entry->key));
    return err;
  }
  lru_.PushBack(entry);
  if (entry->overtaken) return 0;
  // If the bit is missing, `found` stays empty, which GetFidForOffset reports as the end of the
  // file.
  if (bitmap & BitOf(idx)) *found = fids[idx];
  const uint64_t now = Clock::Get().SteadyMillis();
  if (isUpdate) {
    // The entry may have expired while the server was asked, and its old fids must not live on
    // beside the new one.
    entry->ForgetIfExpired();
    // If the entry knows other chunks, it keeps its age. Else the holes among them would count for
    // longer than FidEntryTimeout.
    if (entry->valid == 0) entry->entryCTime = now;
    entry->fids[idx] = fids[idx];
    entry->valid |= BitOf(idx);
  } else {
    entry->entryCTime = now;
    entry->fids = fids;
    entry->valid = bitmap;
    // ForgetHoles ran during the fetch, so holes in this answer may be out of date. Its real fids
    // are still kept.
    if (entry->opened) entry->ForgetHoles();
  }
  return 0;
}

// Answers from the cache alone, without asking a server or checking the entry's age. An unknown
// chunk or a hole yields the container of the primary fid.
uint32_t Fidmap::CachedCid(const Inode& inode, uint64_t offset) {
  const Fid& primary = inode.primaryFid();
  const uint64_t chunkSize = inode.chunkSize();
  if (IsInPrimaryFid(offset, chunkSize)) return primary.cid();
  const uint64_t chunkIdx = offset / chunkSize;
  std::lock_guard lock(mtx_);
  const auto found = map_.find(KeyOf(primary, chunkIdx / MaxFids));
  const bool isKnown = found != map_.end() && found->second.valid & BitOf(chunkIdx);
  const uint32_t cid = isKnown ? found->second.fids[chunkIdx % MaxFids].cid() : 0;
  return cid ? cid : primary.cid();
}

void Fidmap::ClearEntryForOffset(Inode* inode, uint64_t offset) {
  const uint64_t chunkSize = inode->chunkSize();
  if (IsInPrimaryFid(offset, chunkSize)) return;
  GTRACE(Fidmap, DEBUG, "ClearEntryForOffset: File %s, invalidating fid for offset %llu",
         inode->name(), offset);
  const uint64_t chunkIdx = offset / chunkSize;
  std::lock_guard lock(mtx_);
  const auto found = map_.find(KeyOf(inode->primaryFid(), chunkIdx / MaxFids));
  if (found == map_.end()) return;
  found->second.valid &= ~BitOf(chunkIdx);
  // Clearing the bit is not enough: a fetch under way could bring the old fid back, so Fill is
  // told to discard its answer.
  found->second.overtaken = true;
}

template <class Work>
void Fidmap::ForEachEntryLocked(const Fid& fid, Work work) {
  // Relies on keys being ordered by fid first and entry number second, so that 0 and UINT64_MAX
  // enclose all entries of the file.
  const auto end = map_.upper_bound(KeyOf(fid, UINT64_MAX));
  for (auto each = map_.lower_bound(KeyOf(fid, 0)); each != end; ++each) work(&each->second);
}

void Fidmap::ClearAllEntriesForFid(const Fid& fid) {
  std::lock_guard lock(mtx_);
  ForEachEntryLocked(fid, [](FidEntry* entry) {
    entry->valid = 0;
    entry->overtaken = true;
  });
}

void Fidmap::ForgetHoles(const Fid& fid) {
  std::lock_guard lock(mtx_);
  ForEachEntryLocked(fid, [](FidEntry* entry) {
    entry->ForgetHoles();
    entry->opened = true;
  });
}

int ClusterClient::FetchFidsForChunks(Inode* inode, uint64_t chunkIndex, int nChunks, Fid* fids,
                                      uint64_t* bitmap) {
  constexpr RequestPolicy Policy = {.procedure = GetFidMapProc, .name = "GetFidMapProc"};
  const Fid primary = inode->primaryFid();
  const std::string name = inode->name();
  GetFidMapRequest request;
  GetFidMapResponse reply;
  primary.CopyTo(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_nchunks(nChunks);
  if (const int err = AddCredentials(request.mutable_creds())) return err;
  if (const int err = Send(this, Policy, primary, request, &reply,
                           {.words = "GetFidMap File ", .of = name.c_str()})) {
    GTRACE(Fidmap, ERROR, "Getfidmap failed for file %s, rpc error %s(%lld) for fid %llu.%llu.%llu",
           name, STRERROR(err), err, FID_ARGS(primary));
    return err;
  }

  GTRACE(Fidmap, DEBUG, "GetFidMap: File %s, eof: %lld", name, reply.eof());
  GTRACE(Fidmap, DEBUG, "GetFidMap: File %s, numfids %lld", name, reply.fid_size());
  // The reply may hold more fids than were asked for, and the limits keep them within the array
  // and the bitmap. A reply of 3 sets bits 0 to 2. Bits are only added, so the caller must start
  // with a bitmap of 0.
  for (int i = 0; i < std::min({reply.fid_size(), nChunks, Fidmap::MaxFids}); i++) {
    fids[i] = reply.fid(i);
    *bitmap |= BitOf(i);
    GTRACE(Fidmap, DEBUG, "GetFidMap: %lld FETCHFID: %llu.%llu.%llu for chunk %lld", i,
           FID_ARGS(fids[i]), chunkIndex + i);
  }
  for (const SnapMapEntry& entry : reply.snapmap()) {
    cidCache_.AddSnapMapEntry(entry.snapcid(), entry.rwcid());
  }
  return 0;
}

int ClusterClient::AllocateFid(Inode* inode, uint64_t chunkIndex, Fid* newFid) {
  constexpr RequestPolicy Policy = {
      .procedure = AllocateFidProc, .name = "AllocateFidProc", .isUpdate = true};
  const Fid primary = inode->primaryFid();
  const std::string name = inode->name();
  GTRACE(Fidmap, DEBUG, ">AllocateFid: File %s, primaryFid %llu.%llu.%llu, cIdx %llu", name,
         FID_ARGS(primary), chunkIndex);
  AllocateFidRequest request;
  AllocateFidResponse reply;
  primary.CopyTo(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_iptype(getIPType());
  request.set_checkpermsforowner(!isFuseClient_);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  const std::string words = "AllocateFid chunkidx " + std::to_string(chunkIndex) + " name ";
  int err =
      Send(this, Policy, primary, request, &reply, {.words = words.c_str(), .of = name.c_str()});
  // A cid of 0 would be cached as a hole, so a reply without a container counts as a failure and
  // leaves `newFid` unset.
  if (!err && reply.fid().cid() == 0) err = EIO;
  if (err) {
    GTRACE(Fidmap, ERROR, "AllocateFid failed, File %s, error %s(%lld), primaryFid %lld.%lld.%lld",
           name, STRERROR(err), err, FID_ARGS(primary));
    return err;
  }
  *newFid = reply.fid();
  GTRACE(Fidmap, DEBUG, "AllocateFid File %s, resp.fid() %llu.%llu.%llu", name, FID_ARGS(*newFid));
  // Cache where the new chunk's container is, so that the first write needn't look it up.
  if (reply.has_cinfo()) cidCache_.AddContainerInfo(newFid->cid(), reply.cinfo());
  return 0;
}

int ClusterClient::GetFidMap(Inode* inode, uint64_t start, std::vector<std::string>* hostnames,
                             std::vector<uint16_t>* ports, const char** master,
                             uint16_t* master_port, FidMsg* fid) {
  const Fid primary = inode->primaryFid();
  GTRACE(Fidmap, DEBUG, "GetFidMap: %s, %llu.%llu.%llu  looking up offset %llu", inode->name(),
         FID_ARGS(primary), start);
  bool eof = false;
  const int err = fidmap_->GetFidForOffset(this, inode, start, false, fid, nullptr, &eof);
  GTRACE(Fidmap, DEBUG, "GetFidMap: %s, %llu.%llu.%llu  getting fid for offset %llu", inode->name(),
         FID_ARGS(primary), start);
  if (err) {
    GTRACE(Fidmap, ERROR,
           "GetFidMap failed for file %s, Could not get fid for offset %llu, err %lldfor fid "
           "%llu.%llu.%llu",
           inode->name(), start, err, FID_ARGS(primary));
    return err;
  }
  // Past the end and in a hole there are no hosts to look up. Both return 0 with the host outputs
  // untouched, so callers cannot rely on the return value alone.
  if (eof) {
    GTRACE(Fidmap, WARN, "Received EOF when trying to get fidmap from offset %lu for %lld", start,
           primary.cid());
    return 0;
  }
  if (fid->cid() == 0) return 0;
  return cidCache_.GetHostsPortsForCid(fid->cid(), hostnames, ports, master, master_port);
}

}  // namespace vorl::fs
