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

// The connection to one address of a binding, which owns it for good; its
// sockets come and go. RPC thread only, except where a comment says otherwise.
class RpcBinding::Connection : public ListLink<InWellKnownTable>,  // under wkBindingMtx
                               public ListLink<ToBeFlushed> {
 public:
  Connection(RpcBinding* binding, uint32_t ip) : binding_(binding), ip_(ip) {}

  RpcBinding* const binding_;
  const uint32_t ip_;  // host byte order

  ConnectState connectState() const { return connectState_; }

  // 0, or why the socket could not even start to connect.
  int ConnectTo();

  // The peer has opened the socket.
  void TakeSocket(Incoming* incoming);

  // The socket has connected, or takes more after it was full.
  void Writable();

  // Whether one more frame would soon be on its way.
  bool CanTake() const {
    return connectState_ == Connected && !writeNotifyEnabled_ && toWrite_ < EnoughToWrite;
  }
  void MarkAuthenticated() {
    if (connectState_ == Authenticating) connectState_ = Connected;
  }

  void InitiateCall(RpcWorkArea* wa);
  // Frames the request or reply and sends it along with others of this moment.
  void Send(RpcWorkArea* wa);

  // Writes until everything has left or the socket is full.
  void NotifyReadyToWrite();

  // Whether a call or a reply is under way on this connection, or a request of the peer's
  // is yet to be answered.
  bool isBusy() const {
    return connectState_ == Connected && (!xmitQ_.empty() || !awaiting_.empty() || unanswered_ > 0);
  }
  void RequestArrived() { ++unanswered_; }
  void RequestAnswered() { --unanswered_; }

  // Calls that wait for a reply end with `err`; requests that haven't left yet
  // go to another connection.
  void CloseConnection(int err);

  // As an administrator wishes: calls never connect to the address again.
  void CloseForGood();
  // For his list.
  void Describe(RpcConnectionInfo* info) const;

  // The peer learns this host's id from the first frames of a connection.
  void CountFrame() { sendHostId_ &= ++seenFrames_ <= FramesWithHostId; }
  bool sendHostId() const { return sendHostId_; }

  // Whether an encrypted request has been here before, or is somebody else's.
  bool IsReplay(uint32_t connId, uint64_t sequence);

  Incoming* incoming() const { return incoming_; }
  // Tells the connection from earlier and later ones; 0 without a socket.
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
  uint32_t peerConnId_ = 0;  // the peer's number for it; 0 until a request tells
  uint64_t lastSeenSequence_ = 0;
  Incoming* incoming_ = nullptr;  // null while there is no socket
  std::optional<SplicePipe> pipe_;

  List<RpcWorkArea, InSendQueue> xmitQ_;     // framed; of the first a part may have left
  List<RpcWorkArea, InSendQueue> awaiting_;  // a reply
  uint64_t toWrite_ = 0;                     // framed since the last write
  int unanswered_ = 0;                       // requests from the peer, yet to be answered
};

}  // namespace vorl::fs
