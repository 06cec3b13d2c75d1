#include "fs/client/fileclient/cc/location/radaclient.h"

#include <errno.h>

#include <algorithm>

#include "fs/client/fileclient/cc/location/backoff.h"
#include "fs/client/fileclient/cc/location/locationsettings.h"
#include "fs/client/fileclient/cc/location/outage.h"
#include "fs/client/fileclient/cc/location/senders_fault.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_thr.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LocationRadaclient;

constexpr uint64_t AllFailedMillis = 5000;

bool IsFinal(const RadaPolicy& policy, int err, int status) {
  switch (err) {
    case 0:
      return status != ESRCH && status != EROFS &&
             !(status == ServerAsksToRetry && policy.retriesWhenAsked);
    case NoTicket:
      GTRACE(Cidcache, ERROR,
             "%s failed since there is no ticket to reach RADA. Use vorllogin to obtain a ticket "
             "and retry",
             policy.what);
      return true;
    case InvalidTicket:
      GTRACE(Cidcache, ERROR,
             "%s failed due to an invalid ticket to reach RADA. Use vorllogin to obtain a ticket "
             "and retry",
             policy.what);
      return true;
    default:
      return err == ENOSYS && policy.mayBeUnknown;
  }
}

// Writes the log out at once. Otherwise the user would read the last lines a minute later.
void PrintLog() {
  if (GTrace* const gt = GT) gt->Flush();
}

bool HasReached(int limit, int numTries) {
  return limit != 0 && numTries >= limit;
}

}  // namespace

int RadaClient::Call(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
                     google::protobuf::MessageLite* reply, const std::function<int()>& status,
                     const std::function<void(const RadaAttempt&)>& attempted) {
  if (!HasRadas()) return errno = EPIPE;
  Progress progress{policy.masterFirst, numFinds_};
  for (;;) {
    if (Clock::Get().WallSeconds() - radaConfLastCheckedTime_ > radaRereadPeriodInSec) {
      StartSearch(/*allFailed=*/false, &progress);
    }
    RpcBinding* const rada = radas_.GetCurrentRadaBinding(progress.toMaster);
    const int numRadas = radas_.size();
    // A server that hangs must not hold up what others can answer. But all may be only slow, so
    // they get more time in the second round, and then the usual time.
    const bool hasChoice = numRadas > 1 && !policy.takesTime;
    const int round = hasChoice ? progress.timeouts / numRadas : 2;
    const uint64_t maxMillis = round == 0 ? BriefMillis : round == 1 ? 8 * BriefMillis : 0;
    const uint64_t askedMillis = Clock::Get().SteadyMillis();
    const int err = SendReqToRADA(rada, policy.procedure, request, reply, maxMillis);
    const int answer = err ? 0 : status();
    if (attempted) attempted({err, answer, rada->GetPeer(), progress.numTries});
    if (err == 0 && outage_->EndsWithAnswer()) {
      GTRACE(Cidcache, ERROR, "Cluster %s is back: its location service answers again",
             clusterName_);
      PrintLog();
    }
    if (IsFinal(policy, err, answer) || IsSendersFault(err, request)) {
      if (err == 0) allRadaServersChecked_ = false;
      // Only this server may be busy, so the next request goes to another one.
      if (answer == ServerAsksToRetry && !progress.toMaster) radas_.MoveOn(rada, false);
      return err ? err : answer;
    }
    if (err && outage_->BeginsWithSilence(rada, numRadas, askedMillis)) {
      GTRACE(Cidcache, ERROR, "Cluster %s is away: no server of its location service answers%s",
             clusterName_, hardMount_ ? ". Calls wait until it is back" : "");
      PrintLog();
    }
    if (err == 0) progress.answered = rada;
    // A host that has vanished doesn't refuse, it is silent. So look for new servers before one of
    // them is asked a second time, for longer.
    if (err == ETIMEDOUT && ++progress.timeouts >= numRadas &&
        StartSearch(/*allFailed=*/true, &progress)) {
      continue;
    }
    if (round == 0 && err == ETIMEDOUT) {
      radas_.MoveOn(rada, progress.toMaster);
      continue;
    }
    if (const int failure = PrepareNextTry(policy, rada, err, answer, &progress)) return failure;
  }
}

