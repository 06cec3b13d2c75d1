#include "fs/client/fileclient/cc/core/request.h"

#include <utility>

#include "fs/client/fileclient/cc/core/busy_mark.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/core/worker_pool.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/client/fileclient/cc/location/senders_fault.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/rpc/rpc_thr.h"

namespace vorl::fs {
namespace {

using google::protobuf::MessageLite;

constexpr auto ThisFile = TraceFile::CoreRequest;

// Answers the client's flag that tells whether its file servers know this procedure. Null if every
// server knows it.
const std::atomic<bool>* KnownFlag(const ClusterClient& client, const RequestPolicy& policy) {
  if (policy.program != FileServerProgramId) return nullptr;
  switch (policy.procedure) {
    case FileReadMCProc:
    case FileWriteMCProc:
      return &client.useMCProc_;
    case MkdirSUProc:
    case SetattrSUProc:
      return &client.useSUProc_;
    default:
      return nullptr;
  }
}

// Whether a server that is well makes a request wait for its container.
bool IsContainerBusy(int status) {
  return status == ServerAsksToRetry || status == NoMasterForContainer ||
         status == ContainerNotOnNode;
}

// One request, from its first attempt to its last. On its sender's stack.
struct RequestLoop {
  int Run();
  void Transmit(Attempt* attempt);
  int Judge(const Attempt& attempt, bool* again);
  bool TurnsIntoRead();
  void TellNoServer(const Attempt& attempt) const;
  void TellDuration(const Attempt& attempt, uint64_t millis) const;

  ClusterClient& client;
  const RequestPolicy& policy;
  const Fid fid;
  const MessageLite& request;
  MessageLite* const reply;
  const StatusOfReply statusOf;
  const RequestOptions& options;

