#include "fs/rpc/compression.h"

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/compress/compressor.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/security/security.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

uint32_t ChecksumOf(const iovec* iov, int count) {
  uint32_t sum = 0;
  uint64_t position = 0;
  for (int i = 0; i < count; ++i) {
    sum ^= XorCrc32::ComputeAt(iov[i].iov_base, position, iov[i].iov_len);
    position += iov[i].iov_len;
  }
  return sum;
}

int DecompressNow(uint32_t type, const iovec* input, int numInput, void* output, int wanted) {
  return -std::min(0, Compressor::Decompress(type, input, numInput, output, wanted));
}

}  // namespace

int Compression::Initialize(int numThreads) {
  for (; numThreads_ < std::min(numThreads, MaxThreads); ++numThreads_) {
    const int qid = CpuQ_Compress1 + numThreads_;
    const auto serve = [qid] {
      GlobalDispatch::SetMyCpuQid(qid, 0);
      GlobalDispatch::Dispatch(true);
    };
    if (const int err = StartDetachedThread(serve, DefaultStack)) return err;
  }
  return 0;
}

void Compression::Compress(uint32_t type, const void* input, int length, const iovec* output,
                           int numOutput, uint16_t* compressedLength, uint32_t* checksum,
                           CallbackFunc cb, void* cbarg, CompressionWA* wa) {
  const auto work = [=] {
    return Compressor::Compress(type, input, length, output, numOutput, compressedLength, checksum);
  };
  Run(IsWorthIt(std::max(0, length)), work, cb, cbarg, wa);
}

void Compression::Decompress(uint32_t type, const iovec* input, int numInput, void* output,
                             int wanted, CallbackFunc cb, void* cbarg, CompressionWA* wa) {
  const auto work = [=] { return DecompressNow(type, input, numInput, output, wanted); };
  Run(IsWorthIt(std::max(0, wanted)), work, cb, cbarg, wa);
}

void Compression::DecompressAndVerifyCRC(uint32_t type, const iovec* input, int numInput,
                                         void* output, int wanted, uint32_t crc, CallbackFunc cb,
                                         void* cbarg, CompressionWA* wa) {
  const auto work = [=] {
    if (ChecksumOf(input, numInput) != crc) return EBADE;
    return DecompressNow(type, input, numInput, output, wanted);
  };
  RunWorker(work, cb, cbarg, wa);
}

void Compression::EncryptDecryptCommon(bool isEncrypt, const Key* key, const iovec* input,
                                       int numInput, const iovec* output, int numOutput,
                                       int* length, CallbackFunc cb, void* cbarg,
                                       CompressionWA* wa) {
  const auto work = [=] {
    return isEncrypt ? Security::Encrypt(key, input, numInput, output, numOutput, length)
                     : Security::Decrypt(key, input, numInput, output, numOutput, length);
  };
  Run(IsWorthIt(IovCursor::TotalLen(input, numInput)), work, cb, cbarg, wa);
}

void Compression::SerializeResponse(const google::protobuf::MessageLite* msg, uint8_t* buffer,
                                    unsigned length, unsigned* actualLength, CallbackFunc cb,
                                    void* cbarg, CompressionWA* wa) {
  const auto work = [=] {
    *actualLength = msg->ByteSizeLong();
    if (*actualLength > length) return ENOMEM;
    msg->SerializeWithCachedSizesToArray(buffer);
    return 0;
  };
  RunWorker(work, cb, cbarg, wa);
}

void Compression::Run(bool offload, std::function<int()> work, CallbackFunc cb, void* cbarg,
                      CompressionWA* wa) {
  if (!offload) return cb(cbarg, work());
  wa->work = std::move(work);
  wa->cb = cb;
  wa->cbarg = cbarg;
  wa->cbQid = MyCpuQid();
  const auto handle = [](void* arg, int) {
    auto* wa = static_cast<CompressionWA*>(arg);
    const int err = std::exchange(wa->work, nullptr)();
    // An application thread has no queue on which the callback could run.
    if (wa->cbQid == 0) return wa->cb(wa->cbarg, err);
    GlobalDispatch::ExecuteAt(wa->cbQid, wa->cb, wa->cbarg, err, 0, &wa->globWA);
  };
  const int qid = CpuQ_Compress1 + numCalls_++ % numThreads_;
  GlobalDispatch::ExecuteAt(qid, handle, wa, 0, 0, &wa->globWA);
}

}  // namespace vorl::fs
