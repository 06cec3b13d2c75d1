#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "fs/common/dispatch.h"
#include "fs/proto/security.pb.h"

namespace google::protobuf {
class MessageLite;
}

namespace vorl::fs {

// An operation that is under way. Its owner keeps it, and all that was passed
// with it, until the callback has been entered.
struct CompressionWA {
  GlobalDispatchWA globWA;
  std::function<int()> work;
  CallbackFunc cb = nullptr;
  void* cbarg = nullptr;
  int cbQid = 0;
};

// Takes work that costs time off the thread of a work queue.
//
// The callback gets the outcome, on the queue that asked. Small work isn't worth
// the way to another thread: it is done at once, and then the callback is
// entered before the method returns. So is all work without threads.
class Compression {
 public:
  static constexpr size_t MinLenForCtxSwitch = 16384;

  // With up to three threads, which serve the process's compression queues for
  // good: only one object may have them. 0, or an error code if the system has
  // no more threads; those that it had are used.
  int Initialize(int numThreads);

  // As in Compressor: the callback gets 0 or its negative error.
  void Compress(uint32_t type, const void* input, int length, const iovec* output, int numOutput,
                uint16_t* compressedLength, uint32_t* checksum, CallbackFunc cb, void* cbarg,
                CompressionWA* wa);

  // The callback gets 0 or a positive error.
  void Decompress(uint32_t type, const iovec* input, int numInput, void* output, int wanted,
                  CallbackFunc cb, void* cbarg, CompressionWA* wa);
  // Also EBADE, with the output untouched, if `crc` isn't that of the input.
  void DecompressAndVerifyCRC(uint32_t type, const iovec* input, int numInput, void* output,
                              int wanted, uint32_t crc, CallbackFunc cb, void* cbarg,
                              CompressionWA* wa);

  // As Security::Encrypt and Decrypt do it.
  void EncryptDecryptCommon(bool isEncrypt, const Key* key, const iovec* input, int numInput,
                            const iovec* output, int numOutput, int* length, CallbackFunc cb,
                            void* cbarg, CompressionWA* wa);

  // The callback gets 0, or ENOMEM if the message is longer than the buffer. Tells
  // its length in both cases.
  void SerializeResponse(const google::protobuf::MessageLite* msg, uint8_t* buffer, unsigned length,
                         unsigned* actualLength, CallbackFunc cb, void* cbarg, CompressionWA* wa);

  // Anything else. The callback gets what `work` answers.
  void RunWorker(std::function<int()> work, CallbackFunc cb, void* cbarg, CompressionWA* wa) {
    Run(numThreads_ > 0, std::move(work), cb, cbarg, wa);
  }

 private:
  static constexpr int MaxThreads = CpuQ_CompressMax - CpuQ_Compress1 + 1;

  bool IsWorthIt(size_t length) const { return numThreads_ > 0 && length > MinLenForCtxSwitch; }
  void Run(bool offload, std::function<int()> work, CallbackFunc cb, void* cbarg,
           CompressionWA* wa);

  int numThreads_ = 0;
  std::atomic<uint32_t> numCalls_{0};  // the threads take turns
};

}  // namespace vorl::fs
