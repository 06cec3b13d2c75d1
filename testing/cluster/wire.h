#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "fs/rpc/rpcheader.pb.h"

// The servers' side of the wire. It shares no code with the library that the stand-in tests.
namespace vorl::fs::standin {

// A request or a reply.
struct Frame {
  RpcHeader header;
  std::string message;
  std::string bulk;

  // On secure connections:
  std::string ticket = {};  // sealed, as it travels
  std::string key = {};     // seals header and message; empty: they are in the clear
  bool badTicket = false;   // header and message are unreadable; only `bulk` can be read
};

// Returns the keys that may have sealed a frame, the likeliest first. `ticket` came with the frame,
// and is empty if there was none.
using KeyFinder = std::function<std::vector<std::string>(const std::string& ticket)>;

// One connection, as a stream of frames.
//
// One thread reads; any thread may write or shut down.
class Wire {
 public:
  // Takes over the socket. The connection is a secure one if `findKeys` is given.
  explicit Wire(int socket, KeyFinder findKeys = nullptr);
  ~Wire();
  Wire(const Wire&) = delete;
  Wire& operator=(const Wire&) = delete;

  // These read a request in two steps, so that it can be answered in between. They return false
  // when the stream has ended. If it ended because the peer broke the protocol, complaint() says
  // how.
  bool ReadHead(Frame* request);
  bool ReadBulk(Frame* request);
  const std::string& complaint() const { return complaint_; }

  // Reads a whole reply, without the checks for requests. For PlainClient.
  bool ReadReply(Frame* reply) { return ReadSections(reply) && ReadBulk(reply); }

  void Write(const Frame& frame);
  // Encode() returns the bytes that Write() would send; WriteBytes() sends any bytes.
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
