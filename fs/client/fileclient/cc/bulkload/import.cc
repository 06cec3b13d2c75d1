// Hands written spills to their tablets, wherever these have gone meanwhile.

#include <algorithm>
#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/bulkload/load_spill.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::BulkloadImport;

// What a tablet may answer for a spill. 0 means that it is imported, and any other status ends the
// load.
constexpr int TabletIsBusy = EBUSY;
constexpr int StartsElsewhere = ERANGE;
constexpr int TabletIsGone = ESTALE;
// The tablet can't take the file. If the answer has a key, the rows from that key on belong to
// another tablet.
constexpr int FileWontDo = EBADFD;

// Whether a request has ended with an error that is none of these answers.
bool HasFailed(int err) {
  return err != 0 && err != TabletIsBusy && err != StartsElsewhere && err != TabletIsGone &&
         err != FileWontDo;
}

constexpr int maxSpillEBusyAttempts = 5;
constexpr uint64_t retryWaitTimeSecs = 20;
constexpr uint64_t FirstPauseMillis = 100;
constexpr uint64_t LongestPauseMillis = retryWaitTimeSecs * 1000;
constexpr uint64_t SlowImportMillis = 60'000;

struct Answer {
  int status;
  std::optional<std::string> splitKey = {};
  bool hasWaited = false;  // the round waits for the busy tablet already

  template <class Reply>
  static Answer Of(int status, const Reply& reply) {
    return reply.has_splitkey() ? Answer{status, reply.splitkey()} : Answer{status};
  }
};

// Imports one batch of spills, in rounds of one request each. The methods answer 0, or the error
// that ends the load.
class Import {
 public:
  Import(BulkLoader* loader, SpillList batch) : loader_(loader), waiting_(std::move(batch)) {}

  int Run() {
    while (!waiting_.empty()) {
      if (const int err = Round()) return err;
    }
    return 0;
  }

 private:
  using SpillPtr = std::unique_ptr<BulkLoadSpill>;

  int Round();
  int TakeSpillsOfOneTablet();
  template <class Request, class Reply>
  int Send(int (ClusterClient::*send)(const FidMsg*, const Request&, Reply*), Request* request,
           Reply* reply);
  // These fill `answers` with one answer for each spill that was sent.
  int SendSegments(std::vector<Answer>* answers);
  int SendBucket(std::vector<Answer>* answers);

  int ActOn(const Answer& answer, SpillPtr* spill);
  int WaitOutBusy(BulkLoadSpill* spill, bool hasWaited);
  int Relocate(BulkLoadSpill* spill, int status);
  int Split(BulkLoadSpill* spill, const std::string& key);
  int PauseUnlessGettingOn();

  std::string TableName() const { return loader_->table()->name(); }

  BulkLoader* const loader_;
  SpillList waiting_;
  SpillList sent_;   // the spills of this round
  SpillList again_;  // the spills for a later round: refused ones, or their halves
  int numSpillEbusyAttempts_ = 0;

  Fid tablet_;              // the tablet of this round
  bool gotOn_ = false;      // this round has imported, moved or split a spill
  bool relocated_ = false;  // this round has looked up a spill's tablet again
  std::optional<uint64_t> nextPause_;
  std::optional<uint64_t> refusedSince_;  // steady ms; set while the tablet says that it is gone
};

int Import::Round() {
  const ThreadIdentity asLoadsUser(loader_->user());
  if (const int err = TakeSpillsOfOneTablet()) return err;
  std::vector<Answer> answers;
  if (const int err = loader_->isIncrBulkLoad() ? SendBucket(&answers) : SendSegments(&answers)) {
    return err;
  }
  gotOn_ = relocated_ = false;
  for (size_t i = 0; i < answers.size(); ++i) {
    if (const int err = ActOn(answers[i], &sent_[i])) return err;
  }

  sent_.clear();
  waiting_.insert(waiting_.begin(), std::make_move_iterator(again_.begin()),
                  std::make_move_iterator(again_.end()));
  again_.clear();
  return PauseUnlessGettingOn();
}

int Import::TakeSpillsOfOneTablet() {
  tablet_ = waiting_.front()->tabletFid();
  do {
    BulkLoadSpill* const spill = sent_.emplace_back(std::move(waiting_.front())).get();
    waiting_.pop_front();
    spill->Trace("Adding a spill to the import request");
    if (const int err = spill->FlushFile()) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed to flush spill file for table %s, with error %s(%lld), spillfid, "
             "%llu.%llu.%llu",
             TableName(), STRERROR(err), err, FID_ARGS(spill->spillFid()));
      return err;
    }
  } while (!loader_->isIncrBulkLoad() && !waiting_.empty() &&
           waiting_.front()->tabletFid() == tablet_);
  return loader_->GetSavedError();
}

