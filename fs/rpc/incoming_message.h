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
// The RPC thread fills it. Then it belongs to the receiver, whose thread parses the message.
class IncomingMessage {
 public:
  // Call this before a reply can arrive. It tells which message to parse, and where the bulk data
  // goes. If `msg` is null nothing is parsed, and the receiver reads the bytes at msg().
  void Expect(google::protobuf::MessageLite* msg, int iovlen = 0, const iovec* iov = nullptr,
              RpcIovSetupCallback setup = nullptr, void* setupArg = nullptr);

  // Room for the message section, which is about to arrive. Null if there is no
  // memory for it.
  uint8_t* MakeRoom(uint32_t msgLen);

  // Decrypts the message that has arrived. False if it wasn't encrypted with this key, or has been
  // changed.
  bool Decrypt(Cipher* cipher);

  // Finds the place for `size` bytes of bulk data. Answers 0; EPROTO if the receiver has less room,
  // or if the place depends on the message and that doesn't parse; or ENOMEM.
  int PlaceData(uint64_t size, IovCursor* place);

  // Parses the message, at the first call only. 0, EPROTO if it doesn't parse, or ENOMEM.
  int Parse();

  const uint8_t* msg() const { return msg_; }
  uint32_t msgLen() const { return msgLen_; }
  // The length of a reply's bulk data, which may be less than there was room for. 0 if there was
  // none.
  uint32_t dataLen() const { return dataLen_; }

  // Frees the memory that a large message needed.
  void FreeMem() { big_.reset(); }

 private:
  static constexpr uint32_t TmpAreaLen = 1536;

  // Where Parse() puts the message. Null once it has done so.
  google::protobuf::MessageLite* parsed_ = nullptr;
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
