#pragma once

#include <cstdint>
#include <optional>

#include "fs/rpc/call.h"
#include "fs/rpc/incoming.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/splice_pipe.h"

namespace vorl::fs {

class RpcConnectionInfo;
struct InWellKnownTable;
struct ToBeFlushed;

// The connection to one address of a binding. The binding owns it and never removes it, while its
// sockets come and go. RPC thread only, except where a comment says otherwise.
class RpcBinding::Connection : public ListLink<InWellKnownTable>,  // under wkBindingMtx
                               public ListLink<ToBeFlushed> {
 public:
  Connection(RpcBinding* binding, uint32_t ip) : binding_(binding), ip_(ip) {}

  RpcBinding* const binding_;
  const uint32_t ip_;  // host byte order

  ConnectState connectState() const { return connectState_; }

  // Begins to connect. If a socket is connecting already, the new one takes its place. Answers 0,
  // or why the new socket could not even start to connect.
  int ConnectTo();

  // Makes this the connection of a socket that the peer has opened to this process.
  void TakeSocket(Incoming* incoming);

  // Call this when the socket has connected, or can take more data after it was full.
  void Writable();

  // Whether one more frame would soon be on its way.
  bool CanTake() const {
    return connectState_ == Connected && !writeNotifyEnabled_ && toWrite_ < EnoughToWrite;
  }
  void MarkAuthenticated() {
    if (connectState_ == Authenticating) connectState_ = Connected;
  }

  void InitiateCall(RpcWorkArea* wa);
  // Frames the request or reply and queues it. What is queued in the same turn of the RPC thread is
  // written together.
  void Send(RpcWorkArea* wa);

  // Writes until everything has left or the socket is full.
  void NotifyReadyToWrite();

  // Whether a call or a reply is under way on this connection, or a request of the peer's
  // is yet to be answered.
  bool isBusy() const {
    return connectState_ == Connected &&
           (!xmitQ_.empty() || !awaiting_.empty() || unanswered_ > 0 || incoming_->call());
  }
  void RequestArrived() { ++unanswered_; }
  void RequestAnswered() { --unanswered_; }

  // Whether the network seems to drop all that is sent here, as when a VPN has a new address: the
  // system has sent the same bytes again and again, for about as long as a call may take, and the
  // peer's system acknowledges none.
  bool isCutOff() const;

  // Calls that wait for a reply end with `err`; requests that haven't left yet
  // go to another connection.
  void CloseConnection(int err);

  // Closes the connection at an administrator's request. Calls never connect to this address again.
  void CloseForGood();
  // Describes the connection for the list that an administrator can ask for.
  void Describe(RpcConnectionInfo* info) const;

  // Call this for each frame that arrives. After some of them the peer must have learnt this
  // process's host id, and frames leave without it.
  void CountFrame() { sendHostId_ &= ++seenFrames_ <= FramesWithHostId; }
  bool sendHostId() const { return sendHostId_; }

  // Whether an encrypted request is a replay: it has come before, or belongs to another connection.
  bool IsReplay(uint32_t connId, uint64_t sequence);

  Incoming* incoming() const { return incoming_; }
  // This number changes with each new socket, and is 0 without one.
  uint32_t myConnId() const { return myConnId_; }

  void TraceTimeout(const RpcWorkArea& wa) const;

 private:
  static constexpr uint64_t EnoughToWrite = 64 << 10;
  static constexpr uint8_t FramesWithHostId = 16;

  void NotifyConnected();
  void SetConnected();
  int Frame(RpcWorkArea* wa);
  FrameSeal Seal(const RpcWorkArea& wa, RpcHeader* hdr);
  void FillHeader(const RpcWorkArea& wa, RpcHeader* hdr) const;
  void AddOwnAddresses(RpcHeader* hdr) const;
  ssize_t Write();
  void Written(uint64_t bytes);
  void FrameSent(RpcWorkArea* wa);

  ConnectState connectState_ = Disconnect;
  bool writeNotifyEnabled_ = false;  // the socket is full
  bool sendHostId_ = true;
  uint8_t seenFrames_ = 0;
  uint32_t myConnId_ = 0;
  uint32_t myIp_ = 0;  // this host's address on the connection
  uint64_t sequence_ = 0;
  uint32_t peerConnId_ = 0;  // the peer's number for this connection; 0 before its first request
  uint64_t lastSeenSequence_ = 0;
  Incoming* incoming_ = nullptr;  // null while there is no socket
  std::optional<SplicePipe> pipe_;

  List<RpcWorkArea, InSendQueue> xmitQ_;     // framed; part of the first may have been sent already
  List<RpcWorkArea, InSendQueue> awaiting_;  // sent; these wait for their replies
  uint64_t toWrite_ = 0;                     // bytes framed since xmitQ_ was last found empty
  int unanswered_ = 0;                       // requests from the peer, yet to be answered
};

}  // namespace vorl::fs
