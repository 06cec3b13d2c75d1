#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/read_reply.h"

namespace vorl::fs {

class Inode;

// The request for one piece of a file, with all its attempts. On its reader's stack. After a
// success or ESTALE it can fetch the next piece.
class ReadCall final : private RequestSteps {
 public:
  ReadCall() = default;
  ~ReadCall();
  ReadCall(const ReadCall&) = delete;

  // An empty one, in which the caller says what is to be read, and where.
  ReadFileRequest* NewRequest();

  struct Options {
    Inode* inode = nullptr;    // null for a file that isn't open
    uint64_t offset = 0;       // in the file, for the trace
    bool staleEndsIt = false;  // the caller will answer ESTALE with another fid
  };
  // Fills `iov`, which has a vector for each page of the request. 0 or a positive
  // code: that of the last attempt, or EIO for a reply that can't be believed.
  int Run(ClusterClient* client, std::span<const iovec> iov, const Options& options);

  // After success.
  const ReadFileResponse& reply() const { return reply_; }
  bool wasLocal() const { return !request_.isremote(); }

 private:
  int BeforeAttempt(Attempt* attempt) override;
  bool EndsWith(Attempt* attempt) override;
  void AfterPolicy(const Attempt& attempt, int* result, bool* again) override;
  int NoServer(int err) override;

  int SendAndPlace(ClusterClient* client);
  void NamePoolPages();
  void ReleasePoolPages();
  bool RetireNamed();
  const FidMsg& target() const {
    return request_.has_dirfid() ? request_.dirfid() : request_.fid();
  }
  std::string name() const;

  ReadFileRequest request_;
  ReadFileResponse reply_;
  ReadReceiver receiver_{&request_, &reply_};

  Options options_;
  std::span<const iovec> iov_;
  bool mayBeLocal_ = false;
  uint32_t payloadLen_ = 0;

  std::span<const iovec> named_;  // of a same-host attempt: iov_ or poolPages_
  std::vector<iovec> poolPages_;
};

}  // namespace vorl::fs
