// Decides what happens to a request after an attempt that didn't succeed.

#include <algorithm>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/location/backoff.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreRetry;
constexpr int UpdateAndGet = 8;  // the same number in each program
constexpr int OldCallsBeforeNewTry = 8192;
constexpr char Function[] = "HandleRpcReply";

#define CALL_TEXT "%lld.%lld to %lld.%lld.%lld.%lld:%lld, fid %llu.%llu.%llu"
#define CALL_ARGS program, procedure, PEER_ARGS(binding->GetPeer()), FID_ARGS(fid)

// The decision about one attempt. Each method that answers an int answers what HandleRpcReply
// returns.
struct Verdict {
  int OnStatus(int code);
  int OnNoMaster();
  int OnNotOnNode();
  int OnStale();
  int OnServerRetry();
  int OnFailure(int code, bool refused);
  int OnTicket(int code) {
    return SendsBuffered::AwaitTicket(client, code, &numTries) ? EAGAIN : Final(code);
  }
  int OnUnknownProcedure();
  int OnFailedUpdate(int code, bool refused);

  // Counts an attempt. Answers false if a soft mount has tried enough. A hard mount begins to count
  // again.
  bool CountTry() {
    ++numTries;
    if (hard) {
      numTries %= 10;
      return true;
    }
    numTries = std::min(numTries, 3);
    return numTries < 3;
  }
  bool NobodyLeft() const { return !hard && cache.ValidNumFileServers(fid.cid()) == 0; }
  int Final(int code) {
    numTries = client.MaxTries();
    return code;
  }

  void TellError(int code) const {
    GTRACE(Client, ERROR, "rpc err %s(%lld) " CALL_TEXT ", upd %lld", STRERROR(code), code,
           CALL_ARGS, isUpdate);
  }
  void Backoff(int line) const {
    GTRACE(Client, INFO, "Backoff in function %s at %d numTries %d hardMount %d", Function, line,
           numTries, hard);
    RadaBackoff(numTries, hard);
  }
  void RandomBackoff(int line) const {
    GTRACE(Client, INFO, "RandomMilliBackoff in function %s at %d min %llu max %llu", Function,
           line, 100, 500);
    RadaRandomMilliBackoff(100, 500);
  }
  // The first pauses are the longest, for a location service that has just gone needs time to come
  // back.
  void DecreasingBackoff(int line) const {
    GTRACE(Client, INFO, "DecreasingBackoff in function %s at %d numTries %d isHardMount %d",
           Function, line, numTries, hard);
    const int seconds = !hard ? 1 : numTries <= 1 ? 15 : numTries == 2 ? 5 : 3;
    GTRACE(Client, DEBUG,
           "RadaBackoff: numTries: %lld, isHardMount: %lld, Sleeping for %lld seconds", numTries,
           hard, seconds);
    Clock::Get().SleepFor(seconds * 1000);
  }

  ClusterClient& client;
  const int program;
  const int procedure;
  RpcBinding* const binding;
  const int serverId;
  const Fid& fid;
  const bool isUpdate;
  int& numTries;

  CidCache& cache = client.cidCache_;
  const bool hard = cache.isHardMount();
  const bool first = numTries == 0;
};

int Verdict::OnStatus(int code) {
  switch (code) {
    case 0:
      GTRACE(Client, DEBUG, "Successfully received response to rpc " CALL_TEXT, CALL_ARGS);
      return 0;
    case NoMasterForContainer:
      return OnNoMaster();
    case ContainerNotOnNode:
      return OnNotOnNode();
    case ESTALE:
      return OnStale();
    case ServerAsksToRetry:
      return OnServerRetry();
    default:
      return Final(code);
  }
}

int Verdict::OnNoMaster() {
  if (first) {
    GTRACE(Client, ERROR, "Received NoMasterForContainer err in response to rpc " CALL_TEXT,
           CALL_ARGS);
  }
  if (!CountTry()) return EAGAIN;
  if (Impatience::CanDoWithout()) {
    return cache.ForgetOldLocation(fid.cid()) ? NoMasterForContainer : Final(EAGAIN);
  }
  cache.RemoveEntryForCid(fid.cid());
  RandomBackoff(__LINE__);
  return NoMasterForContainer;
}

int Verdict::OnNotOnNode() {
  if (first) {
    GTRACE(Client, ERROR, "Received ContainerNotOnNode err in response to rpc " CALL_TEXT,
           CALL_ARGS);
  }
  if (!CountTry()) return EAGAIN;
  cache.HandleEnodevForCid(fid.cid(), binding, isUpdate, serverId);
  if (NobodyLeft()) return Final(EAGAIN);
  if (numTries >= 2) Clock::Get().SleepFor(1000);
  return EAGAIN;
}

int Verdict::OnStale() {
  if (!first) return Final(ESTALE);
  GTRACE(Client, DEBUG, "Received ESTALE err in response to rpc " CALL_TEXT, CALL_ARGS);
  numTries = 1;
  cache.RemoveEntryForCid(fid.cid());
  return EAGAIN;
}

int Verdict::OnServerRetry() {
  GTRACE(Client, ERROR, "Received ErrServerRetry err in response to rpc " CALL_TEXT, CALL_ARGS);
  if (!CountTry()) return EAGAIN;
  if (Impatience::CanDoWithout() || (!isUpdate && NobodyLeft())) return Final(EAGAIN);
  Backoff(__LINE__);
  const bool isWrite = program == FileServerProgramId &&
                       (procedure == FileWriteProc || procedure == FileWriteMCProc);
  return isWrite ? ServerAsksToRetry : EAGAIN;
}

