#pragma once

#include <netinet/in.h>
#include <sys/uio.h>

#include <cstdint>

#include "fs/common/dispatch.h"
#include "fs/common/host/call_frame.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/call.h"
#include "fs/rpc/incoming_message.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/rpc/peer_accounts.h"
#include "fs/rpc/program.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

// A request that has arrived, with what is known of its caller.
//
// The RPC thread makes it. From RpcProgram::RequestArrived on it belongs to the
// program, which may read the request's bulk data and then answers once, from
// any thread: SendReply and RejectCall take the context back. Between a step
// and its callback the context isn't touched.
//
// Callbacks run on the work queue `atQid`, which is the calling thread's unless another is given.
// With 0, as from an application thread, they run on the RPC thread and must do no more than wake
// another thread.
class RpcCallContext {
 public:
  RpcCallContext() = default;
  RpcCallContext(const RpcCallContext&) = delete;
  RpcCallContext& operator=(const RpcCallContext&) = delete;

  // False if the message isn't one of this type.
  bool ParseRequest(google::protobuf::MessageLite* msg) const;

  // Reads the bulk data, all `dataLen` bytes at once. Nothing else is read from the peer's
  // connection before the bulk data has been. The callback gets 0, or
  //
  //   EINVAL     the vectors are shorter than the data, or the data has been read already
  //   ENOTCONN   the connection has been closed
  //   ETIMEDOUT  the peer didn't send the data in time
  //   ESTALE     the peer has connected anew
  //
  // or, if the connection closes while the data arrives, the error that closed it.
  void GetData(int iovlen, const iovec* iov, CallbackFunc doneCB, void* cbarg,
               int atQid = MyCpuQid());

  // Answers the call: `reply` is the message, and the vectors are the bulk data. If `reply` is null
  // and there is exactly one vector, that vector is the message. Don't touch the vectors before the
  // callback has run, which gets 0 once the reply has left. If the program hasn't read the
  // request's bulk data, that data is dropped.
  //
  // The message is charged to the peer (peer_accounts.h). If that closes the peer's connection, the
  // callback gets ENOBUFS, ENOTCONN or ESTALE.
  void SendReply(const google::protobuf::MessageLite* reply, int iovlen = 0,
                 const iovec* iov = nullptr, CallbackFunc doneCB = nullptr, void* cbarg = nullptr,
                 int atQid = MyCpuQid());

  // Runs a step of a program that will answer the call. If the step throws before it has answered,
  // the call fails for lack of memory.
  template <class Work>
  void AnswerBy(Work work) {
    if (CodeOf([&work] { return work(), 0; })) FailForMemory();
  }

  // Answers the call with an error. SendReply does the same if its reply can't be framed.
  void RejectCall(RejectReason reason = UnknownProcedure, int atQid = MyCpuQid());

  // Whether the caller is in this process.
  bool isLocal() const { return callerWA_; }

  // Whether the request came with a ticket and asks for a new session.
  bool isAuthRequest() const { return wa_.isAuthRequest_; }

  // The addresses of the connection's two ends. False once the connection has been closed here or
  // reset by the peer. RPC thread only.
  bool GetEnds(sockaddr_in* peer, sockaddr_in* me) const;

  RpcProgram* program = nullptr;
  uint16_t procedureId = 0;
  IncomingMessage request;
  uint32_t dataLen = 0;
  RpcBinding* binding = nullptr;  // the peer's; a call back to the peer goes to this binding
  uint32_t bindingEpoch = 0;      // the binding's epoch when the request came

  // Where the connection comes from, whatever the peer says of itself.
  uint32_t socketIp = 0;

  // What the caller's ticket says. On a plain cluster there is no ticket, these keep their
  // defaults, and nothing proves who the caller is.
  ServerKeyType keyType = ServerKey;
  bool validCreds = false;
  CredentialsMsg creds;
  bool allowImpersonation = true;
  bool impersonationScoped = false;
  bool isTenantUser_ = false;

 private:
  friend class Incoming;
  friend class RpcBinding;

  // Called on a secure cluster only. `ticket` is null if the peer has shown none to this process.
  void SetCaller(const PeerTicket* ticket);
  void Dispatch();
  void FailForMemory();
  void StartStep(CallbackFunc step, CallbackFunc doneCB, void* cbarg, int atQid);
  void StartAnswer(uint16_t programId, uint16_t procedure, int atQid);
  void ReadData();
  void Answer();
  void AnswerLocally();
  static void Answered(void* arg, int err);
  RpcBinding::Connection* LiveConnection() const;
  int WhyGone() const;

  RpcWorkArea wa_;          // reads the data, then carries the reply
  IovCursor place_;         // where the bulk data goes
  bool dataWaits_ = false;  // the bulk data is yet to be read or dropped
  int replyErr_ = 0;        // why the reply couldn't be framed
  CallbackFunc replySentCB_ = nullptr;
  void* replySentArg_ = nullptr;
  PeerAccounts::Charge charge_;  // none for a call from this process
  bool overdrawn_ = false;       // the reply exceeded the peer's account, and has been dropped

  RpcWorkArea* callerWA_ = nullptr;  // the caller's record, if the call comes from this process
  RpcBinding::Connection* conn_ = nullptr;  // where any other call came in; use LiveConnection()
  uint32_t myConnId_ = 0;
};

}  // namespace vorl::fs
