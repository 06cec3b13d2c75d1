#include "fs/rpc/incoming_message.h"

#include <google/protobuf/message_lite.h>

#include <cerrno>
#include <climits>
#include <new>
#include <utility>

#include "fs/common/host/call_frame.h"

namespace vorl::fs {

void IncomingMessage::Expect(google::protobuf::MessageLite* msg, int iovlen, const iovec* iov,
                             RpcIovSetupCallback setup, void* setupArg) {
  parsed_ = msg;
  iovlen_ = iovlen;
  iov_ = iov;
  setup_ = setup;
  setupArg_ = setupArg;
  dataLen_ = 0;
}

uint8_t* IncomingMessage::MakeRoom(uint32_t msgLen) {
  const bool isBig = msgLen > TmpAreaLen;
  big_.reset(isBig ? new (std::nothrow) uint8_t[msgLen] : nullptr);
  msg_ = isBig ? big_.get() : tmpArea_;
  msgLen_ = msg_ ? msgLen : 0;
  return msg_;
}

bool IncomingMessage::Decrypt(Cipher* cipher) {
  StringRef plain;
  if (cipher->DecryptSection(msg_, msgLen_, &plain) != 0) return false;
  if (!plain.empty()) msg_ += Cipher::IvLen;
  msgLen_ = plain.size_;
  return true;
}

int IncomingMessage::PlaceData(uint64_t size, IovCursor* place) {
  if (size > INT_MAX) return EPROTO;
  if (setup_) {
    if (int err = Parse()) return err;
    iovec* iov = nullptr;
    iovlen_ = 0;
    const auto setUp = [&] { return setup_(setupArg_, static_cast<int>(size), &iovlen_, &iov), 0; };
    if (int err = CodeOf(setUp)) return err;
    iov_ = iov;
  }
  if (IovCursor::TotalLen(iov_, iovlen_) < size) return EPROTO;
  *place = IovCursor(iov_, iovlen_);
  dataLen_ = size;
  return 0;
}

int IncomingMessage::Parse() {
  if (!parsed_) return 0;
  google::protobuf::MessageLite* msg = std::exchange(parsed_, nullptr);
  return CodeOf([this, msg] {
    const bool isWhole =
        msg->ParsePartialFromArray(msg_, static_cast<int>(msgLen_)) && msg->IsInitialized();
    return isWhole ? 0 : EPROTO;
  });
}

}  // namespace vorl::fs