int Verdict::OnFailure(int code, bool refused) {
  GTRACE(Client, DEBUG, "rpc " CALL_TEXT ", upd %lld, failed err %lld", CALL_ARGS, isUpdate, code);
  if (code == ENOSYS) {
    if (const int result = OnUnknownProcedure()) return result;
  }
  if (first) TellError(code);
  if (isUpdate) return OnFailedUpdate(code, refused);
  if (Impatience::IsOn() && code == ETIMEDOUT) {  // it may still be well
    if (Impatience::CanDoWithout() && !cache.HasQuickServer(fid.cid())) return Final(EAGAIN);
  } else {
    cache.RemoveServer(fid.cid(), false, serverId);
  }
  if (Impatience::IsOn()) return ++numTries < Impatience::MaxTries ? EAGAIN : Final(EAGAIN);
  if (CountTry()) Backoff(__LINE__);
  return EAGAIN;
}

// Called if a server doesn't know the procedure. Answers 0 if it should: then the server counts as
// failed.
int Verdict::OnUnknownProcedure() {
  if (procedure == UpdateAndGet || program == DBServerProgramId) {
    GTRACE(Client, ERROR, "UpdateAndGetProc call %lld returns err %lld " CALL_TEXT ", upd %lld",
           numTries, ENOSYS, CALL_ARGS, isUpdate);
    return ENOSYS;
  }
  if (program != FileServerProgramId) return 0;
  switch (procedure) {
    case FileReadMCProc:
    case FileWriteMCProc:
      client.useMCProc_ = false;
      return EAGAIN;
    case MkdirSUProc:
    case SetattrSUProc:
      client.useSUProc_ = false;
      return EAGAIN;
    case HardLinkProc:
      TellError(ENOSYS);
      return ENOSYS;
    default:
      return 0;
  }
}

int Verdict::OnFailedUpdate(int code, bool refused) {
  const int result = cache.ReportNodeFailure(fid.cid(), binding, serverId, refused);
  switch (result) {
    case 0:
      if (CountTry()) RandomBackoff(__LINE__);
      return EAGAIN;
    case EAGAIN:
      if (first) {
        GTRACE(Client, ERROR,
               "rpc %lld.%lld (ReportNodeFailure) failed, EAGAIN for update on fid: "
               "%llu.%llu.%llu for server: %lld.%lld.%lld.%lld:%lld, sleeping...",
               program, procedure, FID_ARGS(fid), PEER_ARGS(binding->GetPeer()));
      }
      if (CountTry()) Backoff(__LINE__);
      return EAGAIN;
    case ECONNRESET:
      if (first) {
        GTRACE(Client, ERROR,
               "rpc %lld.%lld failed, RADA not reachable at %lld.%lld.%lld.%lld:%lld for fid "
               "%llu.%llu.%llu, sleeping...",
               program, procedure, PEER_ARGS(binding->GetPeer()), FID_ARGS(fid));
      }
      if (!CountTry()) return EAGAIN;
      DecreasingBackoff(__LINE__);
      return ECONNRESET;
    case ENOENT:
      // The container has gone, and the cache has forgotten its place. The next attempt finds no
      // server for it, and callers know by that what has happened.
      if (CountTry()) RandomBackoff(__LINE__);
      return EAGAIN;
    case NoTicket:
    case InvalidTicket:
      return OnTicket(result);
    default:
      GTRACE(Client, ERROR, "rpc %lld.%lld, failing update on fid %llu.%llu.%llu", program,
             procedure, FID_ARGS(fid));
      return Final(code);
  }
}

}  // namespace

int ClusterClient::MaxTries() const {
  return cidCache_.isHardMount() ? 10 : 3;
}

constinit thread_local int SendsBuffered::depth_ = 0;

bool SendsBuffered::AwaitTicket(const ClusterClient& client, int code, int* numTries) {
  // The location service may have refused the request because of a login, too. Then there is no
  // attempt that HandleRpcReply() could judge.
  if (client.securityEnabled_) TicketMonitor::LookIfFileWasRead();
  if (depth_ == 0 || !IsOfTicket(code) || !client.cidCache_.isHardMount()) return false;
  if (*numTries == 0) {
    GTRACE(Client, ERROR, "Buffered data waits for a new ticket for cluster %s: %s(%lld)",
           client.clusterName_, STRERROR(code), code);
  }
  *numTries = (*numTries + 1) % client.MaxTries();
  RadaBackoff(*numTries, /*isHardMount=*/true);
  // Look for a new ticket now, since the client's TicketMonitor does so only every 30 seconds.
  Security::GetSecurityInstance()->TicketFileLoads();
  return true;
}

int ClusterClient::HandleRpcReply(int err, int status, int progId, int procId, RpcBinding* binding,
                                  int serverId, const Fid& fid, bool isUpdate, int* numTries) {
  if (securityEnabled_) TicketMonitor::LookIfFileWasRead();
  Verdict verdict = {*this, progId, procId, binding, serverId, fid, isUpdate, *numTries};
  const int code = err ? err : status;
  if (IsOfTicket(code)) return verdict.OnTicket(code);
  if (isUpdate && (code == NoMasterForContainer || code == ContainerNotOnNode)) {
    return err ? verdict.OnStatus(code) : verdict.OnFailure(code, true);
  }
  return err ? verdict.OnFailure(err, false) : verdict.OnStatus(status);
}

void ClusterClient::CheckIfNewRpcsEnabled() {
  if (useMCProc_.load(std::memory_order_relaxed)) return;
  if (++numOldRWProc_ <= OldCallsBeforeNewTry) return;
  numOldRWProc_ = 0;
  useMCProc_ = true;
}

}  // namespace vorl::fs
