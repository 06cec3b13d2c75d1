#include "fs/client/fileclient/cc/libhbase/get_group.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

// The groups that wait for a worker and take in further gets, by a hash of what their gets have in
// common. Any thread may use them: the one that brings a put's answer does, too.
constinit std::mutex waitingMtx;  // guards them and their lists
constinit GetGroup* waiting[1024] = {};

}  // namespace

// Finds the pointer to the waiting group that these gets could join, or the null pointer that ends
// its bucket.
GetGroup** GetGroup::PlaceLocked() const {
  const auto numberOf = [](const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); };
  const uint64_t hash =
      (numberOf(first_.vdbInode.get()) + numberOf(tablet_.get())) * 0x9E3779B97F4A7C15;
  GetGroup** place = &waiting[(hash >> 32) % std::size(waiting)];
  const auto isLikeThis = [this](const GetGroup& group) {
    return group.first_.vdbInode == first_.vdbInode && group.tablet_ == tablet_;
  };
  while (*place && !isLikeThis(**place)) place = &(*place)->inBucket_;
  return place;
}

TabletCache& GetGroup::tablets() const {
  return first_.vdbInode->inode->table().tablets();
}

// Other threads may add gets meanwhile, so this uses only what stays as it is.
ServerName GetGroup::Server() {
  Inode* const table = first_.vdbInode->inode;
  if (table->table().quibra()) {
    const ServerName rows =
        ServerOfRowsBefore(VorlThreadPool::Normal(), table, first_.key(), first_.key());
    if (rows != NoServer) return rows;
  }
  if (!tablet_) return table->table().tablets().ServerOf(first_.key());
  return ServerOfCid{table->iTab()->client(), tablet_->fid.cid(), tablet_->fid.cinum()}();
}

void GetGroup::Enqueue(Gets* gets, TabletRef firstTablet, WorkerPool::Waker* waker) {
  while (VoduZOGetHandle* const first = gets->Front()) {
    GetGroup* const group = &first->group_;
    group->tablet_ = firstTablet ? std::exchange(firstTablet, nullptr)
                                 : group->tablets().FindCached(first->key());
    group->TakeFrom(gets);
    if (group->JoinAnother()) continue;
    waker ? VorlThreadPool::Normal().EnqPart(group, 0, waker) : WorkerPool::EnqPart(group);
  }
}

// Takes the first get, and those that can travel with it, at most `most` in all.
void GetGroup::TakeFrom(Gets* gets, int most) {
  const auto isInTablet = [this](VoduZOGetHandle& get) {
    return tablet_ ? tablet_->Holds(get.key()) : !tablets().FindCached(get.key());
  };
  numGets_ = 0;
  for (VoduZOGetHandle *get = &first_, *next; get && numGets_ < most; get = next) {
    next = gets->Next(get);
    if (get == &first_ || (get->vdbInode == first_.vdbInode && isInTablet(*get))) {
      gets_.PushBack(get);
      ++numGets_;
    }
  }
}

// Hands the gets over to a group that waits already, and answers true. If there is none with room
// for them, later gets may join this one. Gets of unknown tablets join none: they may need a
// look-up each, and those of a group follow one another.
bool GetGroup::JoinAnother() {
  if (!tablet_) return false;
  const std::lock_guard lock(waitingMtx);
  GetGroup** const place = PlaceLocked();
  GetGroup* const other = *place;
  if (!other || other->numGets_ + numGets_ > maxThreadPoolBatchSize) {
    inBucket_ = other ? other->inBucket_ : nullptr;
    *place = this;
    return false;
  }
  while (VoduZOGetHandle* const get = gets_.Front()) other->gets_.PushBack(get);
  other->numGets_ += numGets_;
  return true;
}

// From here on, only the calling thread uses this group.
void GetGroup::StopWaiting() {
  const std::lock_guard lock(waitingMtx);
  if (GetGroup** const place = PlaceLocked(); *place == this) *place = inBucket_;
}

