#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "fs/common/security/cipher.h"
#include "fs/common/string_ref.h"
#include "fs/rpc/iov_cursor.h"
#include "fs/rpc/rpcheader.pb.h"

// The RPC frame. Requests and replies share it.
//
//   totalLen  4 bytes, big-endian     bytes that follow this field
//   hdrLen    2 bytes, big-endian
//   msgLen    3 bytes, little-endian
//   hdrXor, msgXor                    XOR of each section's bytes
//   header    hdrLen bytes            RpcHeader
//   message   msgLen bytes
//   bulk      the rest                never copied
//
// On a secure binding four bytes more follow totalLen, and a ticket comes
// before the header. Nothing in a frame tells which form it has: both sides
// know it from the binding.
//
//   encryptMsg  1 byte                bit 0: header and message are encrypted
//   ticketLen   3 bytes, little-endian
//
// Encrypted sections have the form that cipher.h describes, and their check bytes are 0. Bulk data
// is never encrypted here: programs that need this encrypt it themselves.
namespace vorl::fs {

constexpr size_t PlainPrefixLen = 11;
constexpr size_t SecurePrefixLen = 15;
constexpr size_t MinHdrLen = 10;
constexpr size_t MaxHdrLen = 150;
constexpr uint32_t MaxMsgLen = 0xfffffe;
constexpr uint64_t MaxMsgPayloadLen = 0x7fffffff;
constexpr uint32_t MaxTicketLen = 0xffff;  // receivers look at two of the three bytes
constexpr uint32_t MinTotalLen = 12;
constexpr uint32_t MaxTotalLen = 0x82010007;

struct FramePrefix {
  uint32_t totalLen = 0;
  uint32_t ticketLen = 0;
  uint32_t hdrLen = 0;
  uint32_t msgLen = 0;
  uint8_t hdrXor = 0;
  uint8_t msgXor = 0;
  bool encryptMsg = false;

  static constexpr size_t Size(bool secure) { return secure ? SecurePrefixLen : PlainPrefixLen; }

  void Write(bool secure, uint8_t* out) const;
  static FramePrefix Read(bool secure, const uint8_t* in);

  // Checks a prefix that a peer has sent: the limits, and whether the sections fit into the frame.
  enum class Fault { None, TotalLen, HdrLen, Sections };
  Fault Check(bool secure) const;

  // These hold only for a prefix that has passed Check().
  uint64_t BulkLen(bool secure) const { return BytesAfter(secure) - SectionsLen(); }
  uint64_t SectionsLen() const { return uint64_t{ticketLen} + hdrLen + msgLen; }

 private:
  uint64_t BytesAfter(bool secure) const { return uint64_t{totalLen} + 4 - Size(secure); }
};

uint8_t ComputeXor(const uint8_t* bytes, size_t size);

// Reads a header section that isn't encrypted. False if it is damaged, of
// another version, or lacks a field that every header has.
bool ValidateRpcHeader(const FramePrefix& prefix, const uint8_t* section, RpcHeader* hdr);
// The same without the check byte, for a section that has been decrypted.
bool ParseRpcHeader(StringRef section, RpcHeader* hdr);

// Removes addresses from the header, the last ones first, until it is short enough for receivers.
// Never removes `keep`, the address at which the peer sees this host.
void LimitHeader(RpcHeader* hdr, uint32_t keep, bool encrypted);

// What a frame needs on a secure binding, but not on a plain one.
struct FrameSeal {
  std::shared_ptr<Cipher> cipher;  // null: nothing is encrypted
  StringRef ticket = {};
};

// A frame on its way out. The thread that has the message calls SetMessage, once. Then SetHeader is
// called before each transmission, for the header differs from connection to connection.
//
// Data vectors aren't copied. Their owner must leave them untouched until all is written.
class OutgoingFrame {
 public:
  // 0, E2BIG for a message that lacks a required field or is too long, or ENOMEM. If `msg` is null
  // and there is exactly one data vector, that vector is the message.
  int SetMessage(const google::protobuf::MessageLite* msg, int iovlen = 0,
                 const iovec* iov = nullptr);

  // Makes the frame ready to be written from its first byte. `seal` is null on
  // a plain binding. 0, HeaderFault for a header that no receiver would take, E2BIG if the
  // message or the ticket is too long once it is encrypted, or ENOMEM.
  int SetHeader(const RpcHeader& hdr, const FrameSeal* seal = nullptr);

  // These four are for a receiver in this process, which needs no header. Here all vectors together
  // are the message if SetMessage got none.
  uint64_t msgLen() const { return hasMsg_ ? msgInHead_ : dataLen_; }
  uint64_t bulkLen() const { return hasMsg_ ? dataLen_ : 0; }
  void CopyMessage(uint8_t* to) const;
  void CopyData(IovCursor to) const;

  uint64_t size() const { return size_; }
  uint64_t left() const { return left_; }
  bool begun() const { return left_ < size_; }
  bool showsTicket() const { return prefix_.ticketLen > 0; }
  // Bytes of the vectors that are yet to be written.
  uint64_t dataLeft() const { return left_ - HeadLeft(); }

  // Fills `out` with what is left to write, up to `max` vectors. Answers how many vectors it has
  // filled and adds their bytes to `bytes`.
  int Rest(iovec* out, int max, uint64_t* bytes) const;
  void Advance(uint64_t written);

  // Frees the memory that a large message needed.
  void FreeMem() {
    big_.reset();
    sealedWith_.reset();
  }

 private:
  static constexpr size_t HeadRoom = SecurePrefixLen + MaxHdrLen + Cipher::IvLen;
  static constexpr size_t TmpAreaLen = 512;

  // Makes room for a message of this length. If there is no memory for it, answers false and
  // changes nothing.
  bool MakeRoom(size_t headRoom, size_t msgLen);
  int Seal(const FrameSeal& seal);
  void Unseal();
  uint8_t* MsgSection() const { return sealedWith_ ? msg_ - Cipher::IvLen : msg_; }
  size_t MsgSectionLen() const { return msgInHead_ + (sealedWith_ ? Cipher::Overhead : 0); }
  size_t HeadLeft() const { return left_ > dataLen_ ? left_ - dataLen_ : 0; }

  FramePrefix prefix_;
  uint8_t* msg_ = nullptr;  // the message, with headRoom_ in front and room for a tag behind
  bool hasMsg_ = false;
  size_t headRoom_ = HeadRoom;
  size_t msgInHead_ = 0;  // the message's length; 0 if it is a data vector
  // Set while the message is encrypted, which happens in place. It has to be
  // undone before the frame can go to another connection.
  std::shared_ptr<Cipher> sealedWith_;
  const iovec* iov_ = nullptr;
  int iovlen_ = 0;
  uint64_t dataLen_ = 0;

  uint64_t size_ = 0;
  uint64_t left_ = 0;
  IovCursor data_;  // the part of the vectors that is yet to be written

  std::unique_ptr<uint8_t[]> big_;  // holds a message that tmpArea_ can't
  uint8_t tmpArea_[HeadRoom + TmpAreaLen + Cipher::TagLen];
};

}  // namespace vorl::fs
