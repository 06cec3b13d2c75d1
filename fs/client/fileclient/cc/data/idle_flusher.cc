#include "fs/client/fileclient/cc/data/idle_flusher.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataIdleFlusher;
constexpr uint64_t TickMillis = 1000;
constexpr uint64_t MtimeDelaySeconds = 3;  // a time is sent once it has waited for longer
constexpr uint64_t Ever = UINT64_MAX;

uint64_t NowSeconds() {
  return Clock::Get().SteadyMillis() / 1000;
}

}  // namespace

IdleFlusherList* NewIdleFlusherList() {
  return new IdleFlusherList;
}

void RoomDeleter::operator()(IdleFlusherList* list) const {
  delete list;
}

void ClusterClient::FinishWrites() {
  idleFlusherList_->Drain();
}

int64_t& IdleFlusherList::CountOf(const FileWrites& file) {
  return file.isOfLoad ? numOfLoads_ : numUnsent_;
}

void IdleFlusherList::BufferBegun(const FileWrites& file) {
  // The thread starts with the first write, for a client that never writes doesn't need it. If it
  // couldn't be started then, this tries again.
  if (!thread_.started()) StartIdleFlusherThread();
  std::lock_guard lock(mtx_);
  ++CountOf(file);
}

void IdleFlusherList::BufferEnded(const FileWrites& file) {
  std::lock_guard lock(mtx_);
  // Notify under the lock: the thread that is woken may destroy the client, and this object.
  if (--CountOf(file) == 0) ended_.notify_all();
}

void IdleFlusherList::StartIdleFlusherThread() {
  if (thread_.Start([this] { RunIdleFlusher(); }) == 0) {
    GTRACE(Client, DEBUG, "Idle flusher started!");
  } else {
    GTRACE(Client, DEBUG, "Error while staring idle flusher");
  }
}

void IdleFlusherList::RunIdleFlusher() {
  while (thread_.Pause(TickMillis)) {
    const uint64_t now = NowSeconds();
    const uint64_t timeout = std::max(0, idleFlusherTimeout.load());
    if (idleFlusherEnabled && now >= timeout) HandOverParkedBy(now - timeout);
    if (now > MtimeDelaySeconds) HandOverMtimesQueuedBy(now - MtimeDelaySeconds - 1);
  }
}

void IdleFlusherList::Drain() {
  SendAll();
  {
    // The loads have ended and closed their files, but a last buffer may still use this object.
    std::unique_lock lock(mtx_);
    const WriteQueue::BlockingScope blocking;
    ended_.wait(lock, [this] { return numOfLoads_ == 0; });
  }
  JoinOnIdleFlusherThread();
}

void IdleFlusherList::SendAll() {
  const WriteQueue::BlockingScope blocking;
  std::unique_lock lock(mtx_);
  while (numUnsent_ > 0 || mTimes_.Front()) {
    lock.unlock();
    HandOverParkedBy(Ever);
    HandOverMtimesQueuedBy(Ever);
    lock.lock();
    ended_.wait(lock, [this] { return numUnsent_ == 0 || parked_.Front(); });
  }
}

// Enters the file even while idle flushing is off, for Drain() must find its buffer.
void IdleFlusherList::Append(FileWrites* file) {
  std::lock_guard lock(mtx_);
  file->parked_.since = NowSeconds();
  parked_.PushBack(&file->parked_);
  ended_.notify_all();
}

void IdleFlusherList::Remove(FileWrites* file) {
  std::lock_guard lock(mtx_);
  file->parked_.Unlink();
}

std::shared_ptr<FileWrites> IdleFlusherList::ParkedBy(uint64_t second) {
  std::lock_guard lock(mtx_);
  const Entry* front = parked_.Front();
  return front && front->since <= second ? front->file->shared_from_this() : nullptr;
}

void IdleFlusherList::HandOverParkedBy(uint64_t second) {
  while (const std::shared_ptr<FileWrites> file = ParkedBy(second)) {
    file->HandOverIfParkedBy(second);
  }
}

void IdleFlusherList::EnqueueInode(FileWrites* file) {
  Inode* const inode = file->inode();
  if (!thread_.started()) return inode->UpdateMtime();

  std::lock_guard lock(mtx_);
  MTimeNode& node = file->mTime_;
  if (node.linked() || node.isDue) return;
  inode->iTab()->Pin(inode);
  node.user = ThreadIdentity::Current();
  node.since = NowSeconds();
  mTimes_.PushBack(&node);
  GTRACE(Client, DEBUG, "Enqueued mtime request to idle flusher for fid %llu.%llu.%llu",
         FID_ARGS(inode->primaryFid()));
}

void IdleFlusherList::SendMtimeOf(FileWrites* file) {
  SendMtime(file, "flushbuffers");
}

void IdleFlusherList::HandOverMtimesQueuedBy(uint64_t second) {
  std::lock_guard lock(mtx_);
  while (const Entry* front = mTimes_.Front()) {
    if (front->since > second) return;
    FileWrites* const file = front->file;
    MTimeNode& node = file->mTime_;
    node.Unlink();
    node.isDue = true;
    // The node may still be on the pool for an earlier time, which a flush has sent. Then the pool
    // will send this one.
    if (node.onPool) continue;
    node.onPool = file->shared_from_this();
    node.cid = file->inode()->primaryFid().cid();
    node.flow = &node;
    node.isIdle = true;
    ++CountOf(*file);
    g_WriteQueue.Enq(&node, WriteQueue::Files);
  }
}

ServerName IdleFlusherList::MTimeNode::Server() {
  return ServerOfCid{file->client(), cid}();
}

void IdleFlusherList::MTimeNode::Run(JNIEnv**) {
  file->client()->idleFlusherList_->SendFromPool(this);
}

void IdleFlusherList::SendFromPool(MTimeNode* node) {
  std::unique_lock lock(mtx_);
  const std::shared_ptr<FileWrites> file = std::move(node->onPool);
  lock.unlock();
  SendMtime(file.get(), "idle flusher");
  BufferEnded(*file);
}

void IdleFlusherList::SendMtime(FileWrites* file, const char* from) {
  MTimeNode& node = file->mTime_;
  std::unique_lock lock(mtx_);
  if (node.sending) {
    const WriteQueue::BlockingScope blocking;
    ended_.wait(lock, [&node] { return !node.sending; });
  }
  // If the time is neither queued nor due, another thread has sent it already.
  if (!node.linked() && !node.isDue) return;
  node.Unlink();
  node.isDue = false;
  node.sending = true;
  const std::shared_ptr<const currentUserInfo> user = std::move(node.user);
  lock.unlock();

  Inode* const inode = file->inode();
  GTRACE(Client, DEBUG, "Updating mtime from %s for fid %llu.%llu.%llu", from,
         FID_ARGS(inode->primaryFid()));
  CodeOf([&] {
    const ThreadIdentity asItsWriter(user);
    return inode->UpdateMtime(), 0;
  });
  GTRACE(Client, DEBUG, "Deleting mtime node after rpc for fid%llu.%llu.%llu",
         FID_ARGS(inode->primaryFid()));
  // Unpin before a waiting flush is woken, for the reason that ClientWriteBuffer::FlushWrite gives.
  inode->iTab()->Unpin(inode);

  lock.lock();
  node.sending = false;
  ended_.notify_all();
}

}  // namespace vorl::fs
