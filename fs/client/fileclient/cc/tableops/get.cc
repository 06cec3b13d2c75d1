// Gets with one request for each run of keys that lie in the same tablet.
#include <google/protobuf/arena.h>

#include <algorithm>
#include <cerrno>
#include <list>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsGet;

constexpr size_t MaxKeysInBatch = 100;

struct BatchedGetState : GetCall {
  using GetCall::GetCall;

  bool isChangelog = false;
  std::atomic<int> error{0};  // an error stops all batches
};

// One request.
struct BatchedGetOp {
  TabletRef tablet;
  std::vector<int> getIdxs;  // for each key of the request, the index of its get
  // An arena, since the messages have hundreds of small parts, which two threads allocate.
  google::protobuf::Arena messages;
  GetRequest& getReq = *google::protobuf::Arena::CreateMessage<GetRequest>(&messages);
  GetResponse& getResp = *google::protobuf::Arena::CreateMessage<GetResponse>(&messages);
  FetchedRows rows;
  ArenaChain allocator;
};

// Reads a run of keys. If a reply lacks some of the rows, further requests follow until each key
// has its row. Used by one thread at a time.
class Batch {
 public:
  Batch(BatchedGetState* state, TabletRef tablet) : state_(*state) { NewOp(std::move(tablet)); }

  bool Takes(std::string_view key) const {
    return waiting_.front().getIdxs.size() < MaxKeysInBatch && waiting_.front().tablet->Holds(key);
  }
  void Add(int index, const GetParts& parts);
  // Never throws, since a thread of the pool may run it.
  void Run();
  void Start() {
    work_.emplace([this] { Run(); },
                  PoolTerms{.server = {state_.client, waiting_.front().tablet->fid.cid()}});
  }
  void Wait() { work_.reset(); }
  void GiveArenasTo(ArenaChain* chain) {
    for (BatchedGetOp& op : answered_) Prepend(std::move(op.allocator), chain);
  }

 private:
  void SendAll();
  BatchedGetOp& NewOp(TabletRef tablet);
  int Send(BatchedGetOp* op);
  int TakeRows(BatchedGetOp* op, int* taken);
  int AskAgain(BatchedGetOp* op, int nr, int status);
  int RowError(const BatchedGetOp& op, int nr, int status) const;
  TableState& table() const { return state_.inode->table(); }
  std::string name() const { return state_.inode->name(); }

  BatchedGetState& state_;
  std::list<BatchedGetOp> waiting_;
  std::list<BatchedGetOp> answered_;  // the gets' `batchOp`s point into these
  RetryPace pace_;
  std::optional<PoolWork> work_;
};

BatchedGetOp& Batch::NewOp(TabletRef tablet) {
  BatchedGetOp& op = waiting_.emplace_back();
  op.tablet = std::move(tablet);
  *op.getReq.mutable_creds() = state_.creds;
  if (state_.isChangelog) op.getReq.set_isreplop(true);
  return op;
}

void Batch::Add(int index, const GetParts& parts) {
  BatchedGetOp& op = waiting_.front();
  GetRequest::Row* const row = op.getReq.add_keys();
  row->mutable_key()->assign(parts.key->view());
  parts.rc->encodeRowConstraintMsg(row->mutable_constraint(), table().json(), table().quibra());
  if (parts.filter) *row->mutable_filter() = *parts.filter;
  op.getIdxs.push_back(index);
}

void Batch::Run() {
  if (const int err = CodeOf([this] { return SendAll(), 0; })) state_.error = err;
}

void Batch::SendAll() {
  while (!waiting_.empty()) {
    if (const int err = state_.error) {
      GTRACE(ApiCommon, ERROR, "Some BatchedGetOp thread hit an error: %s(%lld)", STRERROR(err),
             err);
      break;
    }
    BatchedGetOp* const op = &waiting_.front();
    int taken = 0;
    int err = Send(op);
    if (!err) err = TakeRows(op, &taken);
    if (err) {
      state_.error = err;
      break;
    }
    if (taken) {
      answered_.splice(answered_.end(), waiting_, waiting_.begin());
    } else {
      waiting_.pop_front();
    }
  }
  if (!waiting_.empty()) {
    GTRACE(ApiCommon, ERROR, "Failed to return %lld gets in ops in this get callback",
           waiting_.size());
  }
}

