#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/rpc/incoming_message.h"
#include "fs/rpc/rpc_binding.h"

namespace google::protobuf {
class MessageLite;
}

namespace vorl::fs {

class RpcCallContext;

// What only some calls of RpcThr::SendRequest need.
struct RpcCallOptions {
  // These vectors follow the request's message in the frame. If the request is null and this is a
  // single vector, that vector is the message.
  std::span<const iovec> data = {};
  // The reply's bulk data goes to `replyData`, or to the vectors that `setup` gives. There may be
  // less data than room: `*replyDataLen` tells how much came, 0 if the call failed.
  std::span<const iovec> replyData = {};
  RpcIovSetupCallback setup = nullptr;
  void* setupArg = nullptr;
  uint32_t* replyDataLen = nullptr;
  // After a failure this tells whether the server may have had the request.
  bool* hasLeft = nullptr;
  bool asksForPatience = false;  // tells the server that the call never times out, though it does
  // For a caller that can ask another server instead: a time-out for this call, if it is shorter
  // than the usual one. 0: none.
  uint64_t maxMillis = 0;
};

// Remote calls for every thread but the RPC thread itself. Each method blocks the calling thread
// until the call has ended.
//
//   RpcBinding* server = RpcBinding::GetBindingTo(1, &ip, port);
//   int err = RpcThr::SendRequest(server, program, procedure, &request, &reply);
class RpcThr {
 public:
  struct Options {
    uint16_t port = 0;  // to listen on; 0 for any
    // The cluster to which this process belongs. If it is secure, so are all bindings of the
    // process, and peers need a ticket. Read the clusters file before you start the layer.
    std::string clusterName = {};
    // Programs to export before the process listens, so that peers find them as soon as they can
    // connect.
    std::vector<uint16_t> programIds = {};
    // Copy a request's data even where its pages could be sent as they are.
    bool disableVmSplice = false;
  };

  // Starts the RPC layer, for as long as the process lives. Answers the port that it listens on, or
  // a negative errno value if it can't start; then you may try again. If the layer runs already,
  // does nothing and answers the port in `options`.
  static int Initialize(const Options& options);
  static int Initialize() { return Initialize(Options()); }

  // Makes one call. Answers 0 once the reply has been parsed and its data read, else a positive
  // code, among them:
  //
  //   E2BIG          the request is too long or lacks a required field
  //   ENOMEM         no memory for the request or the reply
  //   ENOSYS         the server doesn't know the procedure
  //   EPROTO         the reply doesn't parse, or brings more data than there is room for
  //   EADDRNOTAVAIL  the binding is anonymous and its peer has gone
  //   ECONNRESET     the connection was closed before the reply came
  //   ENOBUFS        there was no memory for the connection or the peer's requests
  //   ENOTCONN       the RPC layer hasn't been started, or this is a forked child
  //   ETIMEDOUT      no reply within RpcBinding::timeoutSeconds_; bit 15 of the procedure
  //                  asks for a call that never times out
  //   InvalidTicket  the server refused this process's ticket
  static int SendRequest(RpcBinding* binding, uint16_t program, uint16_t procedure,
                         const google::protobuf::MessageLite* request,
                         google::protobuf::MessageLite* reply, const RpcCallOptions& options = {});

  static int SendRequestWithIovSetupCB(RpcBinding* binding, uint16_t program, uint16_t procedure,
                                       const google::protobuf::MessageLite* request,
                                       google::protobuf::MessageLite* reply,
                                       RpcIovSetupCallback setup, void* setupArg,
                                       uint32_t* replyDataLen = nullptr) {
    return SendRequest(binding, program, procedure, request, reply,
                       {.setup = setup, .setupArg = setupArg, .replyDataLen = replyDataLen});
  }

  // A call whose messages the caller encodes and decodes. `take` gets the reply's bytes, on the
  // calling thread, and only if the call succeeded.
  using JavaEnvAllocCallback = void (*)(uint32_t msgLen, const uint8_t* msg, void* arg);
  static int SendRawRequest(RpcBinding* binding, uint16_t program, uint16_t procedure,
                            const void* request, uint32_t requestLen, JavaEnvAllocCallback take,
                            void* takeArg);

  // These are for programs that serve calls. Requests of an exported program wait in the order in
  // which they came. FetchNewCall answers the next one, and waits until there is one. GetData and
  // SendReply do what the methods of RpcCallContext do, but wait until it is done and answer the
  // code that the callback would get.
  static void ExportProgram(uint16_t programId);
  static RpcCallContext* FetchNewCall();
  static int GetData(RpcCallContext* ctx, int iovlen, const iovec* iov);
  static int SendReply(RpcCallContext* ctx, const google::protobuf::MessageLite* reply,
                       int iovlen = 0, const iovec* iov = nullptr);
  static void RejectCall(RpcCallContext* ctx);

  // Closes the binding's connections. Calls that are under way on it end with ECONNRESET.
  static void CloseBinding(RpcBinding* binding);

  // This host's addresses without loopback, at most `max`. Answers how many.
  static int GetLocalIpAddresses(uint32_t* ips, int max);
};

}  // namespace vorl::fs
