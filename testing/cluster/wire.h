#pragma once

#include <cstddef>
#include <cstdint>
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
};

// One accepted connection, as a stream of frames.
//
// One thread reads; any thread may write or shut down.
class Wire {
 public:
  explicit Wire(int socket);  // takes it over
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

  void Write(const Frame& reply);
  // The bytes that Write sends, and a way to send others.
  std::string Encode(const Frame& reply) const;
  void WriteBytes(const std::string& bytes, bool oneByOne);

  // Both sides see the end of the stream.
  void ShutDown();

 private:
  struct Prefix {
    size_t hdrLen, msgLen, bulkLen;
    uint8_t hdrXor, msgXor;
  };

  bool ReadFully(char* to, size_t size);
  bool ReadPrefix(Prefix* prefix);
  bool ReadSection(size_t size, uint8_t check, const char* name, std::string* section);
  bool ReadSections(Frame* frame);
  bool CheckHeader(const RpcHeader& header);
  bool Complain(const std::string& text);
  std::string EncodeHead(const Frame& reply) const;

  const int socket_;
  std::mutex writeMtx_;  // held for a whole frame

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
