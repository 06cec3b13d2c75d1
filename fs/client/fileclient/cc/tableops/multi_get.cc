// Gets with one request for many tablets of a server. Each request is tried only once. If it
// doesn't bring all rows, apiCommonGet reads the others, for that can follow tablets to other
// servers.
#include <cerrno>
#include <list>
#include <map>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsMultiGet;

// Counts the keys of all tablets in a request together. If 250 keys have the same server and
// shape, they make requests of 100, 100 and 50 keys.
constexpr int MaxKeysInRequest = 100;

// The gets of one tablet in a request.
struct SingleGetForMultiTabletOp {
  Fid tablet;
  // The place in GetCall's `gets` for each key, in the order of the keys in the request. The rows
  // of the reply are matched by this order alone.
  std::vector<int> getIdxs = {};
  // The gets keep a pointer to this after TakeRows, so `getOps` mustn't grow or move once the
  // request has run.
  FetchedRows rows = {};
};

// One request.
struct MultiTabletGetOp {
  void Add(const Fid& tablet, int index, std::string_view key);
  void Run(GetCall* call);
  void Send(GetCall* call);
  void TakeRows(GetCall* call, int i);

  RpcBinding* binding = nullptr;
  int totalRows = 0;
  std::vector<SingleGetForMultiTabletOp> getOps;  // one for each of multiTabletGetReq's `requests`
  MultiTabletGetRequest multiTabletGetReq;
  MultiTabletGetResponse multiTabletGetResp;
  ArenaChain allocator;
};

void MultiTabletGetOp::Add(const Fid& tablet, int index, std::string_view key) {
  size_t i = 0;
  while (i < getOps.size() && getOps[i].tablet != tablet) ++i;
  // A new tablet is added to both lists in the same step, so that `i` means the same tablet in
  // `getOps` and in the request.
  if (i == getOps.size()) {
    getOps.push_back({tablet});
    tablet.CopyTo(multiTabletGetReq.add_requests()->mutable_tablet());
  }
  multiTabletGetReq.mutable_requests(i)->add_keys()->mutable_key()->assign(key);
  getOps[i].getIdxs.push_back(index);
  ++totalRows;
}

// This may run on a thread of the pool.
void MultiTabletGetOp::Run(GetCall* call) {
  // Send returns nothing, so the comma gives CodeOf a 0 for the normal case. An error is only
  // logged: gets without a row are read by apiCommonGet later.
  if (CodeOf([&] { return Send(call), 0; })) {
    GTRACE(ApiCommon, ERROR, "No memory for a reply of table %s", call->inode->name());
  }
}

void MultiTabletGetOp::Send(GetCall* call) {
  GTRACE(ApiCommon, DEBUG, "DBMultiTableGetRPC for table %s, send rpc with (%lld) keys",
         call->inode->name(), totalRows);
  allocator = getNewArena(&clientStats().client.mtgaalloc);
  std::vector<iovec> iovArray;
  const int err = DBMultiTabletGetRPC(call->inode, multiTabletGetReq, &multiTabletGetResp,
                                      &iovArray, allocator.get(), binding);
  // This comes before the check of `err`, so that a failed request can report an old schema, too.
  if (multiTabletGetResp.schemaversionold()) call->updateSchema = true;
  // ENOSYS means that the call isn't implemented, and the rows can still be read by apiCommonGet.
  // So it is logged for debugging only.
  if (err == ENOSYS) {
    GTRACE(ApiCommon, DEBUG, "Error in DBMultiTabletGetRPC for table %s error: %s (%lld)",
           call->inode->name(), STRERROR(err), err);
  } else if (err) {
    GTRACE(ApiCommon, ERROR, "Error in DBMultiTabletGetRPC for table %s error: %s (%lld)",
           call->inode->name(), STRERROR(err), err);
  }
  if (err) return;

  const SlowOperation slow;
  GTRACE(ApiCommon, DEBUG, "Number of responses %d", multiTabletGetResp.responses_size());
  // Replies belong to tablets by their position. If the numbers differ, none can be matched, and
  // all rows of this request are left to apiCommonGet.
  if (multiTabletGetResp.responses_size() != multiTabletGetReq.requests_size()) return;
  for (int i = 0; i < multiTabletGetResp.responses_size(); ++i) {
    getOps[i].rows = {&multiTabletGetResp.responses(i), iovArray[i]};
    TakeRows(call, i);
  }
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "MultiTabletGet() decoding for table %s, numRows %lld, took %lld ms",
           call->inode->name(), totalRows, millis);
  }
}

