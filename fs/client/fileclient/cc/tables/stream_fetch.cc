// Fetches messages from the servers of streams. The rows of each partition come into a buffer of
// their own, which the partition's scanner takes over.
#include <cerrno>
#include <memory>
#include <new>

#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/tables/reply_rows.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/security.h"
#include "fs/proto/quibraserver.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/server/common/iov_array.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesStreamFetch;

// Lives on the stack of the thread that waits for the reply. Meanwhile the RPC thread fills it in.
struct SetupMessageFetchIovArg {
  int MakeRoom(int64_t numBytesPendingOnWire);
  int Decrypt(RpcBinding* binding);

  const MessageFetchRequest* const req;
  const MessageFetchResponse* const resp;
  IovArray* const iovArray;
  iovec iov = {};  // where an encrypted payload is received
  std::unique_ptr<char[]> encryptedBuffer = {};
  uint64_t unencryptedLen = 0;
  std::optional<int> verdict = {};  // what MakeRoom() has answered
};

int SetupMessageFetchIovArg::MakeRoom(int64_t numBytesPendingOnWire) {
  GTRACE(Client, DEBUG, "Number of responses %d", resp->responses_size());
  if (resp->responses_size() > req->requests_size()) return EPROTO;
  for (const ScanResponse& response : resp->responses()) {
    const std::optional<uint64_t> length = ReplyRows::LengthOf(response);
    if (!length || *length > INT32_MAX) return EPROTO;
    unencryptedLen += *length;
  }
  const bool encrypted = resp->has_msgfetchkey();
  const int64_t expected = encrypted ? Security::GetEncryptedSize(unencryptedLen) : unencryptedLen;
  if (expected != numBytesPendingOnWire) return encrypted ? EINVAL : EPROTO;

  try {
    for (int i = 0; i < resp->responses_size(); ++i) {
      GTRACE(Client, DEBUG, "Number of messages %d for response %d", resp->responses(i).rows_size(),
             i);
      if (const uint64_t length = *ReplyRows::LengthOf(resp->responses(i))) {
        iovArray->AddIov(length);
      }
    }
    if (encrypted && expected > 0) {
      encryptedBuffer.reset(new char[expected]);
      iov = {encryptedBuffer.get(), static_cast<size_t>(expected)};
    }
  } catch (const std::bad_alloc&) {
    GTRACE(Client, ERROR, "SetupMessageFetchIovArg: failed to allocate memory of %lld bytes",
           expected);
    return ENOMEM;
  }
  return 0;
}

// Called by the RPC thread before it receives a reply's payload. If MakeRoom() refuses the reply,
// the payload gets no room, and the call fails.
void SetupMessageFetchIovCB(void* cbarg, int numBytesPendingOnWire, int* niovs, iovec** iovp) {
  auto* const arg = static_cast<SetupMessageFetchIovArg*>(cbarg);
  arg->verdict = arg->MakeRoom(numBytesPendingOnWire);
  *niovs = *arg->verdict ? 0 : arg->encryptedBuffer ? 1 : arg->iovArray->niovs();
  *iovp = arg->encryptedBuffer ? &arg->iov : arg->iovArray->iovs();
  GTRACE(Client, DEBUG, "Number of iovs added %d", *niovs);
}

int SetupMessageFetchIovArg::Decrypt(RpcBinding* binding) {
  int length = 0;
  const int err = Security::Decrypt(&resp->msgfetchkey(), &iov, 1, iovArray->iovs(),
                                    iovArray->niovs(), &length);
  if (err) {
    GTRACE(Client, ERROR,
           "QuibraMessageFetchRPC: Decryption failed with error %lld; iovec length %lld, buffer "
           "length %lld, returned length %d for binding %p",
           err, iov.iov_len, unencryptedLen, length, binding);
  }
  return err;
}

}  // namespace

int ClusterClient::QuibraMessageFetchRPC(RpcBinding* binding, MessageFetchRequest* req,
                                         MessageFetchResponse* resp, IovArray* iovArray) {
  GTRACE(Client, DEBUG, "-- Enter QuibraMessageFetchRPC -- server %p", binding);
  VORL_ASSERT(iovArray->niovs() == 0);
  if (!binding) {
    GTRACE(Client, ERROR, "MessageFetch failed as null binding passed");
    return -ENOENT;
  }
  if (!NamesAUser(&req->creds())) return EINVAL;

  const SlowOperation timer;
  SetupMessageFetchIovArg arg{req, resp, iovArray};
  int err = SendOnce(*this, binding, QuibraServerProgramId, MessageFetchProc, *req, resp,
                     SetupMessageFetchIovCB, &arg);
  if (err == 0 && !arg.verdict) arg.verdict = arg.MakeRoom(0);
  if ((err == 0 || err == EPROTO) && arg.verdict.value_or(0)) {
    err = *arg.verdict;
    GTRACE(Client, ERROR,
           "QuibraMessageFetchRPC: %d responses with %lld bytes don't fit their request or their "
           "payload, for binding %p",
           resp->responses_size(), arg.unencryptedLen, binding);
  }
  if (const uint64_t millis = err ? 0 : timer.MillisIfSlow()) {
    GTRACE(Client, ERROR,
           "MessageFetchRPC for binding %p, server %lld.%lld.%lld.%lld:%lld, took %lld ms", binding,
           PEER_ARGS(binding->GetPeer()), millis);
  }
  if (err == 0 && arg.encryptedBuffer) err = arg.Decrypt(binding);
  if (err) iovArray->Clear();
  GTRACE(Client, DEBUG,
         "-- Exit QuibraMessageFetchRPC -- error=%s(%lld) for binding %p, %lld.%lld.%lld.%lld:%lld",
         STRERROR(err), err, binding, PEER_ARGS(binding->GetPeer()));
  return err;
}

}  // namespace vorl::fs
