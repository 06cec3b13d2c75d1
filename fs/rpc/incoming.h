#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/rpc/frame.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/rpc/peer_accounts.h"
#include "fs/rpc/peer_ticket.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

class IncomingMessage;
class RpcCallContext;
class RpcServer;
struct OpenSockets;
struct StrangerSockets;
struct UnfinishedSockets;
struct WaitingSockets;

// Reads what arrives on one socket: replies and requests of a peer, or whatever a stranger sends. A
// stranger has connected to this process, and no frame has told yet which peer it is.
//
// One read takes as many small frames as there are. The message and the bulk data of a large frame
// are read straight to their places.
//
// Belongs to the RPC server, touched by the RPC thread only. After its socket has been closed it is
// kept until no pending event can point to it.
class Incoming : public ListLink<OpenSockets>,
                 public ListLink<StrangerSockets>,
                 public ListLink<UnfinishedSockets>,
                 public ListLink<WaitingSockets> {
 public:
  // `conn` is null for a stranger, which gets its connection with its first request or answer.
  Incoming(RpcServer* server, int sock, RpcBinding::Connection* conn);
  ~Incoming();

  int sock() const { return sock_; }
  bool closed() const { return sock_ < 0; }
  RpcBinding::Connection* conn() const { return conn_; }
  bool accepted() const { return accepted_; }
  // Where the peer listens, or says so if it has connected to this process. 0 if it doesn't.
  uint32_t peerPort() const { return peerPort_; }
  // Call this when the socket has been closed. Drops the request that was arriving.
  void MarkClosed();

  // Whether the socket waits for its turn to be read from.
  bool isUnfinished() const { return ListLink<UnfinishedSockets>::linked(); }
  // Whether a ticket or message has begun to arrive, and when its last byte came.
  bool isInMidSection() const { return piece_ == Piece::Ticket || piece_ == Piece::Message; }
  uint64_t lastByteEra() const { return lastByteEra_; }

  // Call this when the socket may have something to read. With `hungUp` it is read to the end of
  // the stream, however far apart the pieces come in, and closed.
  //
  // Reads at once, unless the peer has connected to this process: then the socket joins the
  // server's unfinished ones and waits for its turn there.
  void DataArrived(bool hungUp);
  // The turn of an unfinished socket. Reads until the socket has no more, or long enough: then it
  // becomes unfinished again. If there is no memory for what has come, the socket is closed.
  void ReadOn();

  // Closes the socket, together with its connection if it has one.
  void Close(int err);

  // These decide about the bulk data of the request that came last. TakeData reads it to `place`
  // and then ends the call `wa`. DropData skips it.
  void TakeData(RpcWorkArea* wa, IovCursor place);
  void DropData();

  // Call this when a server has answered the challenge and its session has started. Reads what has
  // arrived behind that answer, if it came on this socket.
  void SessionStarted();

  // call() is the call whose reply or bulk data is arriving. EndCall ends it, for nothing more
  // comes for it. ForgetCall is for a call that has ended otherwise, and skips the rest of its
  // frame.
  RpcWorkArea* call() const { return call_; }
  void EndCall(int err);
  void ForgetCall();

 private:
  enum class Piece : uint8_t {
    Header,
    Message,
    Bulk,
    Unwanted,
    Ticket,    // and the header behind it
    Untaken,   // bulk data of a request, until its program reads or drops it
    Withheld,  // the frames behind the answer to a challenge, until the session has started
  };

  bool mustWait() const { return piece_ == Piece::Untaken || piece_ == Piece::Withheld; }
  void ReadAll();
  ssize_t Read(uint64_t most, uint64_t* asked);
  void TakeBuffered();
  bool TakeHeader();
  void FrameArrives(const FramePrefix& prefix, uint8_t* header);
  void TakeProposal(const RpcHeader& hdr);
  bool OpenHeader(const FramePrefix& prefix, uint8_t* header, RpcHeader* hdr);
  void ExpectTicket(const FramePrefix& prefix);
  void TicketArrived();
  bool Refuse();
  void TicketExpired();
  void RequestArrives(const FramePrefix& prefix, const RpcHeader& hdr);
  bool ChargeFrame(const FramePrefix& prefix);
  bool JoinBinding(const RpcHeader& hdr);
  void RequestArrived();
  void ReplyArrives(const FramePrefix& prefix, const RpcHeader& hdr);
  RpcWorkArea* FindCall(const RpcHeader& hdr) const;
  bool MayAnswer(const RpcWorkArea& wa) const;
  void ExpectMessage(const FramePrefix& prefix, IncomingMessage* message);
  void MessageArrived();
  bool MessageIsSound();
  void Expect(Piece piece, uint64_t size, IovCursor place = {});
  void TraceStart(const FramePrefix& prefix) const;
  void TraceFault(const FramePrefix& prefix, FramePrefix::Fault fault) const;

  static constexpr size_t BufferSize = 4096;

  RpcServer* const server_;
  const bool accepted_;  // the peer has connected to this process
  RpcBinding::Connection* conn_;
  const bool secure_;  // which form frames have
  uint32_t peerIp_;    // the address at the socket's other end; 0 for a stranger
  uint32_t peerPort_;
  int sock_;
  bool hungUp_ = false;

  Piece piece_ = Piece::Header;
  uint64_t left_ = 0;  // bytes of the piece that are yet to come
  IovCursor place_;    // where they go
  iovec message_ = {};
  uint64_t lastByteEra_ = 0;  // in ticks of the call timer
  int frames_ = 0;  // number of frames that have begun to arrive in this turn of the socket

  const std::shared_ptr<PeerAccounts::Account> account_;
  // What the peer's account is charged for the frame that is arriving. The frame's request takes
  // the charge over.
  PeerAccounts::Charge charge_;

  RpcWorkArea* call_ = nullptr;  // the call whose reply or bulk data is arriving
  // The request that is arriving, from its header to the end of its message.
  std::unique_ptr<RpcCallContext> request_;
  uint64_t bulkLen_ = 0;
  uint8_t msgXor_ = 0;
  std::shared_ptr<Cipher> cipher_;  // of the frame that is arriving, if it is encrypted

  // A frame that shows a ticket, until the ticket has been checked.
  struct Introduction {
    FramePrefix prefix;
    std::unique_ptr<uint8_t[]> sections;  // ticket and header
    PeerTicket ticket;
  };
  std::unique_ptr<Introduction> introduction_;

  // What has been read ahead. Never holds more than the start of a large frame.
  size_t begin_ = 0;
  size_t end_ = 0;
  uint8_t buffer_[BufferSize];
};

}  // namespace vorl::fs
