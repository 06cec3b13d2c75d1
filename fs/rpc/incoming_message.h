#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/common/security/cipher.h"
#include "fs/rpc/iov_cursor.h"

namespace google::protobuf {
class MessageLite;
}

namespace vorl::fs {

// Tells where a reply's bulk data shall go, once the reply message has been
// parsed: `moreToRead` bytes are to come. Called on the RPC thread, so it must
// be quick and must not call any server.
using RpcIovSetupCallback = void (*)(void* arg, int moreToRead, int* iovlen, iovec** iov);

// The message and the bulk data of a frame that arrives: a reply for the call
// that waits for it, or a request for a program.
//
// The RPC thread fills it; then it belongs to the receiver, who parses the
// message on his own time.
class IncomingMessage {
 public:
  // For a reply. Without `msg` the message stays as it is, for the raw form.
  void Expect(google::protobuf::MessageLite* msg, int iovlen, const iovec* iov,
              RpcIovSetupCallback setup, void* setupArg);

  // Room for the message section, which is about to arrive. Null if there is no
  // memory for it.
  uint8_t* MakeRoom(uint32_t msgLen);

  // Decrypts the message that has arrived. False if it is another's.
  bool Decrypt(Cipher* cipher);

  // Finds the place for `size` bytes of bulk data. 0, or EPROTO when they have
  // none: nobody asked for so many, or the message doesn't parse; or ENOMEM.
  int PlaceData(uint64_t size, IovCursor* place);

  // 0, EPROTO when the message doesn't parse, or ENOMEM. Does it once.
  int Parse();

  const uint8_t* msg() const { return msg_; }
  uint32_t msgLen() const { return msgLen_; }
  // Of a reply's bulk data, which may be shorter than its place. 0 without any.
  uint32_t dataLen() const { return dataLen_; }

  // Gives back what a large message took.
  void FreeMem() { big_.reset(); }

 private:
  static constexpr uint32_t TmpAreaLen = 1536;

  google::protobuf::MessageLite* parsed_ = nullptr;  // until it has been filled
  int iovlen_ = 0;
  const iovec* iov_ = nullptr;
  RpcIovSetupCallback setup_ = nullptr;
  void* setupArg_ = nullptr;

  uint8_t* msg_ = nullptr;
  uint32_t msgLen_ = 0;
  uint32_t dataLen_ = 0;
  std::unique_ptr<uint8_t[]> big_;  // holds a message that tmpArea_ can't
  uint8_t tmpArea_[TmpAreaLen];
};

}  // namespace vorl::fs
