#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <vector>

#include "fs/proto/fileserver.pb.h"

// The reply to a read tells of one block for each page that it delivers. Where the
// blocks are:
//
//   in the payload    back to back, each raw or a whole page compressed; with a
//                     `datakey` all of it is one ciphertext, 32 bytes longer
//   in pool pages     only if the request named some: each byte at its offset within
//                     its page, and no payload
//
// A block's checksum is of its bytes as they travel, by their position in the fid.
namespace vorl::fs {

// Whether a reply of status 0 may answer this request. Behind this, all of its
// lengths are trusted.
bool IsSoundReply(const ReadFileRequest& request, const ReadFileResponse& reply,
                  uint64_t payloadLen);

// Brings a reply's bytes to the caller's vectors, one for each page of the request.
//
// The reader's own; the RPC thread uses it while he waits for the reply. Serves one
// attempt after the other, and keeps its memory.
class ReadReceiver {
 public:
  enum Outcome {
    Placed,
    Damaged,  // worth another try
    Undecryptable,
    OutOfMemory,
  };

  ReadReceiver(const ReadFileRequest* request, const ReadFileResponse* reply)
      : readReq_(request), readResp_(reply) {}
  ~ReadReceiver() { ReleasePages(); }

  // Before each attempt. `named` are the pool pages of a same-host request, each from
  // where the server writes: other pages, or `iov` itself.
  void Expect(std::span<const iovec> iov, std::span<const iovec> named);

  // For SendRequest, with the receiver as `cbarg`.
  static void SetupReadIovCB(void* cbarg, int numBytesPendingOnWire, int* niovs, iovec** iovp);
  // A reply has come, but its payload was given no room; also for lack of memory.
  bool refused() const { return refused_; }
  bool outOfMemory() const { return outOfMemory_; }

  // After a reply of status 0.
  Outcome Finish(uint32_t payloadLen);

  void ReleasePages();

 private:
  // False without memory.
  bool MakeRoom(uint32_t payloadLen);
  bool Decrypt();
  uint32_t TakeAndSum(int k) const;
  bool ChecksumFits(int k) const;
  bool Decompress(int k) const;

  const ReadFileRequest* const readReq_;
  const ReadFileResponse* const readResp_;
  std::span<const iovec> iov_, named_;
  bool refused_ = false;
  bool outOfMemory_ = false;
  bool hasRoom_ = false;

  std::vector<iovec> blocks_;     // raw ones in the caller's memory, others in cIov_
  std::vector<iovec> cIov_;       // spare pages, one for each compressed block
  std::vector<iovec> cipherIov_;  // spare pages
};

}  // namespace vorl::fs
