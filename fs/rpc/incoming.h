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

// What arrives on one socket: replies and requests of a peer, or whatever a
// stranger sends who connected to this process.
//
// One read takes as many small frames as there are. Of a large one the message
// and the bulk data are read straight to their places.
//
// Belongs to the RPC server, touched by the RPC thread only. It outlives its
// socket until no event can name it any more.
class Incoming : public ListLink<OpenSockets>,
                 public ListLink<StrangerSockets>,
                 public ListLink<UnfinishedSockets>,
                 public ListLink<WaitingSockets> {
 public:
  // `conn` is null for a stranger, until his first request tells who he is.
  Incoming(RpcServer* server, int sock, RpcBinding::Connection* conn);
  ~Incoming();

  int sock() const { return sock_; }
  bool closed() const { return sock_ < 0; }
  RpcBinding::Connection* conn() const { return conn_; }
  bool accepted() const { return accepted_; }
  // Gives up the request that was arriving.
  void MarkClosed();

  // Whether it waits for its turn to be read from.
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

  // Together with the connection, if there is one.
  void Close(int err);

  // The bulk data of the request that came last: where it goes, for the call
  // that reads it, or that nobody wants it.
  void TakeData(RpcWorkArea* wa, IovCursor place);
  void DropData();

  // The call whose reply or bulk data is arriving; that nothing more comes for
  // it, or that it has ended otherwise.
  RpcWorkArea* call() const { return call_; }
  void EndCall(int err);
  void ForgetCall();

 private:
  enum class Piece : uint8_t {
    Header,
    Message,
    Bulk,
    Unwanted,
    Ticket,   // and the header behind it
    Untaken,  // bulk data of a request, until its program reads or drops it
  };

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
  bool IsReplayedIntroduction(const RpcHeader& hdr) const;
  bool JoinBinding(const RpcHeader& hdr);
  void RequestArrived();
  void ReplyArrives(const FramePrefix& prefix, const RpcHeader& hdr);
  RpcWorkArea* FindCall(const RpcHeader& hdr) const;
  bool MayAnswerFor(RpcBinding* server) const;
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
  const bool secure_;      // which form frames have
  uint32_t peerIp_;        // as the socket tells it; a stranger's once he is let in
  uint32_t peerPort_ = 0;  // where he says that he listens, if he has connected to this process
  int sock_;
  bool hungUp_ = false;

  Piece piece_ = Piece::Header;
  uint64_t left_ = 0;  // bytes of the piece that are yet to come
  IovCursor place_;    // where they go
  iovec message_ = {};
  uint64_t lastByteEra_ = 0;  // of the call timer
  int frames_ = 0;            // that have begun to arrive in this turn of the socket

  const std::shared_ptr<PeerAccounts::Account> account_;
  PeerAccounts::Charge charge_;  // for the frame that is arriving, until its request takes it

  RpcWorkArea* call_ = nullptr;              // from the reply's header to its last byte
  std::unique_ptr<RpcCallContext> request_;  // from its header to the end of its message
  uint64_t bulkLen_ = 0;
  uint8_t msgXor_ = 0;
  std::shared_ptr<Cipher> cipher_;  // of the frame that is arriving, if it is encrypted

  // A stranger's first frame on a secure process, until he is let in.
  struct Introduction {
    FramePrefix prefix;
    std::unique_ptr<uint8_t[]> sections;  // ticket and header
    PeerTicket ticket;
  };
  std::unique_ptr<Introduction> introduction_;

  // Read ahead. Never holds more than the start of a large frame.
  size_t begin_ = 0;
  size_t end_ = 0;
  uint8_t buffer_[BufferSize];
};

}  // namespace vorl::fs