template <class Request, class Reply>
int Import::Send(int (ClusterClient::*send)(const FidMsg*, const Request&, Reply*),
                 Request* request, Reply* reply) {
  tablet_.CopyTo(request->mutable_tablet());
  if (const int err = loader_->client()->AddCredentials(request->mutable_creds())) return err;
  request->set_schemaversion(loader_->table()->table().schemaVersion());
  GTRACE(BulkLoadClient, DEBUG,
         "Sending the import segment/bucket req for table %s, to tablet %llu.%llu.%llu",
         TableName(), FID_ARGS(tablet_));
  const uint64_t start = Clock::Get().SteadyMillis();
  const int err = (loader_->client()->*send)(&request->tablet(), *request, reply);
  const uint64_t millis = Clock::Get().SteadyMillis() - start;

  BulkLoader::PerfStats& stats = loader_->stats();
  ++stats.numImportRpcs;
  stats.totalImportRpcTimeMillis += millis;
  stats.numImportSpills += sent_.size();
  for (const SpillPtr& spill : sent_) stats.totalImportDataSize += spill->Size();
  if (millis > SlowImportMillis) {
    const BulkLoadSpill& first = *sent_.front();
    GTRACE(BulkLoadClient, DEBUG,
           "Import segment/bucket req took longer time to complete, tablet startkey=[%s], "
           "endkey=[%s]tablet %llu.%llu.%llu spillfid %llu.%llu.%llu,  took %llu (ms), numelem in "
           "req %u, err %u",
           Printable(first.FirstKey().view()), Printable(first.LastKey().view()), FID_ARGS(tablet_),
           FID_ARGS(first.spillFid()), millis, sent_.size(), err);
  }
  return err;
}

int Import::SendSegments(std::vector<Answer>* answers) {
  ImportSegmentRequest request;
  for (const SpillPtr& spill : sent_) spill->AddSpillImportInfo(request.add_segments());
  ImportSegmentResponse reply;
  int err = Send(&ClusterClient::SendSegmentImportRequest, &request, &reply);
  if (err == 0 && reply.segments_size() != request.segments_size()) {
    GTRACE(BulkLoadClient, ERROR, "import segment req for table %s got %d answers for %d segments",
           TableName(), reply.segments_size(), request.segments_size());
    err = EIO;
  }
  if (HasFailed(err)) {
    GTRACE(BulkLoadClient, ERROR,
           "import segment req for table %s, failed error %s(%lld) to tablet %llu.%llu.%llu",
           TableName(), STRERROR(err), err, FID_ARGS(tablet_));
    return err;
  }
  if (err) {
    // The status counts for every spill, but the tablet is busy only once.
    answers->assign(sent_.size(), {.status = err, .hasWaited = true});
    answers->front().hasWaited = false;
    return 0;
  }
  for (const ImportSegmentStatus& one : reply.segments()) {
    answers->push_back(Answer::Of(one.status(), one));
  }
  return 0;
}

int Import::SendBucket(std::vector<Answer>* answers) {
  const BulkLoadSpill& spill = *sent_.front();
  ImportBucketRequest request;
  spill.AddBucketImportInfo(&request);
  ImportBucketResponse reply;
  const int err = Send(&ClusterClient::SendBucketImportRequest, &request, &reply);
  if (HasFailed(err)) {
    GTRACE(BulkLoadClient, ERROR,
           "import bucket req for table %s, failed error %s(%lld) to tablet %llu.%llu.%llu spill "
           "%llu.%llu.%llu",
           TableName(), STRERROR(err), err, FID_ARGS(tablet_), FID_ARGS(spill.spillFid()));
    return err;
  }
  if (reply.status() != 0 && reply.status() != err) {
    GTRACE(BulkLoadClient, ERROR, "Mismatched error codes err=%lld resp=%lld %llu.%llu.%llu", err,
           reply.status(), FID_ARGS(spill.spillFid()));
  }
  answers->push_back(Answer::Of(err ? err : reply.status(), reply));
  return 0;
}

int Import::ActOn(const Answer& answer, SpillPtr* owner) {
  if (const int err = loader_->GetSavedError()) return err;
  const ThreadIdentity asLoadsUser(loader_->user());  // the last answer may have taken minutes
  BulkLoadSpill* const spill = owner->get();
  if (answer.status != TabletIsGone) refusedSince_.reset();
  int err = 0;
  switch (answer.status) {
    case 0:
      spill->Trace("Imported a spill");
      owner->reset();
      numSpillEbusyAttempts_ = 0;
      gotOn_ = true;
      return 0;
    case TabletIsBusy:
      err = WaitOutBusy(spill, answer.hasWaited);
      break;
    case StartsElsewhere:
    case TabletIsGone:
      err = Relocate(spill, answer.status);
      break;
    case FileWontDo:
      if ((err = Relocate(spill, answer.status))) return err;
      if (!answer.splitKey) {
        err = spill->WriteToFile();
        break;
      }
      err = Split(spill, *answer.splitKey);
      owner->reset();
      return err;
    default:
      GTRACE(BulkLoadClient, ERROR,
             "Failed to import the spill, keys [%s, %s] tablet %llu.%llu.%llu spillfid "
             "%llu.%llu.%llu status %d",
             Printable(spill->FirstKey().view()), Printable(spill->LastKey().view()),
             FID_ARGS(tablet_), FID_ARGS(spill->spillFid()), answer.status);
      return answer.status;
  }
  if (err) return err;
  ++loader_->stats().numRetries;
  again_.push_back(std::move(*owner));
  return 0;
}

