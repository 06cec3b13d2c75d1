#pragma once

#include <sys/uio.h>

#include <cerrno>
#include <cstdint>
#include <span>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/rpc/incoming_message.h"

// The one loop that every request about a container goes through: find a server,
// send, let the retry policy judge, and again. An operation fills a request and
// reads a reply:
//
//   constexpr RequestPolicy Policy = {.procedure = UnlinkProc, .name = "UnlinkProc",
//                                     .isUpdate = true};
//   UnlinkRequest request;
//   UnlinkResponse reply;
//   ...
//   if (const int err = AddCredentials(request.mutable_creds())) return err;
//   return Send(this, Policy, *parent, request, &reply, {.words = "Unlink File ", .of = name});
namespace vorl::fs {

class ClusterClient;
class RpcBinding;

// What is the same for all requests of a kind.
struct RequestPolicy {
  uint16_t program = FileServerProgramId;
  uint16_t procedure = 0;
  const char* name = "";  // of the procedure, for the trace
  // What takes its place once a server hasn't known it; asked anew for each
  // attempt. Without one, such a server's ENOSYS is final.
  uint16_t olderProcedure = 0;
  const char* olderName = "";

  bool isUpdate = false;         // goes to the master, not to a near replica
  bool readsFromMaster = false;  // goes there too, but fails as a read does
  bool checksAlive = true;       // nothing is sent to a server that is marked down
  int goodStatus = 0;            // a status that counts as success, too
  // The operation tells of its attempts, their profile and a missing server itself.
  bool ownTexts = false;
  // The ways of table servers' requests: an update that fails in a snapshot or mirror
  // goes on as a read, ENOSYS is final, and the code of a missing server is negated.
  bool ofTable = false;
};

// One round of the loop.
struct Attempt {
  RpcBinding* binding = nullptr;
  int serverId = 0;

  // How it is sent. The loop fills in the procedure; the rest starts empty.
  uint16_t procedure = 0;
  bool asksForPatience = false;  // rpc_thr.h
  std::span<const iovec> data = {};
  std::span<const iovec> replyData = {};
  RpcIovSetupCallback setup = nullptr;
  void* setupArg = nullptr;

  // How it ended.
  int err = 0;           // of the send
  bool hasLeft = false;  // then the server may have had the request
  int status = 0;        // of the reply, if there is one
  uint32_t replyDataLen = 0;

  int code() const { return err ? err : status; }
  // The server may have acted without being heard.
  bool lostReply() const { return err && hasLeft && err != ENOSYS; }
};

// For requests that carry bulk data or take decisions of their own. All is called
// on the sender's thread.
class RequestSteps {
 public:
  // The server is known. An error ends the loop with nothing sent.
  virtual int BeforeAttempt(Attempt*) { return 0; }
  // Before the retry policy sees the attempt, which may be changed. True ends the
  // loop with the attempt's code; no server is blamed.
  virtual bool EndsWith(Attempt*) { return false; }
  // After the policy has acted. `result` and `again` are its verdict, to be changed.
  virtual void AfterPolicy(const Attempt&, int* /*result*/, bool* /*again*/) {}
  // No server was found; answers the loop's result. By default that is `err`.
  virtual int NoServer(int err) { return err; }

 protected:
  ~RequestSteps() = default;
};

// What differs from call to call.
struct RequestOptions {
  // The end of the profile line: `words`, then `of` or else `number` if it isn't -1.
  const char* words = "";
  const char* of = nullptr;
  int64_t number = -1;

  RequestSteps* steps = nullptr;
  // Receives whether a server may have acted on the request without being heard: then the
  // reply that came can be about its own work. One that answers with a refusal has changed nothing.
  bool* replyLost = nullptr;
};

// Stands around requests with what callers have handed over and can't send again. If the
// process's ticket is refused, those of a hard mount wait for a renewed one, where others end.
class SendsBuffered {
 public:
  SendsBuffered() { ++depth_; }
  ~SendsBuffered() { --depth_; }
  SendsBuffered(const SendsBuffered&) = delete;

  // For the loop. Waits a while if `code` says so, and answers whether to try again.
  static bool AwaitTicket(const ClusterClient& client, int code, int* numTries);

 private:
  static constinit thread_local int depth_;
};

// For who sends the key of a payload along with it. Warns once if anybody can read it.
void NoteDataKeyOn(const RpcBinding& binding);

using StatusOfReply = int (*)(const google::protobuf::MessageLite& reply);
int SendAny(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
            const google::protobuf::MessageLite& request, google::protobuf::MessageLite* reply,
            StatusOfReply statusOf, const RequestOptions& options);

// Sends `request`, credentials included, about the container of `fid`, for as long
// as the mount allows. 0 or a positive code, but see `ofTable`. A status that is final is that
// code, and `reply` is then the one that brought it.
template <class Reply>
int Send(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
         const google::protobuf::MessageLite& request, Reply* reply,
         const RequestOptions& options = {}) {
  const StatusOfReply statusOf = [](const google::protobuf::MessageLite& any) -> int {
    return static_cast<const Reply&>(any).status();
  };
  return SendAny(client, policy, fid, request, reply, statusOf, options);
}

}  // namespace vorl::fs
