#include "fs/client/quibra/cc/listener/partition_scans.h"

#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/quibra/cc/listener/fetch_scheduling.h"
#include "fs/client/quibra/cc/listener/fetcherworkitem.h"
#include "fs/client/quibra/cc/listener/messagefetcher.h"
#include "fs/common/clock.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/quibra/quibrakeyformat.h"

namespace vorl::fs {
namespace {

using Slot = FetcherWorkItem::Slot;

// Scans the table for the partition's next rows, wherever these are by now.
void ScanTable(ListenerImpl* listener, Slot* slot) {
  ClusterClient* const client = slot->feed->sinfo_->clusterclient_;
  const UserScope user(*listener, client);
  if ((slot->err = user.error())) return;
  if (!slot->scanner) slot->err = slot->feed->InitNewScanner(slot->position, &slot->scanner);
  if (slot->err) return;

  Scanner& scanner = *slot->scanner;
  const std::string before = scanner.scanReq_.startkey();
  scanner.FetchData(QuibraGetNextKey, FeedBuffer::DecodeScannedRow, &slot->bytesAdded);
  slot->err = scanner.fetchererr_;
  // A scan passes over tablets without rows by itself.
  const bool progress = scanner.nemptyscans_ == 0 && scanner.scanReq_.startkey() > before;
  slot->outcome = progress ? Slot::Progress : Slot::Empty;
}

}  // namespace

struct PartitionScans::Scan {
  Slot slot;
  std::string key;  // the key where the scan began
  ServerName server;
  uint64_t startedAt = 0;
};

PartitionScans::PartitionScans(ListenerImpl* listener, FetchScheduler* scheduler)
    : listener_(listener), scheduler_(*scheduler) {}

PartitionScans::~PartitionScans() = default;

void PartitionScans::AddLocked(FeedBuffer* feed) {
  Server& server = servers_[feed->ServerOf(feed->NextKey())()];
  FetchScheduler::MarkLocked(feed, FeedsListTypeActive);
  server.waiting.PushBack(feed);
}

bool PartitionScans::StartLocked() {
  for (auto server = servers_.begin(); server != servers_.end();) {
    if (StartOfServerLocked(server->first, &server->second)) return true;
    const bool isIdle = server->second.waiting.empty() && server->second.numRunning == 0;
    server = isIdle ? servers_.erase(server) : std::next(server);
  }
  return false;
}

bool PartitionScans::StartOfServerLocked(ServerName name, Server* server) {
  FeedBuffer* const feed = server->waiting.Front();
  if (!feed || !scheduler_.HasMemoryForLocked(/*isFetching=*/server->numRunning > 0)) return false;
  if (server->numRunning == MaxOfServer) {
    WatchLocked();
    return false;
  }
  // An earlier scan may have found its server too.
  if (!feed->needsScan_ && scheduler_.FindFetcherLocked(feed)) {
    feed->fetcher_->AddToActiveFeedsLocked(feed);
    return true;
  }
  const auto scan = std::make_shared<Scan>();
  scan->slot = {feed->shared_from_this(), feed->epoch_, feed->getNextSeqNum(), feed->scanner_};
  scan->key = feed->NextKey();
  scan->server = name;
  std::list<Scan*> started{scan.get()};
  listener_->RunOnPool([this, scan] { Run(scan.get()); });
  running_.splice(running_.end(), started);
  FetchScheduler::MarkLocked(feed, FeedsListTypeInfilling);
  scheduler_.curBufferMemoryInUse_ += FetchScheduler::kMemoryNeededPerRPC;
  ++server->numRunning;
  return true;
}

void PartitionScans::Run(Scan* scan) {
  bool hasFailed = false;
  ListenerLock lock = listener_->Lock();
  if (!listener_->closedLocked()) {
    FetchScheduler::FreedBuffers usedUp = scheduler_.GetFreedBuffersLocked();
    lock.unlock();
    usedUp.reset();
    scan->startedAt = Clock::Get().SteadyMillis();
    hasFailed = CodeOf([&] { return ScanTable(listener_, &scan->slot), 0; }) != 0;
    lock.lock();
  }
  listener_->WakePollsAfter(lock, [&] {
    running_.remove(scan);
    --servers_[scan->server].numRunning;
    scheduler_.curBufferMemoryInUse_ -= FetchScheduler::kMemoryNeededPerRPC;
    const Slot& slot = scan->slot;
    if (!listener_->closedLocked() && slot.epoch == slot.feed->epoch_ &&
        (hasFailed || CodeOf([&] { return FinishLocked(scan), 0; }))) {
      scheduler_.RetryLaterLocked(slot.feed.get());
    }
    scheduler_.ScheduleLocked();
  });
}

void PartitionScans::FinishLocked(Scan* scan) {
  const Slot& slot = scan->slot;
  FeedBuffer* const feed = slot.feed.get();
  FetchScheduler::MarkLocked(feed, FeedsListTypeNone);
  feed->scanner_ = slot.scanner;
  feed->atEnd_ = slot.outcome == Slot::Empty && slot.scanner->nemptyscans_ > 0;
  if (slot.outcome == Slot::Progress) feed->restMillis_ = 0;
  if (!slot.err) {
    feed->activatedAtSeq_ = ++scheduler_.activationSeq_;
    feed->needsScan_ = !scheduler_.FindFetcherLocked(feed);
  }
  scheduler_.FilledLocked(feed, slot.bytesAdded, slot.err);
  if (feed->listType_ != FeedsListTypeNone || feed->error_) return;
  if (slot.outcome == Slot::Empty) {
    scheduler_.IdleLocked(feed, scan->startedAt);
  } else {
    scheduler_.PlaceLocked(feed);
  }
}

void PartitionScans::WatchLocked() {
  if (isWatching_) return;
  listener_->AtLocked(Clock::Get().SteadyMillis() + WorkerPool::OverdueMillis, [this] {
    isWatching_ = false;
    SortAnewLocked();
    scheduler_.ScheduleLocked();
  });
  isWatching_ = true;
}

void PartitionScans::SortAnewLocked() {
  std::vector<FeedBuffer*> waiting;
  for (auto& [name, server] : servers_) {
    FeedList<ForFetching>& feeds = server.waiting;
    for (FeedBuffer* feed = feeds.Front(); feed; feed = feeds.Next(feed)) waiting.push_back(feed);
  }
  for (FeedBuffer* feed : waiting) AddLocked(feed);
  for (Scan* scan : running_) {
    const ServerName now = scan->slot.feed->ServerOf(scan->key)();
    ++servers_[now].numRunning;
    --servers_[std::exchange(scan->server, now)].numRunning;
  }
}

}  // namespace vorl::fs
