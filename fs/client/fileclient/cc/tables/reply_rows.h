#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "fs/client/fileclient/cc/core/request.h"

namespace vorl::fs {

class GetResponse;
class Key;
class ScanResponse;

// Checks the rows that come from a server. After these checks every offset and length lies within
// the payload, and every family has an id.
struct ReplyRows {
  // How many bytes the rows of a reply claim to have. Nothing if the reply contradicts itself.
  static std::optional<uint64_t> LengthOf(const GetResponse& reply);
  static std::optional<uint64_t> LengthOf(const ScanResponse& reply);
};

// Receives the bytes that really come with a reply.
class ReplyPayload {
 public:
  // Gives memory for this number of bytes, or null. May be called on the RPC thread.
  using Allocate = std::function<char*(size_t)>;

  explicit ReplyPayload(Allocate allocate) : allocate_(std::move(allocate)) {}

  // Call this before each attempt.
  void Expect(Attempt* attempt);
  // Call this after the attempt that has succeeded. Checks that as many bytes have come as the rows
  // have `claimed`. If `key` isn't null, decrypts them into memory from `forPlain`. Answers 0, EIO
  // or ENOMEM. `sender` is for the log.
  int Open(const Key* key, std::optional<uint64_t> claimed, const Allocate& forPlain,
           const char* sender);

  // Whether there was no memory for the last reply. The RPC layer reports that as a bad reply.
  bool outOfMemory() const { return outOfMemory_; }

  const iovec& bytes() const { return bytes_; }

 private:
  const Allocate allocate_;
  iovec bytes_ = {};
  bool outOfMemory_ = false;
};

}  // namespace vorl::fs