int Batch::Send(BatchedGetOp* op) {
  for (;;) {
    op->allocator = getNewArena(&clientStats().client.stgaalloc);
    op->getReq.set_schemaversion(table().schemaVersion());
    GTRACE(ApiCommon, DEBUG, "DBGetRPC for table %s, send rpc with (%lld) keys", name(),
           op->getIdxs.size());
    const int err = DBGetRPC(state_.inode, op->tablet->fid, &op->getReq, &op->getResp,
                             &op->rows.iov, op->allocator.get());
    if (op->getResp.schemaversionold()) state_.updateSchema = true;
    if (err == ESTALE) {
      const auto [lookupErr, isFinal] =
          table().tablets().FollowTablet(err, op->getReq.keys(0).key(), &op->tablet, &pace_);
      if (lookupErr) {
        GTRACE(ApiCommon, ERROR,
               "DBGetRPC for table %s received rpc with ESTALE error, refresh with GetTabletEntry "
               "failed",
               name());
        return lookupErr;
      }
      if (!isFinal) {
        GTRACE(ApiCommon, DEBUG,
               "Got ESTALE during Get for table %s, trying again after refreshing tablet-map",
               name());
        continue;
      }
    }
    if (err == EOPNOTSUPP) {
      GTRACE(ApiCommon, ERROR,
             "Cannot perform get operation since the bulkload attribute is set on the table");
    }
    if (err) {
      GTRACE(ApiCommon, ERROR, "Error in DBGetRPC for table %s, error: %s(%lld)", name(),
             STRERROR(err), err);
    }
    return err;
  }
}

int Batch::TakeRows(BatchedGetOp* op, int* taken) {
  const SlowOperation slow;
  const auto& rows = op->getResp.rows();
  if (rows.size() != op->getReq.keys_size()) {
    GTRACE(ApiCommon, ERROR,
           "Invalid response size from server for table %s. Requested %lld rows, but received "
           "%lld responses",
           name(), op->getReq.keys_size(), rows.size());
    return -EINVAL;
  }
  clientStats().client.getnumrows += rows.size();
  const auto count = [&rows](int status) {
    return std::count_if(rows.begin(), rows.end(),
                         [status](const auto& row) { return row.rowstatus() == status; });
  };
  const int large = count(EFBIG);
  if (large == rows.size()) {
    GTRACE(ApiCommon, ERROR,
           "Row too big to fit in single request for table %s. Requested rows %lld", name(), large);
    return -EFBIG;
  }
  GTRACE(ApiCommon, DEBUG, "Got rows  = %lld large rows = %lld", rows.size(), large);
  const auto failed = std::find_if(rows.begin(), rows.end(), [](const auto& row) {
    return row.rowstatus() != 0 && row.rowstatus() != EFBIG && row.rowstatus() != ERANGE;
  });
  if (failed != rows.end()) return RowError(*op, failed - rows.begin(), failed->rowstatus());
  if (count(ERANGE)) table().tablets().InvalidateTabletEntry(*op->tablet);
  *taken = count(0);
  *taken ? pace_.Progress() : pace_.Relocated();  // before AskAgain() looks for other tablets

  op->rows.reply = &op->getResp;
  for (int nr = 0; nr < rows.size(); ++nr) {
    if (const int status = rows[nr].rowstatus(); status == 0) {
      state_.gets[op->getIdxs[nr]]->setBatchOp(&op->rows, nr);
    } else if (const int err = AskAgain(op, nr, status)) {
      return err;
    }
  }
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "Get() decoding for table %s, numRows %lld, took %lld ms", name(),
           rows.size(), millis);
  }
  return 0;
}