void GetGroup::doWork() {
  // A group that comes from a slow server's queue may be in a batch.
  if (WorkerPool::HasNext()) return WorkerPool::EnqPart(this);
  StopWaiting();
  if (!tablet_ && numGets_ > 1) {
    if (const int err = CodeOf([this] { return FindTablet(); })) EnqAgain(err);
    return;
  }
  const int err = Read();
  if (err && numGets_ > 1) return EnqAgain(err);
  if (err) first_.Fail(err);
  // From here on the program's callbacks run. Their time must not make the server look slow. They
  // may send these gets again, or destroy them and this group.
  WorkerPool::GoOn(NoServer);
  Gets gets;
  gets.TakeFront(&gets_);
  while (VoduZOGetHandle* const get = gets.PopFront()) get->RetryOrComplete();
}

// Looks up the tablet of the first get, and sorts all gets anew. At least the first one has a known
// tablet then, even if that is forgotten again at once. Otherwise the look-ups might never end. The
// gets of other tablets may need further look-ups. So these are sorted in two halves, which two
// workers can take.
int GetGroup::FindTablet() {
  const ConnectionUser user(*first_.vdbInode->connection);
  if (user.error()) return user.error();
  TabletRef tablet;
  if (const int err = tablets().GetTabletEntry(first_.key(), &tablet)) return std::abs(err);
  Gets gets, half;
  gets.TakeFront(&gets_);
  bool isOdd = false;
  for (VoduZOGetHandle *get = gets.Front(), *next; get; get = next) {
    next = gets.Next(get);
    if (tablet->Holds(get->key()) || (isOdd = !isOdd)) half.PushBack(get);
  }
  Enqueue(&half, std::move(tablet));
  Enqueue(&gets);
  return 0;
}

// Queues all gets anew, after they have failed together with `err`. Those of a large group first
// travel in small groups, since most of these have no bad row. Those of a small group travel alone,
// so that a bad row fails only its own get. No other get joins them.
void GetGroup::EnqAgain(int err) {
  constexpr int Few = 8;
  // EAGAIN says that no server has answered, and that a soft mount has tried enough. That may have
  // taken minutes, so each get has only one more try.
  const int most = numGets_ > Few && err != EAGAIN ? Few : 1;
  Gets gets;
  gets.TakeFront(&gets_);
  while (VoduZOGetHandle* const first = gets.Front()) {
    GetGroup* const part = &first->group_;  // perhaps this group itself
    part->tablet_ = part->tablets().FindCached(first->key());
    part->TakeFrom(&gets, part->tablet_ ? most : 1);
    WorkerPool::EnqPart(part);
  }
}

// After a failure no get of the group has a result.
int GetGroup::Read() {
  for (VoduZOGetHandle* get = gets_.Front(); get; get = gets_.Next(get)) get->EndWaiting();
  const int err = CodeOf([this] { return ReadRows(); });
  if (!err) return 0;
  for (VoduZOGetHandle* get = gets_.Front(); get; get = gets_.Next(get)) {
    get->vorlGet.result.reset();
    get->result_.reset();
  }
  return err;
}

// All gets of a group refer to the same VoduZOTableInode, and so have the same connection. If this
// answers 0, each get has its own status and result.
int GetGroup::ReadRows() {
  const CachedTable& table = first_.vdbInode;
  const ConnectionUser user(*table->connection);
  if (user.error()) return user.error();

  // apiCommonGet() puts gets that follow each other into one request if their tablet is the same.
  // So they are sorted by key.
  std::vector<ApiCommonGet*> byKey;
  byKey.reserve(numGets_);
  for (VoduZOGetHandle* get = gets_.Front(); get; get = gets_.Next(get)) {
    byKey.push_back(&get->vorlGet);
  }
  std::sort(byKey.begin(), byKey.end(), [](ApiCommonGet* a, ApiCommonGet* b) {
    return static_cast<VorlCGet*>(a)->rowKey < static_cast<VorlCGet*>(b)->rowKey;
  });
  // Only in a stream, the calling worker waits for puts.
  if (const int err =
          apiCommonGet(byKey, /*shouldFlush=*/table->inode->table().quibra(), table->inode,
                       table->connection->clusterClient, nullptr, false)) {
    return std::abs(JudgeTableError(table->inode, err));
  }

  Arena* const arenas = byKey.front()->getAllocator();
  byKey.front()->setAllocator(0);
  const std::shared_ptr<Arena> reply(arenas, apiCommonFreeArenas);
  VorlCResult::FamilyNames names;
  for (VoduZOGetHandle* get = gets_.Front(); get; get = gets_.Next(get)) {
    get->TakeRow(reply, &names);
  }
  return 0;
}

}  // namespace vorl::fs