// Waits for a busy tablet, as often as need be. The servers don't keep the spill's file for ever,
// so now and then it is written anew. If the round has waited already, this spill's turn comes with
// that of the spill before it.
int Import::WaitOutBusy(BulkLoadSpill* spill, bool hasWaited) {
  if (hasWaited && numSpillEbusyAttempts_ > 0) return 0;
  if (!hasWaited && numSpillEbusyAttempts_++ <= maxSpillEBusyAttempts) {
    GTRACE(BulkLoadClient, WARN,
           "Received EBUSY err for table %s, spill %llu.%llu.%llu, tab %llu.%llu.%llu, Sleeping "
           "for %lld secs",
           TableName(), FID_ARGS(spill->spillFid()), FID_ARGS(tablet_), retryWaitTimeSecs);
    return loader_->Sleep(retryWaitTimeSecs * 1000);
  }
  numSpillEbusyAttempts_ = 0;
  spill->Trace("Retrying the spill after rewriting", TabletIsBusy);
  if (const int err = spill->RefreshTablet()) {
    GTRACE(BulkLoadClient, ERROR,
           "RefreshTablet ret error%lld spill %llu.%llu.%llu, tab %llu.%llu.%llu", err,
           FID_ARGS(spill->spillFid()), FID_ARGS(tablet_));
    return err;
  }
  return spill->WriteToFile();
}

int Import::Relocate(BulkLoadSpill* spill, int status) {
  spill->Trace("Retrying the spill after refreshing the tablet", status);
  int err = spill->RefreshTablet();
  const bool isSame = spill->tabletFid() == tablet_;
  if (!isSame) {
    refusedSince_.reset();
  } else if (status == TabletIsGone) {
    // A tablet that moves may refuse spills before the map names its new place.
    const uint64_t now = Clock::Get().SteadyMillis();
    if (!refusedSince_) refusedSince_ = now;
    if (!err && now - *refusedSince_ >= LongestPauseMillis) err = status;
  }
  if (err && status == FileWontDo) {
    GTRACE(BulkLoadClient, ERROR,
           "RefreshTablet ret error%lld spill%llu.%llu.%llu, tab%llu.%llu.%llu", err,
           FID_ARGS(spill->spillFid()), FID_ARGS(tablet_));
  } else if (err) {
    GTRACE(BulkLoadClient, ERROR,
           "Refresh/Check tablet ret error%lld spill%llu.%llu.%llu, tab%llu.%llu.%llustatus%lld",
           err, FID_ARGS(spill->spillFid()), FID_ARGS(tablet_), status);
  }
  relocated_ = true;
  gotOn_ |= !isSame;
  return err;
}

int Import::Split(BulkLoadSpill* spill, const std::string& key) {
  GTRACE(BulkLoadClient, DEBUG,
         "Retrying the spill after refreshing @ splitKey=[%s] tablet %llu.%llu.%llu spillfid "
         "%llu.%llu.%llu",
         Printable(key), FID_ARGS(spill->tabletFid()), FID_ARGS(spill->spillFid()));
  SpillList halves;
  if (const int err = spill->SplitSpill(StringRef(key), &halves)) return err;
  gotOn_ |= halves.size() > 1;
  for (SpillPtr& half : halves) {
    if (const int err = half->WriteToFile()) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed to write to fill for spill %llu.%llu.%llu, tablet fid %llu.%llu.%llu error %u",
             FID_ARGS(half->spillFid()), FID_ARGS(half->tabletFid()), err);
      return err;
    }
    again_.push_back(std::move(half));
  }
  return 0;
}

// Sleeps after a round that has changed nothing, unless it is the first such round in a row. A
// round that has only met busy tablets has slept already.
int Import::PauseUnlessGettingOn() {
  if (gotOn_) nextPause_.reset();
  if (gotOn_ || !relocated_) return 0;
  const std::optional<uint64_t> pause = nextPause_;
  nextPause_ = pause ? std::min(2 * *pause, LongestPauseMillis) : FirstPauseMillis;
  return pause ? loader_->Sleep(*pause) : 0;
}

}  // namespace

void BulkLoader::ImportSpillsFromList(SpillList list) {
  Import import(this, std::move(list));
  // Saves the error before the spills in `import` are destroyed, for they wait for their files to
  // close.
  UpdateSavedError(import.Run());
}

}  // namespace vorl::fs
