#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "fs/rpc/rpcheader.pb.h"

// The servers' side of the wire. Nothing here is shared with the library that
// it checks.
namespace vorl::fs::standin {

// A request or a reply.
struct Frame {
  RpcHeader header;
  std::string message;
  std::string bulk;

  // On secure connections:
  std::string ticket = {};  // as it travels
  std::string key = {};     // seals header and message; empty: they are in the clear
  bool badTicket = false;   // so that nothing can be told but the bulk data
};

// The keys that may open a frame that came with this ticket, or without one. The
// likeliest stands first.
using KeyFinder = std::function<std::vector<std::string>(const std::string& ticket)>;

// One connection, as a stream of frames.
//
// One thread reads; any thread may write or shut down.
class Wire {
 public:
  // Takes the socket over. The connection is a secure one if there are keys.
  explicit Wire(int socket, KeyFinder findKeys = nullptr);
  ~Wire();
  Wire(const Wire&) = delete;
  Wire& operator=(const Wire&) = delete;

  // A request comes in two steps, so that it can be answered in between. False
  // when the stream has ended; what the peer did wrong, if that was the reason,
  // stands in complaint().
  bool ReadHead(Frame* request);
  bool ReadBulk(Frame* request);
  const std::string& complaint() const { return complaint_; }

  // For a client of other nodes: a whole reply, unchecked.
  bool ReadReply(Frame* reply) { return ReadSections(reply) && ReadBulk(reply); }

  void Write(const Frame& frame);
  // The bytes that Write sends, and a way to send others.
  std::string Encode(const Frame& frame) const;
  void WriteBytes(const std::string& bytes, bool oneByOne);

  // Both sides see the end of the stream.
  void ShutDown();

 private:
  struct Prefix {
    bool sealed = false;
    size_t ticketLen = 0;
    size_t hdrLen, msgLen, bulkLen;
    uint8_t hdrXor, msgXor;
  };

  bool ReadFully(char* to, size_t size);
  bool ReadPrefix(Prefix* prefix);
  bool ReadSection(size_t size, std::string* section);
  bool ReadSections(Frame* frame);
  bool UnsealHeader(Frame* frame, std::string* header);
  bool CheckRequest(const Frame& request);
  bool Complain(const std::string& text);
  size_t PrefixLen() const;
  std::string EncodeHead(const Frame& frame) const;

  const int socket_;
  const KeyFinder findKeys_;
  std::mutex writeMtx_;  // held for a whole frame
  std::atomic<bool> isShut_{false};

  // For the reading thread only.
  std::vector<char> ahead_;  // read, but not yet asked for: [aheadBegin_, aheadEnd_)
  size_t aheadBegin_ = 0;
  size_t aheadEnd_ = 0;
  size_t bulkLeft_ = 0;
  uint64_t lastSequence_ = 0;
  uint32_t connid_ = 0;
  std::string complaint_;
};

}  // namespace vorl::fs::standin
