// Reading key-value files.

#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/progress.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesKvstore;

// A scan's status ENOSPC says that the page is full.
constexpr RequestPolicy ScanPolicy = {
    .procedure = KvstoreScanProc, .name = "KvstoreScanProc", .goodStatus = ENOSPC};

// The steps of a whole scan. It reads from the master, but its failures count as those of a read.
class ScanSteps final : public RequestSteps {
 public:
  ScanSteps(const char* name, const Fid& fid) : name_(name), fid_(fid) {}

  int BeforeAttempt(Attempt*) override {
    start_ = Clock::Get().SteadyMillis();
    return 0;
  }

  bool EndsWith(Attempt* attempt) override {
    GTRACE(ClntProfileRpc, DEBUG,
           "Profile: CltRpcDone: server%lld.%lld.%lld.%lld:%lld took %ld msec for Proc KvstoreScan "
           "error %d FID%llu.%llu.%lluname %s",
           PEER_ARGS(attempt->binding->GetPeer()), Clock::Get().SteadyMillis() - start_,
           attempt->err, FID_ARGS(fid_), name_);
    if (attempt->err) {
      GTRACE(Client, ERROR, "KvstoreScan RPC failed with an error %lld", attempt->err);
    } else if (attempt->status != 0 && attempt->status != ENOSPC) {
      GTRACE(Client, ERROR, "Kvstore rpc status is non zero %lld", attempt->status);
    }
    return false;
  }

  int NoServer(int err) override {
    GTRACE(Client, ERROR, "Scan failed on kvstore %s, no server found for cid %llu", name_,
           fid_.cid());
    return -err;
  }

 private:
  const char* const name_;
  const Fid fid_;
  uint64_t start_ = 0;
};

}  // namespace

int ClusterClient::ScanKV(const FidMsg* kvfid, const char* name, const KvStoreKey* startKey,
                          const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist) {
  kvlist->Clear();
  KvstoreScanRequest request;
  *request.mutable_fid() = *kvfid;
  if (startKey) *request.mutable_startkey() = *startKey;
  if (endKey) *request.mutable_endkey() = *endKey;
  request.set_keysonly(false);
  request.set_scandir(true);
  request.set_fromfsck(fromFsck);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  RequestPolicy policy = ScanPolicy;
  policy.readsFromMaster = true;
  policy.checksAlive = false;
  policy.ownTexts = true;
  ScanSteps steps(name, *kvfid);
  for (PageProgress progress;;) {
    KvstoreScanResponse reply;
    if (const int err = Send(this, policy, *kvfid, request, &reply, {.steps = &steps})) {
      return err;
    }
    for (KvMsg& entry : *reply.mutable_kvmsg()) {
      kvlist->add_entries()->Swap(&entry);
      if (maxKeys != 0 && kvlist->entries_size() >= maxKeys) return 0;
    }
    if (!reply.hasmore()) return 0;
    if (!reply.has_cookie()) return EIO;
    const bool moved =
        reply.cookie().SerializePartialAsString() != request.startkey().SerializePartialAsString();
    if (!progress.GoesOn(moved)) return EIO;
    *request.mutable_startkey() = reply.cookie();
  }
}

int ClusterClient::ScanKVBatch(const FidMsg* fid, const KvStoreKey* stKey, const KvStoreKey* enKey,
                               KvstoreScanResponse* scanResp) {
  GTRACE(Client, DEBUG, "-- Enter ScanKVBatch for fid %llu.%llu.%llu", FID_ARGS(*fid));
  if (!stKey) return EINVAL;
  KvstoreScanRequest request;
  *request.mutable_fid() = *fid;
  *request.mutable_startkey() = *stKey;
  if (enKey) *request.mutable_endkey() = *enKey;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  if (const int err = Send(this, ScanPolicy, *fid, request, scanResp, {.words = "KvstoreScan"})) {
    GTRACE(Client, ERROR, "ScanKVBatch failed with error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*fid));
    return err;
  }
  GTRACE(Client, DEBUG, "ScanKVBatch: success");
  return 0;
}

int ClusterClient::LookupKV(const FidMsg* fid, const KvStoreKey* key,
                            KvstoreLookupResponse* lookupResp) {
  constexpr RequestPolicy Policy = {.procedure = KvstoreLookupProc, .name = "KvstoreLookupProc"};
  GTRACE(Client, DEBUG, "-- Enter LookupKV for fid %llu.%llu.%llu", FID_ARGS(*fid));
  if (!key) return EINVAL;
  KvstoreLookupRequest request;
  *request.mutable_fid() = *fid;
  *request.mutable_key() = *key;
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  if (const int err = Send(this, Policy, *fid, request, lookupResp, {.words = "KvstoreLookup"})) {
    GTRACE(Client, ERROR, "LookupKV failed with error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*fid));
    return err;
  }
  GTRACE(Client, DEBUG, "LookupKV: success");
  return 0;
}

}  // namespace vorl::fs
