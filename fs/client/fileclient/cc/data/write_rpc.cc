// Sends a write request, through the page pool or over the network, encrypted if need be, and
// applies what its reply tells.

#include <algorithm>
#include <cerrno>
#include <span>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/same_host.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/common/assert.h"
#include "fs/common/clock.h"
#include "fs/common/compress/compressor.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWriteRpc;

// The older procedure knows LZF only.
constexpr RequestPolicy PolicyFor(uint32_t compressorType) {
  const bool lzf = CompressionType::Equal(compressorType, CompressionType::LZF);
  return {.procedure = FileWriteMCProc,
          .olderProcedure = static_cast<uint16_t>(lzf ? FileWriteProc : 0),
          .isUpdate = true,
          .checksAlive = false,
          .ownTexts = true};
}

// Spare pages for one payload, encrypted or not.
class PayloadPages {
 public:
  PayloadPages() = default;
  PayloadPages(const PayloadPages&) = delete;
  ~PayloadPages() {
    if (count_ > 0) FreeRegIov(iov_, count_);
  }

  void Allocate(uint64_t length) {
    count_ = PagesTouched(0, length);
    VORL_ASSERT(count_ > 0 && count_ <= MaxPages);
    AllocRegIov(iov_, count_);
    iov_[count_ - 1].iov_len = ShareOfPage(0, length, count_ - 1);
  }
  std::span<const iovec> iov() const { return {iov_, count_}; }

 private:
  static constexpr size_t MaxPages = PagesTouched(0, Security::GetEncryptedSize(128 << 10));

  iovec iov_[MaxPages] = {};  // a base stays null if there was no memory for it
  size_t count_ = 0;
};

// The attempts of one request. Lives on the stack of the thread that sends it.
class WriteSteps final : public RequestSteps {
 public:
  WriteSteps(Inode* inode, WriteFileRequest* request, std::span<const iovec> data, bool inPool,
             bool encrypts)
      : inode_(inode), request_(*request), data_(data), inPool_(inPool), encrypts_(encrypts) {}

  int BeforeAttempt(Attempt* attempt) override;
  bool EndsWith(Attempt* attempt) override;
  void AfterPolicy(const Attempt& attempt, int* result, bool* again) override;
  int NoServer(int err) override;

  bool lackedPool() const { return lackedPool_; }

 private:
  bool HasTellingChecksum() const;
  int Encrypt();
  bool StillMatchesChecksums(bool encrypted) const;

  Inode* const inode_;
  WriteFileRequest& request_;
  const std::span<const iovec> data_;
  const bool inPool_;
  const bool encrypts_;
  bool lackedPool_ = false;  // the server may have refused only because it lacks the page pool
  bool avoidsPool_ = false;  // an attempt has failed, and the page pool has never served

  // Made for the first attempt that encrypts, and used again by later ones.
  Key key_;
  PayloadPages ciphertext_;
  int encryptedLength_ = 0;

  uint64_t startedAt_ = 0;  // when the attempt began, in steady ms; only set for the trace
};

int WriteSteps::BeforeAttempt(Attempt* attempt) {
  if (GTrace::Records(TraceModule::ClntProfileRpc, TraceLevel::DEBUG)) {
    startedAt_ = Clock::Get().SteadyMillis();
  }
  const bool local = inPool_ && !avoidsPool_ && SharesPagesWith(*attempt->binding) &&
                     (poolHasServed || HasTellingChecksum());
  request_.set_isremote(!local);
  if (local) {
    GTRACE(Client, DEBUG, ">DoWriteRPC: local write for File %s", inode_->name());
    request_.set_shmsegid(shmem.GetShmid());
    attempt->asksForPatience = true;
    return 0;
  }
  GTRACE(Client, DEBUG, ">DoWriteRPC: remote write for File %s", inode_->name());
  attempt->data = data_;
  if (!encrypts_) return 0;

  const auto encrypt = [this] { return Encrypt(); };
  if (const int err = encryptedLength_ == 0 ? CodeOf(encrypt) : 0) return err;
  NoteDataKeyOn(*attempt->binding);
  *request_.mutable_datakey() = key_;
  request_.set_encryptedlength(encryptedLength_);
  attempt->data = ciphertext_.iov();
  return 0;
}

