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

// The request for one piece of a file, with all its attempts. Lives on the stack of the thread that
// reads. After a success or ESTALE it can be used again, for the next piece.
class ReadCall final : private RequestSteps {
 public:
  ReadCall();
  ~ReadCall();
  ReadCall(const ReadCall&) = delete;

  // Answers an empty request. The caller enters what is to be read.
  ReadFileRequest* NewRequest();

  struct Options {
    Inode* inode = nullptr;    // null for a file that isn't open
    uint64_t offset = 0;       // in the file, for the trace
    bool staleEndsIt = false;  // after ESTALE the caller will try another fid, so don't repeat it
  };
  // Sends the request, and fills `iov`, which has a vector for each page of the request. Answers 0
  // or a positive error code: that of the last attempt, or EIO if the replies were damaged.
  int Run(ClusterClient* client, std::span<const iovec> iov, const Options& options);

  // Use these after a success.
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
  bool mayKeepMessages_ = false;
  size_t mostPages_ = 0;  // the most pages of one request
  bool mayBeLocal_ = false;
  bool lackedPool_ = false;  // the server may have failed only because it lacks the page pool
  uint32_t payloadLen_ = 0;

  // The pages that the request names to a server on this host: iov_ or poolPages_.
  std::span<const iovec> named_;
  std::vector<iovec> poolPages_;
};

}  // namespace vorl::fs
