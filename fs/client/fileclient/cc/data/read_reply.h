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
// The checksum of a block covers its bytes as they travel. It depends on their position in the fid.
namespace vorl::fs {

// Whether all lengths in a reply of status 0 fit the request. The code that runs after this check
// relies on them.
bool IsSoundReply(const ReadFileRequest& request, const ReadFileResponse& reply,
                  uint64_t payloadLen);

// Brings a reply's bytes to the caller's vectors, one for each page of the request.
//
// Belongs to the thread that reads. The RPC thread uses it while that thread waits for the reply.
// Serves the attempts of a request one after the other, and reuses its memory.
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

  // Call this before each attempt. If the server is on this host, `named` are the places in the
  // page pool that the request names, and to which the server writes: other pages, or `iov` itself.
  void Expect(std::span<const iovec> iov, std::span<const iovec> named);

  // The callback for SendRequest that provides room for a payload. `cbarg` is the receiver.
  static void SetupReadIovCB(void* cbarg, int numBytesPendingOnWire, int* niovs, iovec** iovp);
  // True if a reply has come, but its payload wasn't received: the reply told an error or didn't
  // fit the request, or there was no memory.
  bool refused() const { return refused_; }
  bool outOfMemory() const { return outOfMemory_; }

  // Call this after a reply of status 0. Decrypts, checks and decompresses the bytes.
  Outcome Finish(uint32_t payloadLen);

  void ReleasePages();

 private:
  // Gets memory for a payload. False if there is none.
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
  std::vector<iovec> cipherIov_;  // spare pages for the ciphertext
};

}  // namespace vorl::fs
