#include "fs/client/fileclient/cc/data/read_rpc.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/kept_messages.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/same_host.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/common/compress/compression_type.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataReadRpc;

constexpr RequestPolicy Policy = {.procedure = FileReadMCProc,
                                  .name = "FileReadMCProc",
                                  .olderProcedure = FileReadProc,
                                  .olderName = "FileReadProc",
                                  .checksAlive = false};

using ThreadsMessages = KeptMessages<ReadFileRequest, ReadFileResponse>;
// A thread keeps no messages that have described more pages than this, for they are too large.
constexpr size_t MostPagesKept = 128;

// Whether a server on this host can write into the caller's own pages. They must be in the page
// pool, and the server writes each byte at the offset that it has in its page of the file.
bool ServerCanFill(std::span<const iovec> iov, uint32_t offsetInPage) {
  if (!Shmem::CanDetach()) return false;
  for (const iovec& vector : iov) {
    const void* base = vector.iov_base;
    if (!shmem.Contains(base) || shmem.IsRetired(base)) return false;
    if (shmem.GetShmOff(base) % BlockSize != offsetInPage) return false;
    offsetInPage = 0;
  }
  return true;
}

}  // namespace

ReadCall::ReadCall() {
  ThreadsMessages::Take(&request_, &reply_);
}

ReadCall::~ReadCall() {
  if (!poolPages_.empty()) shmem.FreeIov(poolPages_.data(), poolPages_.size());
  if (mayKeepMessages_ && mostPages_ <= MostPagesKept) ThreadsMessages::Keep(&request_, &reply_);
}

ReadFileRequest* ReadCall::NewRequest() {
  mayKeepMessages_ = false;
  request_.Clear();
  return &request_;
}

std::string ReadCall::name() const {
  return options_.inode ? options_.inode->name() : request_.filepath();
}

int ReadCall::Run(ClusterClient* client, std::span<const iovec> iov, const Options& options) {
  iov_ = iov;
  mostPages_ = std::max(mostPages_, iov.size());
  options_ = options;
  lackedPool_ = false;
  request_.set_clientid(ReadaheadClientId);
  request_.set_checkpermsforowner(true);
  if (const int err = client->AddCredentials(request_.mutable_creds())) return err;
  GTRACE(Client, DEBUG, "ReadRPC: %s %lld len: %lld, req for: fid %llu.%llu.%llu off %lld len %lld",
         name(), options.offset, request_.count(), FID_ARGS(target()), request_.offset(),
         request_.count());

  const int err = SendAndPlace(client);
  receiver_.ReleasePages();
  ReleasePoolPages();
  mayKeepMessages_ = err == 0;
  if (err && !(err == ESTALE && options.staleEndsIt)) {
    GTRACE(Client, ERROR,
           "Read failed for file %s, error %s(%lld), off %lld len %lld for fid %llu.%llu.%llu",
           name(), STRERROR(err), err, options.offset, request_.count(), FID_ARGS(target()));
  }
  return err;
}

int ReadCall::SendAndPlace(ClusterClient* client) {
  for (;;) {
    const bool avoidsPool = lackedPool_;
    mayBeLocal_ = options_.inode && !options_.inode->canCompress() && !avoidsPool;
    const RequestOptions how = {
        .words = "Read offset ", .number = static_cast<int64_t>(options_.offset), .steps = this};
    if (const int err = Send(client, Policy, target(), request_, &reply_, how)) {
      if (!lackedPool_ || avoidsPool) return err;
      continue;  // over the network, with all the tries that a request has
    }
    const ReadReceiver::Outcome outcome = receiver_.Finish(payloadLen_);
    if (outcome == ReadReceiver::Placed) {
      NoteSuccess(wasLocal() && !reply_.isremote() && reply_.count() > 0, lackedPool_);
      return 0;
    }
    if (outcome == ReadReceiver::Undecryptable) return EIO;
    if (outcome == ReadReceiver::OutOfMemory) return ENOMEM;

    const Fid primary = options_.inode ? options_.inode->primaryFid() : Fid(target());
    GTRACE(Client, ERROR,
           "***Read: File %s, CRC FAILURE pfid %llu.%llu.%llu, startOff %lld, len %lld, "
           "%llu.%llu.%llu off %lld len %lld",
           name(), FID_ARGS(primary), options_.offset, request_.count(), FID_ARGS(target()),
           request_.offset(), request_.count());
    if (request_.retryingoncrcfailure()) return EIO;
    // The server may have written to another program's memory.
    lackedPool_ |= wasLocal() && MayLackPool(EBADE);
    request_.set_retryingoncrcfailure(true);
  }
}

