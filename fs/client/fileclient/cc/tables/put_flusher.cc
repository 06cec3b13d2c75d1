#include "fs/client/fileclient/cc/tables/put_flusher.h"

#include <algorithm>
#include <atomic>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesPutFlusher;

using Hold = std::lock_guard<std::mutex>;

constexpr uint64_t ChoreMillis = 10'000;
constexpr size_t StepsAtOnce = 8;  // of one path

struct Job {
  const std::vector<std::function<void()>> steps;
  std::atomic<size_t> next{0};
};

uint64_t IntervalMillis() {
  return uint64_t{1000} * PUT_BUFFER_PERIODIC_FLUSH_INTERVAL;
}

}  // namespace

PutFlusher* NewPutFlusher() {
  return new PutFlusher;
}

void RoomDeleter::operator()(PutFlusher* flusher) const {
  delete flusher;
}

void ClusterClient::FinishPuts() {
  putFlusher_->Finish();
}

template <class Work>
void PutFlusher::ForEachTable(Work work) {
  std::unique_lock<std::mutex> lock(mtx_);
  for (auto next = buffersOf_.begin(); next != buffersOf_.end();) {
    Inode* const table = next->first;
    table->iTab()->Pin(table);
    lock.unlock();
    work(table->table().puts());
    table->iTab()->Unpin(table);
    lock.lock();
    next = buffersOf_.upper_bound(table);
  }
}

void PutFlusher::StartPeriodicFlusher() {
  if (thread_.started()) return;
  const int err = thread_.Start([this] {
    Run();
    GTRACE(Client, DEBUG, "PeriodicFlusher terminating");
  });
  if (err) {
    GTRACE(Client, ERROR, "StartPeriodicFlusher: Flusher start failed %s (%d)", STRERROR(err), err);
  } else {
    GTRACE(Client, DEBUG, "StartPeriodicFlusher: Flusher started");
  }
}

void PutFlusher::Run() {
  uint64_t choresDone = Clock::Get().SteadyMillis();
  for (;;) {
    const uint64_t pause = std::min(IntervalMillis(), ChoreMillis);
    if (!thread_.Pause(pause)) return;
    ForEachTable([](PutBuffers& puts) { puts.HandOverOlderThan(IntervalMillis()); });
    const uint64_t now = Clock::Get().SteadyMillis();
    if (now + pause - choresDone <= ChoreMillis) continue;  // the next round is early enough
    DoChores();
    choresDone = now;
  }
}

void PutFlusher::AddChore(Chore chore) {
  Hold hold(mtx_);
  chores_.push_back(std::move(chore));
}

void PutFlusher::DoChores() {
  std::list<Chore> chores;
  {
    Hold hold(mtx_);
    chores.swap(chores_);
  }
  Steps steps;
  chores.remove_if([&steps](const Chore& chore) {
    bool goesOn = true;  // stays true if memory runs short: the next round may find some
    CodeOf([&] { return goesOn = chore(&steps), 0; });
    return !goesOn;
  });
  {
    Hold hold(mtx_);
    chores_.splice(chores_.end(), chores);
  }
  CodeOf([&] { return Start(std::move(steps)), 0; });
}

void PutFlusher::Start(Steps steps) {
  std::erase_if(underWay_, [](const auto& earlier) { return earlier.second.expired(); });
  for (auto& [path, ofPath] : steps) {
    if (underWay_.contains(path)) continue;
    const std::shared_ptr<Job> job(new Job{std::move(ofPath)});
    underWay_[path] = job;
    for (size_t i = 0; i < std::min(job->steps.size(), StepsAtOnce); ++i) {
      // Not in the lane of the scans, so that these always get threads, too.
      StartOnPool({.lane = WriteQueue::Files, .user = nullptr, .pool = g_ScanQueue}, [job] {
        for (size_t next; (next = job->next++) < job->steps.size();) {
          CodeOf([&] { return job->steps[next](), 0; });
        }
      });
    }
  }
}

void PutFlusher::Finish() {
  thread_.Stop();
  SendAll();
}

void PutFlusher::SendAll() {
  WriteQueue::BlockingScope blocking;
  std::unique_lock<std::mutex> lock(mtx_);
  while (pins_ > 0) {
    const uint64_t seen = begun_;
    lock.unlock();
    ForEachTable([](PutBuffers& puts) { puts.HandOverOlderThan(0); });
    lock.lock();
    changed_.wait(lock, [&] { return pins_ == 0 || begun_ != seen; });
  }
}

void PutFlusher::BufferBegun(Inode* table) {
  Hold hold(mtx_);
  int& buffers = buffersOf_[table];  // needs memory, so it comes first
  if (buffers++ == 0) table->iTab()->Pin(table);
  ++pins_;
  ++begun_;
  changed_.notify_all();
}

bool PutFlusher::PinIfBuffered(Inode* table) {
  Hold hold(mtx_);
  if (!buffersOf_.contains(table)) return false;
  table->iTab()->Pin(table);
  return true;
}

void PutFlusher::BufferEnded(Inode* table) {
  bool isLast;
  {
    Hold hold(mtx_);
    const auto buffers = buffersOf_.find(table);
    isLast = --buffers->second == 0;
    if (isLast) buffersOf_.erase(buffers);
  }
  if (isLast) table->iTab()->Unpin(table);
  Hold hold(mtx_);
  if (--pins_ == 0) changed_.notify_all();
}

}  // namespace vorl::fs