void MultiTabletGetOp::TakeRows(GetCall* call, int i) {
  SingleGetForMultiTabletOp& group = getOps[i];
  const GetResponse& reply = *group.rows.reply;
  if (reply.status() != 0 || reply.rows_size() != std::ssize(group.getIdxs)) {
    GTRACE(ApiCommon, ERROR,
           "Response size from server for table %s. Req %lld rows, Rcvd %lld responses status %d",
           call->inode->name(), group.getIdxs.size(), reply.rows_size(), reply.status());
    return;
  }
  clientStats().client.multitabletgetnumrows += reply.rows_size();
  for (int nr = 0; nr < reply.rows_size(); ++nr) {
    // A row with an error gets no batch op, which sends just this key to apiCommonGet. The others
    // of the tablet are still used.
    if (const int64_t status = reply.rows(nr).rowstatus()) {
      GTRACE(ApiCommon, DEBUG,
             "multiget op failed for table %s with error on key %s in row = %lld, status = %lld "
             "err = %lld",
             call->inode->name(), Printable(multiTabletGetReq.requests(i).keys(nr).key()),
             group.getIdxs[nr], status, -status);
    } else {
      // Each index is in one request only, so requests that run at the same time write to
      // different gets.
      call->gets[group.getIdxs[nr]]->setBatchOp(&group.rows, nr);
    }
  }
}

// Sorts keys into requests. A request has one constraint and one filter for all its keys.
class RequestMaker {
 public:
  RequestMaker(GetCall* call, std::list<MultiTabletGetOp>* ops) : call_(*call), ops_(*ops) {}

  // Does nothing for a key whose server isn't known.
  void Add(int index, const GetParts& parts);

 private:
  struct Server {
    int bindingIdx = 0;
    // The request that is still being filled, for each serialized constraint and filter. When it
    // is full, a new one takes its place here, while the full one stays in ops_. The pointers
    // remain valid because ops_ is a list.
    std::map<std::string, MultiTabletGetOp*> newestByShape;
  };

  bool Locate(std::string_view key);

  GetCall& call_;
  std::list<MultiTabletGetOp>& ops_;
  // Tablets can share a request only if GetAllBindings gives the same array for them. If it gives
  // another one, that merely leads to more requests.
  std::map<RpcBinding* const*, Server> servers_;  // by the data() of their bindings

  // These belong to the last key.
  TabletRef tablet_;
  ServerBindings bindings_;
  MultiTabletGetRequest shape_;
  std::string shapeBytes_;
};

bool RequestMaker::Locate(std::string_view key) {
  // Keys that follow each other are often in the same tablet. For sorted keys, this saves the
  // lookups for all but the first key of each tablet.
  if (!bindings_.empty() && tablet_->Holds(key)) return true;
  // If a lookup below fails, the bindings stay empty. The next key then can't pass the check above
  // with a tablet that has no bindings.
  bindings_ = {};
  if (call_.inode->table().tablets().GetTabletEntry(key, &tablet_) != 0) {
    GTRACE(ApiCommon, ERROR, "Error fetching tablet entry");
    return false;
  }
  int err = 0;
  bindings_ = call_.client->cidCache_.GetAllBindings(tablet_->fid.cid(), /*isUpdate=*/true, &err);
  if (bindings_.empty()) {
    GTRACE(ApiCommon, ERROR, "Error from GetAllBindings error: cid %d", tablet_->fid.cid());
  }
  return !bindings_.empty();
}

void RequestMaker::Add(int index, const GetParts& parts) {
  if (!Locate(parts.key->view())) return;
  TableState& table = call_.inode->table();
  shape_.Clear();
  parts.rc->encodeRowConstraintMsg(shape_.mutable_constraint(), table.json(), false);
  if (parts.filter) *shape_.mutable_filter() = *parts.filter;
  // At this point the message has only the constraint and the filter. Keys, credentials and the
  // schema version must stay out of `shape_`, or gets that could share a request would look
  // different.
  shape_.SerializeToString(&shapeBytes_);

  Server& server = servers_[bindings_.data()];
  MultiTabletGetOp*& op = server.newestByShape[shapeBytes_];
  if (!op || op->totalRows == MaxKeysInRequest) {
    op = &ops_.emplace_back();
    // New requests go around the server's bindings. With three of them, the indexes are 1, 2, 0, 1
    // and so on.
    op->binding = bindings_[++server.bindingIdx % bindings_.size()];
    op->multiTabletGetReq = shape_;
    *op->multiTabletGetReq.mutable_creds() = call_.creds;
    op->multiTabletGetReq.set_schemaversion(table.schemaVersion());
  }
  op->Add(tablet_->fid, index, parts.key->view());
}

