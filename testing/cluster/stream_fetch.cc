#include "testing/cluster/stream_fetch.h"

#include <google/protobuf/wire_format_lite.h>

#include <algorithm>

#include "testing/cluster/stream_keys.h"

namespace vorl::fs::standin {
namespace {

using namespace std::chrono_literals;
using Steady = std::chrono::steady_clock;

constexpr auto LongestWait = 1s, ForgottenAfter = 60s;
constexpr auto Nap = 50ms;  // how soon a waiting call notices that its node stops

// True if a notification fetch may wait. Finds the field without parsing the whole request. A fetch
// with scans, which come first in the message, never waits: it always has something to say.
bool CanWait(const std::string& request) {
  using Format = google::protobuf::internal::WireFormatLite;
  google::protobuf::io::CodedInputStream in(reinterpret_cast<const uint8_t*>(request.data()),
                                            request.size());
  for (uint32_t tag; (tag = in.ReadTag()) != 0;) {
    if (Format::GetTagFieldNumber(tag) == MessageFetchRequest::kRequestsFieldNumber) return false;
    if (Format::GetTagFieldNumber(tag) == MessageFetchRequest::kCanWaitFieldNumber) {
      return in.ReadVarint32(&tag) && tag != 0;
    }
    if (!Format::SkipField(&in, tag)) break;
  }
  return false;
}

FidMsg FidOf(const Tables::FidKey& key) {
  FidMsg fid;
  fid.set_cid(std::get<0>(key));
  fid.set_cinum(std::get<1>(key));
  fid.set_uniq(std::get<2>(key));
  return fid;
}

// True if a scan of this range would return no row, and the range ends within this tablet.
bool IsDry(const Tablet& tablet, const std::string& startKey, const std::string& endKey) {
  if (!tablet.Holds(startKey)) return false;
  if (!tablet.endKey.empty() && (endKey.empty() || tablet.endKey < endKey)) return false;
  const auto row = tablet.rows.lower_bound(startKey);
  return row == tablet.rows.end() || (!endKey.empty() && row->first >= endKey);
}

void Tell(const FidMsg& table, std::string_view prefix, MessageFetchResponse::FeedInfo* info) {
  *info->mutable_tablefid() = table;
  info->set_topicname(std::string(prefix));
}

}  // namespace

StreamFetches::StreamFetches(Tables* tables) {
  tables->onTabletChanged = [this](const FidMsg& tablet) { OnTabletChanged(tablet); };
}

void StreamFetches::Serve(const TableServer& server) {
  server.Teach<MessageFetchRequest, MessageFetchResponse>(
      MessageFetchProc, std::bind_front(&StreamFetches::Fetch, this), QuibraServerProgramId);
  server.node->RunOnOwnThreadIf(
      QuibraServerProgramId, MessageFetchProc,
      [this](const std::string& request) { return givesNotices_ && CanWait(request); });
}

void StreamFetches::ForgetListeners(int server) {
  std::lock_guard<std::mutex> hold(mtx_);
  for (auto at = listeners_.lower_bound({server, ""});
       at != listeners_.end() && at->first.first == server; at = listeners_.erase(at)) {
    ++at->second->turn;
    at->second->wake.notify_all();
  }
}

void StreamFetches::OnTabletChanged(const FidMsg& tablet) {
  const FidKey key = Tables::KeyOf(tablet);
  std::lock_guard<std::mutex> hold(mtx_);
  for (const auto& [id, listener] : listeners_) {
    if (listener->idle.count(key) && listener->changed.insert(key).second) {
      listener->wake.notify_all();
    }
  }
}

int StreamFetches::Fetch(const TableServer& server, const MessageFetchRequest& request,
                         MessageFetchResponse* reply, Call& call) {
  const bool namesScanners = std::ranges::all_of(request.requests(), &ScanRequest::has_clientid);
  if (request.listenerid().empty() || !namesScanners ||
      (request.canwait() && !request.isnotificationrpc())) {
    server.node->Complain(
        "a fetch without its listener or scanners, or a helper that wants to wait");
    return EINVAL;
  }
  const std::shared_ptr<Listener> listener = Hear(server.number, request, reply);
  const bool givesNotices = givesNotices_;
  bool isSecure = false;
  std::set<FidKey> asked;
  for (ScanRequest scan : request.requests()) {
    if (asked.insert(Tables::KeyOf(scan.tablet())).second) {
      isSecure |= IsWireSecure(*server.tables, scan.tablet());
    }
    // However little room is left, each scan returns at least one row.
    const uint64_t room =
        request.bufsz() - std::min<uint64_t>(request.bufsz(), call.bulkOut.size());
    scan.set_bufsz(std::min<uint64_t>(scan.bufsz(), room));
    ScanResponse* answer = reply->add_responses();
    answer->set_status(Scan(server, scan, request.creds(), answer, &call.bulkOut));
    if (givesNotices && answer->status() == 0 && answer->rows().empty() && !answer->has_nextkey()) {
      Rest(server, scan, listener.get(), reply);
    }
  }
  if (givesNotices && request.isnotificationrpc()) {
    const bool hasNews = reply->isnewlistener() || !reply->responses().empty();
    Notify(server, request, request.canwait() && !hasNews, listener.get(), reply);
  }
  if (isSecure && !call.bulkOut.empty()) {
    reply->set_encryptedlength(SealPayload(reply->mutable_msgfetchkey(), &call.bulkOut));
  }
  return 0;
}

// Finds the consumer that a request comes from, or adds it. The partitions that it scans now are no
// longer idle.
std::shared_ptr<StreamFetches::Listener> StreamFetches::Hear(int server,
                                                             const MessageFetchRequest& request,
                                                             MessageFetchResponse* reply) {
  const Time now = Steady::now();
  std::lock_guard<std::mutex> hold(mtx_);
  const std::pair id(server, request.listenerid());
  if (!listeners_.count(id)) {
    std::erase_if(listeners_, [&](const auto& other) {
      return other.second->lastHeard + ForgottenAfter < now;
    });
    listeners_[id] = std::make_shared<Listener>();
  }
  const std::shared_ptr<Listener>& listener = listeners_[id];
  listener->lastHeard = now;
  // Every reply has this flag until a notification fetch has got it.
  if (!listener->hasBeenGreeted) reply->set_isnewlistener(true);
  listener->hasBeenGreeted |= request.isnotificationrpc();

  for (const ScanRequest& scan : request.requests()) {
    const auto idle = listener->idle.find(Tables::KeyOf(scan.tablet()));
    if (idle == listener->idle.end()) continue;
    if (const auto key = PartitionKey::Of(scan.startkey())) {
      idle->second.erase(std::string(key->prefix));
    }
    if (idle->second.empty()) listener->idle.erase(idle);
  }
  return listener;
}

// Marks a partition as idle if it has no rows for the scan. Holds the tablet's lock, so that no put
// comes between the check and the mark.
void StreamFetches::Rest(const TableServer& server, const ScanRequest& scan, Listener* listener,
                         MessageFetchResponse* reply) {
  const std::optional<PartitionKey> key = PartitionKey::Of(scan.startkey());
  Visit visit(server.tables);
  if (!key || visit.Enter(server, scan.tablet()) != 0) return;
  if (!IsDry(visit.tablet(), scan.startkey(), scan.endkey())) return;
  const FidMsg& table = visit.tablet().table->fid;
  std::lock_guard<std::mutex> hold(mtx_);
  listener->idle[Tables::KeyOf(scan.tablet())][std::string(key->prefix)] = {table, scan.startkey(),
                                                                            scan.endkey()};
  Tell(table, key->prefix, reply->add_activetoinactivefeeds());
}

void StreamFetches::Notify(const TableServer& server, const MessageFetchRequest& request,
                           bool mayWait, Listener* listener, MessageFetchResponse* reply) {
  const Time end = Steady::now() + LongestWait;
  std::unique_lock<std::mutex> lock(mtx_);
  // The consumer has given up its older notification fetches, and would never read the replies.
  if (request.notificationrpcseq() < listener->waitingSeq) return;
  listener->waitingSeq = request.notificationrpcseq();
  const uint64_t turn = ++listener->turn;
  listener->wake.notify_all();

  for (bool isDone = false; !isDone && listener->turn == turn;) {
    // No event says that a tablet has got another master, so this asks.
    for (const auto& [tablet, idle] : listener->idle) {
      if (server.Check(std::get<0>(tablet)) != 0) listener->changed.insert(tablet);
    }
    const std::set<FidKey> changed = std::exchange(listener->changed, {});
    lock.unlock();
    for (const FidKey& tablet : changed) LookAt(server, tablet, listener, turn, reply);
    isDone = !mayWait || !reply->inactivetoactivefeeds().empty() || Steady::now() >= end ||
             !server.node->Sleep(0);
    lock.lock();
    if (!isDone && listener->changed.empty() && listener->turn == turn) {
      listener->wake.wait_until(lock, std::min(end, Steady::now() + Nap));
    }
  }
}

void StreamFetches::LookAt(const TableServer& server, const FidKey& tablet, Listener* listener,
                           uint64_t turn, MessageFetchResponse* reply) {
  Visit visit(server.tables);
  const bool isHere = visit.Enter(server, FidOf(tablet)) == 0;
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = listener->idle.find(tablet);
  if (found == listener->idle.end()) return;
  if (listener->turn != turn) {
    listener->changed.insert(tablet);
    return listener->wake.notify_all();
  }
  std::erase_if(found->second, [&](const auto& entry) {
    const Idle& idle = entry.second;
    if (isHere && IsDry(visit.tablet(), idle.startKey, idle.endKey)) return false;
    Tell(idle.table, entry.first, reply->add_inactivetoactivefeeds());
    return true;
  });
  if (found->second.empty()) listener->idle.erase(found);
}

}  // namespace vorl::fs::standin
