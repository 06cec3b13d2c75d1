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

// Where rows from a server enter. Behind these checks every offset and length lies
// within the payload, and every family has an id.
struct ReplyRows {
  // How many bytes the rows say they have. Nothing if they contradict themselves.
  static std::optional<uint64_t> LengthOf(const GetResponse& reply);
  static std::optional<uint64_t> LengthOf(const ScanResponse& reply);
};

// Receives the bytes that really come with a reply.
class ReplyPayload {
 public:
  // Room for so many bytes, or null. Called on the RPC thread, too.
  using Allocate = std::function<char*(size_t)>;

  explicit ReplyPayload(Allocate allocate) : allocate_(std::move(allocate)) {}

  // Before each attempt.
  void Expect(Attempt* attempt);
  // After a success: decrypts if there is a key, into room of `forPlain`, and holds the
  // length against the rows' claim. 0, EIO or ENOMEM; `sender` is for the log.
  int Open(const Key* key, std::optional<uint64_t> claimed, const Allocate& forPlain,
           const char* sender);

  // The last reply found no memory, which the RPC layer takes for a bad one.
  bool outOfMemory() const { return outOfMemory_; }

  const iovec& bytes() const { return bytes_; }

 private:
  const Allocate allocate_;
  iovec bytes_ = {};
  bool outOfMemory_ = false;
};

}  // namespace vorl::fs