void MakeRequests(GetCall* call, std::list<MultiTabletGetOp>* ops) {
  const SlowOperation slow;
  RequestMaker maker(call, ops);
  for (size_t i = 0; i < call->gets.size(); ++i) {
    const GetParts parts(call->gets[i]);
    // No request is sent before RunAll, so this is done for all keys before the first of them is
    // read.
    call->FlushFor(*parts.key);
    maker.Add(i, parts);
  }
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "MultiTabletGet() batching for table %s took %lld ms",
           call->inode->name(), millis);
  }
}

void RunAll(GetCall* call, std::list<MultiTabletGetOp>& ops) {
  if (ops.empty()) return;
  std::list<PoolWork> others;
  for (auto op = std::next(ops.begin()); op != ops.end(); ++op) {
    // Each request has at least one tablet, because RequestMaker::Add puts a key into it right
    // after making it.
    others.emplace_back([op, call] { op->Run(call); },
                        PoolTerms{.server = {call->client, op->getOps.front().tablet.cid()}});
  }
  // One request runs on the calling thread, so a single one needs no pool. The caller reads what
  // the requests wrote as soon as this function returns, so the others must have ended when
  // `others` is destroyed.
  ops.front().Run(call);
}

}  // namespace

int apiCommonMultiTabletGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                            ClusterClient* client, Arena* userArena) {
  if (inode->table().quibra()) return -EOPNOTSUPP;
  GTRACE(ApiCommon, DEBUG, "-- Enter API MultiTablet get == table %s, numRows = %lld",
         inode->name(), gets.size());
  GetCall call(gets, shouldFlush, inode, client);
  // This must come before MakeRequests, which copies the credentials into each request.
  if (const int err = client->AddCredentials(&call.creds)) return err;
  std::list<MultiTabletGetOp> ops;
  MakeRequests(&call, &ops);
  RunAll(&call, ops);

  GTRACE(ApiCommon, DEBUG, "Decoding results numRows %d", gets.size());
  std::vector<ApiCommonGet*> failedVorlGets;
  for (ApiCommonGet* get : gets) {
    // Keys whose server wasn't found, failed requests and rows with an error all end here, as none
    // of them has set a batch op.
    if (!get->getBatchOp()) failedVorlGets.push_back(get);
    if (const int err = call.Deliver(get, userArena)) {
      GTRACE(ApiCommon, ERROR, "Failed to setResult for oneGetOp %d index %d", get->getBatchOp(),
             get->getBatchIdx());
      return err;
    }
  }
  // Any of the requests may have set `updateSchema`, so this waits until all have run. It also
  // comes before apiCommonGet reads the rest.
  call.UpdateSchemaIfOld();

  ArenaChain arenas;
  if (!failedVorlGets.empty()) {
    GTRACE(ApiCommon, DEBUG, "Invoking apiCommonGet for %d rows", failedVorlGets.size());
    if (const int err =
            apiCommonGet(failedVorlGets, shouldFlush, inode, client, userArena, false)) {
      return err;
    }
    // apiCommonGet leaves its memory with the first get of its own list. If gets 3 and 4 of five
    // failed, that is get 3. The memory is taken from there, so that it has one owner and joins
    // the chain for the whole call.
    arenas.reset(failedVorlGets.front()->getAllocator());
    failedVorlGets.front()->setAllocator(0);
  }
  // The requests end with this function, but the memory of their replies must outlive them, so it
  // moves into the chain that HandOver passes on.
  for (MultiTabletGetOp& op : ops) Prepend(std::move(op.allocator), &arenas);
  call.HandOver(std::move(arenas));
  GTRACE(ApiCommon, DEBUG, "-- API MultiTablet Get -- table %s, error = %lld", inode->name(), 0);
  return 0;
}

}  // namespace vorl::fs