// Puts a key into a further request, since its row didn't fit into the reply or isn't in the
// tablet.
int Batch::AskAgain(BatchedGetOp* op, int nr, int status) {
  GetRequest::Row* const row = op->getReq.mutable_keys(nr);
  GTRACE(ApiCommon, DEBUG,
         "Get return ERANGE/EFBIG for table %s, key = %s row = %lld, status = %lld", name(),
         Printable(row->key()), op->getIdxs[nr], status);
  TabletRef tablet = op->tablet;
  if (const int err =
          status == ERANGE ? table().tablets().GetTabletEntry(row->key(), &tablet) : 0) {
    GTRACE(ApiCommon, ERROR,
           "get ERANGE error for table %s, during new splitOp creation, return failure", name());
    return err;
  }
  if (&waiting_.back() == op || !waiting_.back().tablet->IsSameAs(*tablet)) {
    GTRACE(ApiCommon, INFO, "Creat a new splitOp for table %s with start index %lld", name(), nr);
    NewOp(std::move(tablet));
  }
  waiting_.back().getReq.add_keys()->Swap(row);
  waiting_.back().getIdxs.push_back(op->getIdxs[nr]);
  return 0;
}

int Batch::RowError(const BatchedGetOp& op, int nr, int status) const {
  int err = status > 0 ? -status : -EPROTO;
  if (status == EINVAL && table().json()) {
    GTRACE(ApiCommon, ERROR, "Got EINVAL for json table, go to retry ");
    err = EAGAIN;
  }
  GTRACE(
      ApiCommon, ERROR,
      "get op failed for table %s with error on key = %s in row = %lld, status = %lld err = %lld",
      name(), Printable(op.getReq.keys(nr).key()), op.getIdxs[nr], status, err);
  return err;
}

// Makes the batches. A thread of the pool runs each batch as soon as it is complete, except the
// first, which this thread runs later.
int MakeBatches(BatchedGetState* state, std::list<Batch>* batches) {
  const SlowOperation slow;
  for (size_t i = 0; i < state->gets.size(); ++i) {
    const GetParts parts(state->gets[i]);
    state->FlushFor(*parts.key);
    if (batches->empty() || !batches->back().Takes(parts.key->view())) {
      if (batches->size() > 1) batches->back().Start();
      TabletRef tablet;
      if (const int err =
              state->inode->table().tablets().GetTabletEntry(parts.key->view(), &tablet)) {
        return err;
      }
      batches->emplace_back(state, std::move(tablet));
    }
    batches->back().Add(i, parts);
  }
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "Get() batching for table %s took %lld ms", state->inode->name(),
           millis);
  }
  if (batches->size() > 1) batches->back().Start();
  return 0;
}

int Read(BatchedGetState* state, Arena* userArena) {
  if (const int err = state->client->AddCredentials(&state->creds)) return err;
  std::list<Batch> batches;
  if (const int err = MakeBatches(state, &batches)) return state->error = err;
  batches.front().Run();
  for (Batch& batch : batches) batch.Wait();
  if (state->error) return state->error;

  int last = 0;
  for (ApiCommonGet* get : state->gets) {
    if (const int err = state->Deliver(get, userArena)) last = err;
  }
  if (last) return last;
  ArenaChain arenas;
  for (Batch& batch : batches) batch.GiveArenasTo(&arenas);
  state->HandOver(std::move(arenas));
  return 0;
}

}  // namespace

int apiCommonGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                 ClusterClient* client, Arena* userArena, bool isChangelog) {
  GTRACE(ApiCommon, DEBUG, "-- Enter API get == table %s, numRows = %lld", inode->name(),
         gets.size());
  BatchedGetState state(gets, shouldFlush, inode, client);
  state.isChangelog = isChangelog;
  const int err = gets.empty() ? 0 : Read(&state, userArena);
  state.UpdateSchemaIfOld();
  GTRACE(ApiCommon, DEBUG, "-- Exit API Get -- table %s, error = %lld", inode->name(), err);
  return err;
}

}  // namespace vorl::fs