// Whether the server notices it if it reads another program's memory in place of the page pool. It
// only compares checksums, and that of fresh memory is 0.
bool WriteSteps::HasTellingChecksum() const {
  return std::ranges::any_of(request_.blockinfo(), [](const auto& block) { return block.crc(); });
}

// Encrypts the payload with a new key. The key travels in the request, so it mustn't protect
// anything else.
int WriteSteps::Encrypt() {
  Security::GenerateRandomKey(&key_);
  ciphertext_.Allocate(Security::GetEncryptedSize(IovCursor::TotalLen(data_.data(), data_.size())));
  const int err = Security::Encrypt(&key_, data_.data(), data_.size(), ciphertext_.iov().data(),
                                    ciphertext_.iov().size(), &encryptedLength_);
  if (err == 0) return 0;
  GTRACE(Client, ERROR, "Encryption failed with return code %lld for fid %llu.%llu.%llu", err,
         FID_ARGS(request_.fid()));
  return EIO;
}

bool WriteSteps::EndsWith(Attempt* attempt) {
  if (!request_.isremote() && ServerMayStillUsePages(*attempt)) shmem.Retire(data_);
  request_.clear_datakey();
  request_.clear_encryptedlength();

  GTRACE(
      ClntProfileRpc, DEBUG,
      "Profile: CltRpcDone: server%lld.%lld.%lld.%lld:%lld took %ld msec for Proc Write error %d "
      "FID %llu.%llu.%llu off %lld len %lldname %s",
      PEER_ARGS(attempt->binding->GetPeer()),
      startedAt_ ? Clock::Get().SteadyMillis() - startedAt_ : 0, attempt->err,
      FID_ARGS(request_.fid()), request_.offset(), request_.count(), inode_->name());
  GTRACE(Client, DEBUG, "<DoWriteRPC: write resp for File %s, ret: %lld", inode_->name(),
         attempt->code());
  if (attempt->code() != 0) {
    GTRACE(Client, ERROR,
           "<DoWriteRPC: write resp for file %s, error %lld, fid %llu.%llu.%llu, primary fid "
           "%llu.%llu.%llu, node %lld.%lld.%lld.%lld:%lld, off %lu,, count %u",
           inode_->name(), attempt->code(), FID_ARGS(request_.fid()),
           FID_ARGS(inode_->primaryFid()), PEER_ARGS(attempt->binding->GetPeer()),
           request_.offset(), request_.count());
  }
  return false;
}

void WriteSteps::AfterPolicy(const Attempt& attempt, int* result, bool* again) {
  if (IsOfTicket(*result)) return;  // the location service may have refused the ticket
  *result = attempt.code();
  if (*result == 0) {
    NoteSuccess(!request_.isremote(), lackedPool_);
  } else if (!request_.isremote() && !poolHasServed) {
    avoidsPool_ = true;
    lackedPool_ = MayLackPool(attempt.status);
  }
  if (*result != ServerAsksToRetry || StillMatchesChecksums(encrypts_ && request_.isremote())) {
    return;
  }
  *result = EIO;
  *again = false;
}

#define WRITE_TEXT "fid %llu.%llu.%llu, primary fid %llu.%llu.%llu off %lld len %lld"
#define WRITE_ARGS \
  FID_ARGS(request_.fid()), FID_ARGS(inode_->primaryFid()), request_.offset(), request_.count()

bool WriteSteps::StillMatchesChecksums(bool encrypted) const {
  if (!encrypted) {
    if (ClusterClient::VerifyCRCWriteReq(&request_, data_.size(), data_.data())) return true;
    GTRACE(Client, ERROR, "<DoWriteRPC: CRC mismatch detected for file %s, " WRITE_TEXT,
           inode_->name(), WRITE_ARGS);
    return false;
  }
  PayloadPages plain;
  plain.Allocate(Security::GetDecryptedSize(encryptedLength_));
  int length;
  if (const int err = Security::Decrypt(&key_, ciphertext_.iov().data(), ciphertext_.iov().size(),
                                        plain.iov().data(), plain.iov().size(), &length)) {
    GTRACE(Client, ERROR,
           "<DoWriteRPC: Deciphering of data failed for file %s, error %lld, " WRITE_TEXT,
           inode_->name(), err, WRITE_ARGS);
    return false;
  }
  if (ClusterClient::VerifyCRCWriteReq(&request_, plain.iov().size(), plain.iov().data())) {
    return true;
  }
  GTRACE(Client, ERROR, "<DoWriteRPC: CRC mismatch detected for file %s, error %lld, " WRITE_TEXT,
         inode_->name(), ServerAsksToRetry, WRITE_ARGS);
  return false;
}