  const std::atomic<bool>* const known = KnownFlag(client, policy);
  bool isUpdate = policy.isUpdate;
  int numTries = 0;
  bool replyLost = false;
  BusyMark busy{client.cidCache_.busyPlaces()};
};

int RequestLoop::Run() {
  RequestSteps* const steps = options.steps;
  const bool timed =
      slowOpsTraceThreshold > 0 || GTrace::Records(TraceModule::ClntProfileRpc, TraceLevel::DEBUG);
  bool isNamed = false;
  for (;;) {
    const bool older = known && policy.olderProcedure && !known->load(std::memory_order_relaxed);
    Attempt attempt = {.procedure = older ? policy.olderProcedure : policy.procedure};
    int err = 0;
    const bool asksMaster = isUpdate || policy.readsFromMaster;
    // After a failure the container may have no master, and this thread then waits for one. That
    // mustn't hold up other work for the server that it has asked before.
    if (isNamed) {
      const ServerName next = client.cidCache_.ServerOf(fid.cid(), asksMaster, fid.cinum());
      if (next & ContainerBit) {
        WorkerPool::GoOn(next);
        isNamed = false;
      }
    }
    attempt.binding = client.cidCache_.GetBinding(fid.cid(), asksMaster, &attempt.serverId, &err);
    if (!attempt.binding) {
      if (SendsBuffered::AwaitTicket(client, err, &numTries)) continue;
      TellNoServer(attempt);
      if (TurnsIntoRead()) continue;
      if (policy.ofTable) err = -err;
      return steps ? steps->NoServer(err) : err;
    }

    // Tell the worker pool which server this thread waits for, since its item may have known only
    // the container. This is done once: later attempts belong to the same wait.
    if (!std::exchange(isNamed, true)) {
      WorkerPool::GoOn(client.cidCache_.ServerOf(fid.cid(), asksMaster, fid.cinum()));
    }
    const uint64_t start = timed || Impatience::IsOn() ? Clock::Get().SteadyMillis() : 0;
    if (steps && (err = steps->BeforeAttempt(&attempt))) return err;
    Transmit(&attempt);
    // A host that is switched off, or drops connections, may cost as much time as one that hangs.
    if (Impatience::IsOn() && attempt.err && !IsOfTicket(attempt.err) &&
        (attempt.err == ETIMEDOUT || Clock::Get().SteadyMillis() - start >= 1000)) {
      client.cidCache_.MarkSlow(attempt.serverId);
    }
    if (IsContainerBusy(attempt.status)) busy.Set(fid.cid());
    bool again = false;
    const int result = steps && steps->EndsWith(&attempt) ? attempt.code() : Judge(attempt, &again);
    if (timed) TellDuration(attempt, Clock::Get().SteadyMillis() - start);
    if (!again) return result;
    reply->Clear();
  }
}

void RequestLoop::Transmit(Attempt* attempt) {
  if (policy.checksAlive && !client.cidCache_.IsServerAlive(attempt->serverId)) {
    attempt->err = EAGAIN;
    return;
  }
  if (!policy.ownTexts) {
    GTRACE(Client, DEBUG, "Rpc: %s to Fileserver: %d.%d.%d.%d:%d for fid: %llu.%llu.%llu",
           attempt->procedure == policy.procedure ? policy.name : policy.olderName,
           PEER_ARGS(attempt->binding->GetPeer()), FID_ARGS(fid));
  }
  ClientStatsRpcStart(policy.program, attempt->procedure);
  attempt->err =
      RpcThr::SendRequest(attempt->binding, policy.program, attempt->procedure, &request, reply,
                          {.data = attempt->data,
                           .replyData = attempt->replyData,
                           .setup = attempt->setup,
                           .setupArg = attempt->setupArg,
                           .replyDataLen = &attempt->replyDataLen,
                           .hasLeft = &attempt->hasLeft,
                           .asksForPatience = attempt->asksForPatience,
                           .maxMillis = Impatience::MaxMillis(numTries)});
  ClientStatsRpcEnd(policy.program, attempt->procedure);
  replyLost |= attempt->lostReply();
  if (attempt->err) return;
  attempt->status = statusOf(*reply);
  // A caller that negates error codes would take a negative status for a number of bytes.
  if (attempt->status < 0) attempt->status = EPROTO;
}

int RequestLoop::Judge(const Attempt& attempt, bool* again) {
  if (attempt.err &&
      IsSendersFault(attempt.err, request,
                     IovCursor::TotalLen(attempt.data.data(), attempt.data.size()))) {
    return attempt.err;
  }
  if (attempt.err == ENOSYS && policy.ofTable) return ENOSYS;
  if (attempt.code() != 0) TurnsIntoRead();

  int result = client.HandleRpcReply(
      attempt.err, attempt.status == policy.goodStatus ? 0 : attempt.status, policy.program,
      attempt.procedure, attempt.binding, attempt.serverId, fid, isUpdate, &numTries);
  if (attempt.err == ENOSYS && known && !policy.olderProcedure) return ENOSYS;
  *again = result != 0 && result != ENOSYS && numTries < client.MaxTries();
  if (options.steps) options.steps->AfterPolicy(attempt, &result, again);
  return result;
}

// Tables ask the master even to read, but snapshots and mirrors may have none. So an update there
// is tried again as a read. Answers whether that is done now.
bool RequestLoop::TurnsIntoRead() {
  if (!policy.ofTable || !isUpdate || !client.cidCache_.IsSnapOrMirror(fid.cid())) return false;
  isUpdate = false;
  return true;
}

void RequestLoop::TellNoServer(const Attempt& attempt) const {
  if (policy.ownTexts || Impatience::IsOn()) return;
  if (policy.ofTable) {
    GTRACE(Client, ERROR, "Rpc failed, %lld.%lld, no server found for cid %llu fid %llu.%llu.%llu",
           policy.program, attempt.procedure, fid.cid(), FID_ARGS(fid));
  } else {
    GTRACE(Client, ERROR, "Rpc failed, %lld.%lld, no server found for cid %llufid %llu.%llu.%llu",
           policy.program, attempt.procedure, fid.cid(), FID_ARGS(fid));
  }
}

void RequestLoop::TellDuration(const Attempt& attempt, uint64_t millis) const {
  const int threshold = slowOpsTraceThreshold;
  if (threshold > 0 && millis >= static_cast<uint64_t>(threshold)) {
    GTRACE(Client, ERROR, "RPC %lld.%lld to server %lld.%lld.%lld.%lld:%lld took %lld ms",
           policy.program, attempt.procedure, PEER_ARGS(attempt.binding->GetPeer()), millis);
  }
  if (policy.ownTexts) return;
  GTRACE(ClntProfileRpc, DEBUG,
         "Profile: CltRpcDone: server %lld.%lld.%lld.%lld:%lld took %ld msec error %d FID "
         "%llu.%llu.%llu  %s%s",
         PEER_ARGS(attempt.binding->GetPeer()), millis, attempt.code(), FID_ARGS(fid),
         options.words,
         options.of             ? options.of
         : options.number != -1 ? std::to_string(options.number)
                                : std::string());
}

}  // namespace

void NoteDataKeyOn(const RpcBinding& binding) {
  static constinit std::atomic<bool> warned{false};
  if (binding.secure_ || warned.exchange(true)) return;
  GTRACE(Client, WARN, "Data keys travel on a plain connection, where they protect nothing");
}

int SendAny(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
            const MessageLite& request, MessageLite* reply, StatusOfReply statusOf,
            const RequestOptions& options) {
  RequestLoop loop = {*client, policy, fid, request, reply, statusOf, options};
  const int result = loop.Run();
  if (options.replyLost) *options.replyLost = loop.replyLost;
  return result;
}

int SendAnyOnce(const ClusterClient& client, RpcBinding* binding, uint16_t program,
                uint16_t procedure, const MessageLite& request, MessageLite* reply,
                RpcIovSetupCallback setup, void* setupArg) {
  ClientStatsRpcStart(program, procedure);
  const int err = RpcThr::SendRequestWithIovSetupCB(binding, program, procedure, &request, reply,
                                                    setup, setupArg);
  ClientStatsRpcEnd(program, procedure);
  if (client.securityEnabled_) TicketMonitor::LookIfFileWasRead();
  return err;
}

}  // namespace vorl::fs