int ReadCall::BeforeAttempt(Attempt* attempt) {
  request_.clear_maxcompressortype();
  if (attempt->procedure == FileReadMCProc) request_.set_maxcompressortype(CompressionType::MaxVal);

  ReleasePoolPages();
  if (mayBeLocal_ && SharesPagesWith(*attempt->binding)) NamePoolPages();
  request_.set_isremote(named_.empty());
  attempt->asksForPatience = !named_.empty();

  receiver_.Expect(iov_, named_);
  attempt->setup = ReadReceiver::SetupReadIovCB;
  attempt->setupArg = &receiver_;
  if (wasLocal()) {
    GTRACE(Client, DEBUG,
           ">ReadRPC: %s %lld len: %lld, local read req for fid: %llu.%llu.%llu off %lld len %lld",
           name(), options_.offset, request_.count(), FID_ARGS(target()), request_.offset(),
           request_.count());
  } else {
    GTRACE(Client, DEBUG,
           ">ReadRPC: %s %lld len: %lld, remote read req for fid: %llu.%llu.%llu off %lld len %lld "
           "node %lld.%lld.%lld.%lld:%lld",
           name(), options_.offset, request_.count(), FID_ARGS(target()), request_.offset(),
           request_.count(), PEER_ARGS(attempt->binding->GetPeer()));
  }
  return 0;
}

// Names the pages to which a server on this host writes. Names none if the pool hasn't enough.
void ReadCall::NamePoolPages() {
  const uint32_t offsetInPage = request_.offset() % BlockSize;
  if (ServerCanFill(iov_, offsetInPage)) {
    GTRACE(Client, DEBUG, "Using caller passed shared memory for read");
    named_ = iov_;
  } else {
    poolPages_.resize(iov_.size());
    if (!shmem.AllocIov(poolPages_.data(), poolPages_.size())) return poolPages_.clear();
    poolPages_[0].iov_base = static_cast<char*>(poolPages_[0].iov_base) + offsetInPage;
    named_ = poolPages_;
  }
  request_.set_shmsegid(shmem.GetShmid());
  for (const iovec& page : named_) request_.add_shmindex(shmem.GetPageIndex(page.iov_base));
  if (poolHasServed) return;
  // If the server writes to another program's memory instead, these pages keep their bytes. Only
  // the checksum shows that, and fresh memory has 0, like many a page of a file. So mark the first
  // page. The rest of what is read there becomes 0, or the marks of earlier reads might cancel this
  // one.
  constexpr uint32_t Mark = 0x9D2C5680;
  const uint32_t share = ShareOfPage(request_.offset(), request_.count(), 0);
  memset(named_[0].iov_base, 0, share);
  memcpy(named_[0].iov_base, &Mark, std::min<size_t>(sizeof Mark, share));
}

void ReadCall::ReleasePoolPages() {
  if (!poolPages_.empty()) shmem.FreeIov(poolPages_.data(), poolPages_.size());
  poolPages_.clear();
  named_ = {};
  request_.clear_shmsegid();
  request_.clear_shmindex();
}

bool ReadCall::EndsWith(Attempt* attempt) {
  // If this client has refused the payload, the server isn't to blame: it has answered.
  if (receiver_.refused()) {
    attempt->err = 0;
    attempt->status = reply_.status() < 0 ? EPROTO : reply_.status();  // as Send() does it
  }
  const bool isSafe = !ServerMayStillUsePages(*attempt) || RetireNamed();
  const bool endsIt = !isSafe || receiver_.outOfMemory();
  if (endsIt) attempt->err = ENOMEM;
  payloadLen_ = attempt->replyDataLen;
  GTRACE(Client, DEBUG,
         "<ReadRPC: %s %lld len: %lld, resp for fid: %llu.%llu.%llu off %lld len %lld, err: %lld "
         "status %lld node %lld.%lld.%lld.%lld:%lld",
         name(), options_.offset, request_.count(), FID_ARGS(target()), request_.offset(),
         request_.count(), attempt->err, attempt->status, PEER_ARGS(attempt->binding->GetPeer()));
  return endsIt;
}

// Call this if the server may still write to the named pages. False if the caller's own pages can't
// be used for a further attempt.
bool ReadCall::RetireNamed() {
  if (named_.data() == iov_.data()) return shmem.Detach(named_);
  shmem.Retire(named_);
  return true;
}

void ReadCall::AfterPolicy(const Attempt& attempt, int* result, bool* again) {
  *result = attempt.code();
  if (*result == 0) return;
  mayBeLocal_ = false;
  if (*result == ESTALE && options_.staleEndsIt) {
    *again = false;
    return;
  }
  lackedPool_ |= wasLocal() && MayLackPool(attempt.status);
  GTRACE(Client, ERROR,
         "Read error %s(%lld) for fid %llu.%llu.%llu off %lld, server %lld.%lld.%lld.%lld:%lld",
         STRERROR(*result), *result, FID_ARGS(target()), request_.offset(),
         PEER_ARGS(attempt.binding->GetPeer()));
}

int ReadCall::NoServer(int err) {
  GTRACE(Client, ERROR, "Read failed for file %s, no server found for cid %llu fid %llu.%llu.%llu",
         name(), target().cid(), FID_ARGS(target()));
  return err;
}

}  // namespace vorl::fs
