#include "fs/client/quibra/cc/listener/fetcherworkitem.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/reply_rows.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/server/common/iov_array.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerFetcherworkitem;

constexpr uint32_t BytesPerPartition = 64 << 10;
constexpr uint32_t BytesPerRequest = 256 << 10;

void LogFailure(RpcBinding* binding, int status) {
  if (status == ESRCH || status == ENODEV || IsTabletStale(status) || status == ServerAsksToRetry) {
    GTRACE(StreamsListener, DEBUG,
           "Binding %p with host IP %lld.%lld.%lld.%lld:%lld scan failed with err %d", binding,
           PEER_ARGS(binding->GetPeer()), status);
  } else {
    GTRACE(StreamsListener, ERROR,
           "Binding %p with host IP %lld.%lld.%lld.%lld:%lld scan failed with err %d", binding,
           PEER_ARGS(binding->GetPeer()), status);
  }
}

}  // namespace

// Adds the request for one partition. False if its tablet isn't known, so that a scan has to find
// it. A look-up here would keep the other partitions waiting for another server.
bool FetcherWorkItem::AddRequest(Slot* slot) {
  if (!slot->scanner) slot->err = slot->feed->InitNewScanner(slot->position, &slot->scanner);
  if (slot->err) return false;
  TableState& table = slot->feed->sinfo_->inode_->table();
  const ScanRequest& own = slot->scanner->scanReq_;
  const TabletRef tablet = table.tablets().FindCached(own.startkey());
  if (!tablet) return false;
  ScanRequest* const request = req_.add_requests();
  *request = own;
  *request->mutable_creds() = req_.creds();
  request->set_bufsz(BytesPerPartition);
  request->set_schemaversion(table.schemaVersion());
  tablet->fid.CopyTo(request->mutable_tablet());
  return true;
}

void FetcherWorkItem::FetchMessages(ListenerImpl* listener, ClusterClient* client) {
  const UserScope user(*listener, client);
  req_.clear_creds();
  err_ = user.error() ? user.error() : client->AddCredentials(req_.mutable_creds());
  if (err_) return;

  req_.set_bufsz(BytesPerRequest);
  req_.clear_requests();
  std::vector<Slot*> asked;
  for (Slot& slot : slots_) {
    if (AddRequest(&slot)) asked.push_back(&slot);
  }
  if (asked.size() < slots_.size()) req_.set_canwait(false);
  IovArray payloads;
  err_ = client->QuibraMessageFetchRPC(binding_, &req_, &resp_, &payloads);
  if (err_) return;
  GTRACE(StreamsListener, DEBUG,
         "MessageFetch for binding %p with host IP %lld.%lld.%lld.%lld:%lld got numRresponses %d",
         binding_, PEER_ARGS(binding_->GetPeer()), resp_.responses_size());

  for (Slot* slot : asked) slot->outcome = Slot::NoResponse;
  iovec* nextPayload = payloads.iovs();
  for (int i = 0; i < resp_.responses_size(); ++i) {
    const ScanResponse& response = resp_.responses(i);
    iovec none = {};
    UpdateFeedBuffer(response, *ReplyRows::LengthOf(response) ? nextPayload++ : &none, asked[i]);
  }
}

void FetcherWorkItem::UpdateFeedBuffer(const ScanResponse& response, iovec* payload, Slot* slot) {
  if (response.status()) {
    LogFailure(binding_, response.status());
    slot->outcome = Slot::Failed;
    return;
  }
  Scanner& scanner = *slot->scanner;
  const std::string before = scanner.scanReq_.startkey();
  scanner.UpdateScanAheadBuffer(&response, payload, QuibraGetNextKey, FeedBuffer::DecodeScannedRow,
                                &slot->bytesAdded);
  slot->err = scanner.fetchererr_;
  slot->outcome = scanner.scanReq_.startkey() > before ? Slot::Progress : Slot::Empty;
  GTRACE(StreamsListener, INFO,
         "MsgsRcvd Stream: [%s] Topic: [%s] feedid %d binding %p helper %d lastReadOff %llu bufSz "
         "%u",
         slot->feed->parentTopic_->streamName_, slot->feed->parentTopic_->topicName_,
         slot->feed->feedInfo_->topicFeedID(), binding_, helper_, slot->position - 1,
         slot->bytesAdded);
}

}  // namespace vorl::fs