int WriteSteps::NoServer(int err) {
  GTRACE(Client, ERROR, "write failed for file %s, no server found for cid %llu", inode_->name(),
         request_.fid().cid());
  return err;
}

}  // namespace

int ClusterClient::DoWriteRPC(Inode* inode, WriteFileRequest* wreq, bool allpagesFromShm, int niov,
                              const iovec* iov, uint64_t offsetInPrimary,
                              WriteFileResponse* wresp) {
  GTRACE(Client, DEBUG, " -- Enter DoWriteRPC -- %s", inode->name());
  wreq->set_needrespattrs(true);
  wreq->set_checkpermsforowner(!isFuseClient_);
  CheckIfNewRpcsEnabled();

  const SendsBuffered waits;
  const bool encrypts = dataSecurityOn_ && (inode->PlainAttrs().wireSecurityEnabled ||
                                            inode->writes()->needsWireSecurity);
  WriteSteps steps(inode, wreq, std::span(iov, niov), allpagesFromShm, encrypts);
  const auto send = [&] {
    return Send(this, PolicyFor(wreq->compressortype()), wreq->fid(), *wreq, wresp,
                {.steps = &steps});
  };
  int status = send();
  // Over the network, the request has all its tries again.
  if (status != 0 && steps.lackedPool()) status = send();
  if (status == EBADE) {
    GTRACE(Client, ERROR, "write failed for file %s, because the crc is invalid on the data pages",
           inode->name());
  }
  if (status == 0) {
    if (wresp->has_postopattr()) inode->SetAttrsAfterWrite(wresp->mutable_postopattr());
    if (offsetInPrimary >= PrimaryPartSize && !wresp->islastfilelet()) {
      idleFlusherList_->EnqueueInode(inode->writes());
    }
  }
  GTRACE(Client, DEBUG, " -- Exit DoWriteRPC -- %s", inode->name());
  return status;
}

int ClusterClient::Compress(unsigned compressorType, const void* inBuf, int inBufSz,
                            const iovec* outVec, int outVecCnt, int outPos, uint16_t* retLen,
                            uint32_t* crc) {
  iovec room[3];
  if (outVecCnt < 1 || outVecCnt > 3) return -EINVAL;
  std::copy_n(outVec, outVecCnt, room);
  room[0] = {static_cast<char*>(room[0].iov_base) + outPos, room[0].iov_len - outPos};
  return Compressor::Compress(compressorType, inBuf, inBufSz, room, outVecCnt, retLen, crc);
}

bool ClusterClient::VerifyCRCWriteReq(const WriteFileRequest* wreq, int niov, const iovec* iov) {
  IovCursor bytes(iov, niov);
  uint64_t offset = wreq->offset();
  bool matches = true;
  for (int i = 0; i < wreq->blockinfo_size(); i++) {
    const WriteRequestBlockInfo& block = wreq->blockinfo(i);
    uint32_t crc = 0;
    iovec run;
    for (uint64_t done = 0; bytes.Fill(&run, 1, block.length() - done, &done) > 0;) {
      crc ^= XorCrc32::ComputeAt(run.iov_base, offset + done - run.iov_len, run.iov_len);
      bytes.Advance(run.iov_len);
    }
    if (crc != block.crc()) {
      GTRACE(Client, ERROR,
             "Write : CRC mismatch in req for fid %llu.%llu.%llu offset %llu count %llu for block "
             "%llu, expected %llu computed %llu",
             FID_ARGS(wreq->fid()), wreq->offset(), wreq->count(), i, block.crc(), crc);
      matches = false;
    }
    offset += block.iscompressed() ? BlockSize : block.length();
  }
  return matches;
}

}  // namespace vorl::fs
