#pragma once

#include <sys/uio.h>

#include <cerrno>
#include <cstdint>
#include <span>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/rpc/incoming_message.h"

// The one loop that every request about a container goes through: find a server, send, let the
// retry policy judge, and try again if it says so. An operation fills a request and reads a reply:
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

// What a server that is well answers if it isn't the container's master, or has no replica of it.
constexpr int NoMasterForContainer = ESRCH;
constexpr int ContainerNotOnNode = ENODEV;

// What is the same for all requests of a kind.
struct RequestPolicy {
  uint16_t program = FileServerProgramId;
  uint16_t procedure = 0;
  const char* name = "";  // the procedure's name, for the trace
  // Only for a procedure that old file servers lack (KnownFlag in request.cc lists them): the one
  // to call instead, once a server hasn't known `procedure`. If this is 0, the request then fails
  // with ENOSYS.
  uint16_t olderProcedure = 0;
  const char* olderName = "";

  bool isUpdate = false;         // goes to the master, not to a near replica
  bool readsFromMaster = false;  // goes to the master, too, but a failure is treated as a read's
  bool checksAlive = true;       // nothing is sent to a server that is marked down
  int goodStatus = 0;            // a status that counts as success, too
  // Set if the operation itself logs its attempts, their duration and a missing server.
  bool ownTexts = false;
  // Set for requests to table servers. An update that fails in a snapshot or mirror is then tried
  // again as a read, ENOSYS is final, and the code is negative if no server was found.
  bool ofTable = false;
};

// One round of the loop.
struct Attempt {
  RpcBinding* binding = nullptr;
  int serverId = 0;

  // How the request is sent. The loop fills in the procedure; the other members start empty.
  uint16_t procedure = 0;
  bool asksForPatience = false;  // see rpc_thr.h
  std::span<const iovec> data = {};
  std::span<const iovec> replyData = {};
  RpcIovSetupCallback setup = nullptr;
  void* setupArg = nullptr;

  // How the attempt has ended.
  int err = 0;           // the error of sending
  bool hasLeft = false;  // if set, the server may have got the request
  int status = 0;        // the reply's status, if there is a reply
  uint32_t replyDataLen = 0;

  int code() const { return err ? err : status; }
  // Whether the server may have done the work though no reply came.
  bool lostReply() const { return err && hasLeft && err != ENOSYS; }
};

// Steps that an operation adds to the loop, for requests that carry bulk data or have decisions of
// their own. The sender's thread calls all of them.
class RequestSteps {
 public:
  // Called when the attempt's server is known. If it answers an error, the loop ends with that, and
  // nothing is sent.
  virtual int BeforeAttempt(Attempt*) { return 0; }
  // Called before the retry policy sees the attempt, and may change it. If it answers true, the
  // loop ends with the attempt's code, and no server is blamed.
  virtual bool EndsWith(Attempt*) { return false; }
  // Called after the retry policy has decided. It may change the policy's `result`, and in `again`
  // whether there is another attempt.
  virtual void AfterPolicy(const Attempt&, int* /*result*/, bool* /*again*/) {}
  // Called if no server was found. Answers the loop's result, which is `err` by default.
  virtual int NoServer(int err) { return err; }

 protected:
  ~RequestSteps() = default;
};

// What differs from call to call.
struct RequestOptions {
  // The end of the log line about the request's duration: `words`, then `of`, or else `number`
  // unless that is -1.
  const char* words = "";
  const char* of = nullptr;
  int64_t number = -1;

  RequestSteps* steps = nullptr;
  // If not null, receives whether a server may have done the work though its reply was lost. Then
  // the last reply, an EEXIST for example, may only show what an earlier attempt of the same
  // request has done. A server that has answered with a refusal has changed nothing, and doesn't
  // count.
  bool* replyLost = nullptr;
};

// Create one of these around requests with buffered data, which callers have handed over and can't
// send again. If the servers refuse the process's ticket, such requests wait for a new ticket on a
// hard mount, where other requests fail.
class SendsBuffered {
 public:
  SendsBuffered() { ++depth_; }
  ~SendsBuffered() { --depth_; }
  SendsBuffered(const SendsBuffered&) = delete;

  // The request loop calls this after an attempt has failed with `code`. If the servers have
  // refused the ticket, and this request has to wait for a new one, sleeps a while and answers
  // true: then the request is tried again.
  static bool AwaitTicket(const ClusterClient& client, int code, int* numTries);

 private:
  static constinit thread_local int depth_;
};

// Call this if you send the key of a payload along with it. It warns once if the connection is a
// plain one, where anybody can read the key.
void NoteDataKeyOn(const RpcBinding& binding);

using StatusOfReply = int (*)(const google::protobuf::MessageLite& reply);
int SendAny(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
            const google::protobuf::MessageLite& request, google::protobuf::MessageLite* reply,
            StatusOfReply statusOf, const RequestOptions& options);

// Sends `request`, which has its credentials already, to a server of the container of `fid`. Tries
// again for as long as the mount allows. Answers 0 or a positive code, but see `ofTable`. If the
// status of a reply is final, it is the answer, and `reply` is that reply.
template <class Reply>
int Send(ClusterClient* client, const RequestPolicy& policy, const Fid& fid,
         const google::protobuf::MessageLite& request, Reply* reply,
         const RequestOptions& options = {}) {
  const StatusOfReply statusOf = [](const google::protobuf::MessageLite& any) -> int {
    return static_cast<const Reply&>(any).status();
  };
  return SendAny(client, policy, fid, request, reply, statusOf, options);
}

int SendAnyOnce(const ClusterClient& client, RpcBinding* binding, uint16_t program,
                uint16_t procedure, const google::protobuf::MessageLite& request,
                google::protobuf::MessageLite* reply, RpcIovSetupCallback setup, void* setupArg);

// Sends `request`, which has its credentials already, to a given server, without the loop above:
// the caller decides what a failure means. `setup` gives the reply's bulk data its place. Answers
// the error of sending, or else the reply's status.
template <class Reply>
int SendOnce(const ClusterClient& client, RpcBinding* binding, uint16_t program, uint16_t procedure,
             const google::protobuf::MessageLite& request, Reply* reply,
             RpcIovSetupCallback setup = nullptr, void* setupArg = nullptr) {
  const int err = SendAnyOnce(client, binding, program, procedure, request, reply, setup, setupArg);
  return err ? err : reply->status();
}

}  // namespace vorl::fs