// Chooses the server for the next try, and sleeps if need be. Answers 0, or the result of the
// request if it isn't worth another try.
int RadaClient::PrepareNextTry(const RadaPolicy& policy, RpcBinding* failed, int err, int status,
                               Progress* progress) {
  const bool noMaster = err == 0 && status == ESRCH;
  if (noMaster && !disableHardMount) hardMount_ = true;
  if (err == 0 && status == EROFS) {
    progress->toMaster = true;
  } else if (err == 0) {
    ++progress->numTries;
  }
  if (noMaster && !hardMount_ && HasReached(policy.maxNoMaster, progress->numTries)) return status;

  // This server should be the master, but doesn't know it yet. It will soon, so the request waits
  // for it. But not for ever: the server may be cut off from the others.
  const bool waitsForMaster = noMaster && progress->toMaster;
  bool allChecked = false;
  if (!waitsForMaster || progress->numTries > TriesOfAll()) {
    allChecked = MoveToNextRada(failed, progress);
  }
  if (!hardMount_ && !(noMaster && policy.awaitsMaster)) {
    const int last = err ? err : status;
    if (allChecked) return policy.exhausted ? policy.exhausted : last;
    if (err && HasReached(policy.maxSilent, progress->numTries)) return last;
  }

  if (waitsForMaster) {
    GTRACE(Cidcache, INFO, "Backoff in function %s at %d numTries %d hardMount %d", policy.function,
           __LINE__, progress->numTries, isHardMount());
    RadaBackoff(progress->numTries, hardMount_, TraceModule::Cidcache);
  } else if (err && (hardMount_ || !policy.movesOnAtOnce)) {
    GTRACE(Cidcache, INFO, "FastBackoff in function %s at %d numTries %d hardMount %d",
           policy.function, __LINE__, progress->numTries, isHardMount());
    RadaFastBackoff(allChecked, progress->numTries, hardMount_, TraceModule::Cidcache);
  }
  return 0;
}

// Turns to the next server. Answers whether all have been tried without success.
bool RadaClient::MoveToNextRada(RpcBinding* failed, Progress* progress) {
  radas_.MoveOn(failed, progress->toMaster);
  const bool hasTriedAll = ++progress->numTries > TriesOfAll();
  // This comes before the search: if another request gets an answer while this one waits, that
  // request resets it, and this one goes on.
  if (hasTriedAll) allRadaServersChecked_ = true;
  const uint64_t failedMillis = Clock::Get().SteadyMillis();
  // As long as an outage lasts, requests on a soft mount give up before they have tried all
  // servers. So they look for new ones, too.
  if ((hasTriedAll || (allRadaServersChecked_ && !hardMount_)) &&
      StartSearch(/*allFailed=*/true, progress)) {
    return false;
  }
  if (hasTriedAll) {
    GTRACE(Cidcache, ERROR, "MoveToNextRada: No RADA entries, cannot run, sleeping 5 seconds!");
    // The wait for the search counts, too.
    const uint64_t waited = Clock::Get().SteadyMillis() - failedMillis;
    Clock::Get().SleepFor(AllFailedMillis - std::min(AllFailedMillis, waited));
  }
  return allRadaServersChecked_;
}

int RadaClient::SendReqToRADA(RpcBinding* rada, int procedure,
                              const google::protobuf::MessageLite& request,
                              google::protobuf::MessageLite* reply, uint64_t maxMillis) {
  const uint64_t peer = rada->GetPeer();
  GTRACE(Cidcache, DEBUG, "Sending RPC to RADA: %lld.%lld.%lld.%lld:%lld", PEER_ARGS(peer));
  reply->Clear();
  const int err = RpcThr::SendRequest(rada, RadaProgramId, procedure, &request, reply,
                                      {.maxMillis = maxMillis});
  const auto level = err == ENOSYS ? TraceLevel::DEBUG : TraceLevel::ERROR;
  if (err && GTrace::Records(TraceModule::Cidcache, level)) {
    TraceLine(ThisFile, __LINE__, TraceModule::Cidcache, level,
              "Received error %s(%lld) while trying to reach RADA: %lld.%lld.%lld.%lld:%lld",
              STRERROR(err), err, PEER_ARGS(peer));
  }
  return err;
}

}  // namespace vorl::fs
