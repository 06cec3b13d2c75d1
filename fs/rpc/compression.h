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
// The callback gets the result, on the work queue of the thread that called the method. Small work
// isn't worth the way to another thread: the calling thread does it at once and enters the callback
// before the method returns. Without Initialize() all work is done like that.
class Compression {
 public:
  static constexpr size_t MinLenForCtxSwitch = 16384;

  // Starts up to three threads. They serve the process's compression queues as long as the process
  // lives, so only one object may have threads. Answers 0, or an error code if a thread couldn't be
  // started; the threads that were started before it are used.
  int Initialize(int numThreads);

  // Does what Compressor::Compress does. The callback gets 0 or its negative error.
  void Compress(uint32_t type, const void* input, int length, const iovec* output, int numOutput,
                uint16_t* compressedLength, uint32_t* checksum, CallbackFunc cb, void* cbarg,
                CompressionWA* wa);

  // The callback gets 0 or a positive error.
  void Decompress(uint32_t type, const iovec* input, int numInput, void* output, int wanted,
                  CallbackFunc cb, void* cbarg, CompressionWA* wa);
  // Like Decompress. But if `crc` isn't the checksum of the input, the callback gets EBADE and the
  // output stays untouched.
  void DecompressAndVerifyCRC(uint32_t type, const iovec* input, int numInput, void* output,
                              int wanted, uint32_t crc, CallbackFunc cb, void* cbarg,
                              CompressionWA* wa);

  // Does what Security::Encrypt or Security::Decrypt does. The callback gets its result.
  void EncryptDecryptCommon(bool isEncrypt, const Key* key, const iovec* input, int numInput,
                            const iovec* output, int numOutput, int* length, CallbackFunc cb,
                            void* cbarg, CompressionWA* wa);

  // The callback gets 0, or ENOMEM if the message is longer than the buffer. Sets `actualLength` to
  // the message's length in both cases.
  void SerializeResponse(const google::protobuf::MessageLite* msg, uint8_t* buffer, unsigned length,
                         unsigned* actualLength, CallbackFunc cb, void* cbarg, CompressionWA* wa);

  // Does any other work. The callback gets what `work` returns.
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
