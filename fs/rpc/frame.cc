/*
 * Builds RPC frames for sending, and reads and checks those that arrive. An outgoing frame is laid
 * out backwards: SetMessage puts the message behind a gap, and SetHeader fills the gap from its
 * end with header, ticket and prefix, so the whole head is one piece of memory. With a cipher,
 * Seal encrypts the message in place, and Unseal undoes that before the next transmission. Rest
 * and Advance then hand out the head, followed by the caller's vectors. For a received prefix,
 * Check comes before any use of the lengths.
 */
#include "fs/rpc/frame.h"

#include <endian.h>

#include <cerrno>
#include <cstring>
#include <new>

#include "fs/rpc/rpc_trace.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr int HeaderFault = 3;

void Put24(uint32_t value, uint8_t* out) {
  for (int i = 0; i < 3; ++i) out[i] = value >> 8 * i;
}

uint32_t Get24(const uint8_t* in) {
  return in[0] | in[1] << 8 | in[2] << 16;
}

}  // namespace

void FramePrefix::Write(bool secure, uint8_t* out) const {
  const uint32_t total = htobe32(totalLen);
  memcpy(out, &total, sizeof total);
  out += sizeof total;
  if (secure) {
    *out++ = encryptMsg;
    Put24(ticketLen, out);
    out += 3;
  }
  out[0] = hdrLen >> 8;
  out[1] = hdrLen;
  Put24(msgLen, out + 2);
  out[5] = hdrXor;
  out[6] = msgXor;
}

FramePrefix FramePrefix::Read(bool secure, const uint8_t* in) {
  FramePrefix prefix;
  memcpy(&prefix.totalLen, in, sizeof prefix.totalLen);
  prefix.totalLen = be32toh(prefix.totalLen);
  in += sizeof prefix.totalLen;
  if (secure) {
    prefix.encryptMsg = in[0] & 1;
    // The third byte of the length isn't read, for peers may leave anything there.
    prefix.ticketLen = in[1] | in[2] << 8;
    in += 4;
  }
  prefix.hdrLen = in[0] << 8 | in[1];
  prefix.msgLen = Get24(in + 2);
  prefix.hdrXor = in[5];
  prefix.msgXor = in[6];
  return prefix;
}

// The sum is done in 64 bits, so large lengths can't wrap. A plain frame with hdrLen 20 and msgLen
// 30 needs 11 + 50 = 61 bytes: a totalLen of 57 passes, 56 doesn't.
FramePrefix::Fault FramePrefix::Check(bool secure) const {
  if (totalLen < MinTotalLen || totalLen > MaxTotalLen) return Fault::TotalLen;
  if (hdrLen < MinHdrLen || hdrLen > MaxHdrLen) return Fault::HdrLen;
  // totalLen counts the rest of the prefix too.
  if (uint64_t{totalLen} + 4 < Size(secure) + SectionsLen()) return Fault::Sections;
  return Fault::None;
}

// Folds a word's four bytes into one, for the return type keeps only the lowest: 0x01020408 gives
// 08 ^ 04 ^ 02 ^ 01 = 0f.
uint8_t ComputeXor(const uint8_t* bytes, size_t size) {
  const uint32_t words = XorCrc32::ComputeAt(bytes, 0, size);
  return words ^ words >> 8 ^ words >> 16 ^ words >> 24;
}

bool ValidateRpcHeader(const FramePrefix& prefix, const uint8_t* section, RpcHeader* hdr) {
  if (ComputeXor(section, prefix.hdrLen) != prefix.hdrXor) {
    RPC_TRACE(1, "hdr xor failed\n");
    return false;
  }
  return ParseRpcHeader({reinterpret_cast<const char*>(section), prefix.hdrLen}, hdr);
}

bool ParseRpcHeader(StringRef section, RpcHeader* hdr) {
  if (!hdr->ParsePartialFromArray(section.data_, section.size_)) {
    RPC_TRACE(1, "hdr parse failed\n");
    return false;
  }
  if (!hdr->IsInitialized() || hdr->version() != 1) {
    RPC_TRACE(1, "Rpc header is incorrect\n");
    return false;
  }
  return true;
}

// If `keep` is the last address, it replaces the one before it: [a, b, keep] becomes [a, keep]. A
// single address stays even if the header is still too long, which SetHeader then refuses.
void LimitHeader(RpcHeader* hdr, uint32_t keep, bool encrypted) {
  const size_t limit = encrypted ? MaxHdrLen - Cipher::Overhead : MaxHdrLen;
  auto* ips = hdr->mutable_ipaddr();
  while (hdr->ByteSizeLong() > limit && ips->size() > 1) {
    const uint32_t last = ips->Get(ips->size() - 1);
    ips->RemoveLast();
    if (last == keep) ips->Set(ips->size() - 1, keep);
  }
}

int OutgoingFrame::SetMessage(const google::protobuf::MessageLite* msg, int iovlen,
                              const iovec* iov) {
  iov_ = iov;
  iovlen_ = iovlen;
  dataLen_ = IovCursor::TotalLen(iov, iovlen);
  if (dataLen_ > MaxMsgPayloadLen) return E2BIG;
  sealedWith_.reset();
  prefix_ = {};
  // Sets msgInHead_ to 0, which stands unless a message is serialized below. Together with a
  // msgLen above 0 it tells Seal that the message is still in the caller's vector.
  MakeRoom(HeadRoom, 0);
  hasMsg_ = msg;

  if (msg) {
    const size_t msgLen = msg->ByteSizeLong();
    if (!msg->IsInitialized() || msgLen > MaxMsgLen) return E2BIG;
    if (!MakeRoom(HeadRoom, msgLen)) return ENOMEM;
    msg->SerializeWithCachedSizesToArray(msg_);
    prefix_.msgLen = msgLen;
    prefix_.msgXor = ComputeXor(msg_, msgLen);
  } else if (iovlen == 1) {
    if (dataLen_ > MaxMsgLen) return E2BIG;
    prefix_.msgLen = dataLen_;
    prefix_.msgXor = ComputeXor(static_cast<const uint8_t*>(iov->iov_base), dataLen_);
  }
  return 0;
}

// The tag isn't compared, for both buffers have room for it on top. A ticket of 100 bytes leaves
// tmpArea_ space for 412 bytes of message instead of 512.
bool OutgoingFrame::MakeRoom(size_t headRoom, size_t msgLen) {
  uint8_t* room = tmpArea_;
  if (headRoom + msgLen > HeadRoom + TmpAreaLen) {
    room = new (std::nothrow) uint8_t[headRoom + msgLen + Cipher::TagLen];
    if (!room) return false;
    big_.reset(room);
  }
  headRoom_ = headRoom;
  msgInHead_ = msgLen;
  msg_ = room + headRoom;
  return true;
}

void OutgoingFrame::CopyMessage(uint8_t* to) const {
  if (hasMsg_) {
    memcpy(to, msg_, msgInHead_);
  } else {
    const iovec all = {to, dataLen_};
    CopyData(IovCursor(&all, 1));
  }
}

void OutgoingFrame::CopyData(IovCursor to) const {
  for (int i = 0; i < iovlen_; ++i) {
    to.CopyIn(static_cast<const uint8_t*>(iov_[i].iov_base), iov_[i].iov_len);
  }
}

int OutgoingFrame::SetHeader(const RpcHeader& hdr, const FrameSeal* seal) {
  const bool encrypt = seal && seal->cipher;
  const size_t plainLen = hdr.ByteSizeLong();
  const size_t hdrLen = plainLen + (encrypt ? Cipher::Overhead : 0);
  if (hdrLen < MinHdrLen || hdrLen > MaxHdrLen) return HeaderFault;
  // Seal has to run before anything is placed, since it can move msg_ and the start of the message
  // section.
  if (seal) {
    if (const int err = Seal(*seal)) return err;
  }
  uint8_t* section = MsgSection() - hdrLen;
  if (encrypt) {
    hdr.SerializeWithCachedSizesToArray(section + Cipher::IvLen);
    seal->cipher->EncryptSection(section, hdrLen);
  } else {
    hdr.SerializeWithCachedSizesToArray(section);
  }
  prefix_.hdrLen = hdrLen;
  prefix_.hdrXor = encrypt ? 0 : ComputeXor(section, hdrLen);

  uint8_t* start = section - prefix_.ticketLen - FramePrefix::Size(seal);
  if (prefix_.ticketLen > 0)
    memcpy(section - prefix_.ticketLen, seal->ticket.data_, prefix_.ticketLen);
  // With a header of 23 bytes and a 2-byte message in a vector, the plain head has 11 + 23 = 34
  // bytes, size_ is 36 and totalLen 32.
  size_ = left_ = MsgSection() + MsgSectionLen() - start + dataLen_;
  prefix_.totalLen = size_ - 4;
  prefix_.Write(seal, start);
  RPC_TRACE(4, "-->totalLen %d, ticketLen %d, hdrLen %d, reqLen %d, callid:%lld, seq:%lld\n",
            prefix_.totalLen, prefix_.ticketLen, prefix_.hdrLen, prefix_.msgLen,
            static_cast<long long>(hdr.callid()), static_cast<long long>(hdr.sequence()));
  data_ = IovCursor(iov_, iovlen_);
  return 0;
}

// Encrypts the message and makes room for the ticket.
int OutgoingFrame::Seal(const FrameSeal& seal) {
  // The message may still be encrypted for the former connection, and mustn't be encrypted on top
  // of that.
  Unseal();
  prefix_.encryptMsg = seal.cipher != nullptr;
  prefix_.ticketLen = seal.ticket.size_;
  if (!seal.cipher) return 0;
  const uint32_t sectionLen = prefix_.msgLen ? prefix_.msgLen + Cipher::Overhead : 0;
  if (sectionLen > MaxMsgLen || seal.ticket.size_ > MaxTicketLen) return E2BIG;

  const bool isVector = prefix_.msgLen > 0 && msgInHead_ == 0;
  const size_t headRoom = HeadRoom + seal.ticket.size_;
  if (isVector || headRoom > headRoom_) {
    const void* from = isVector ? iov_->iov_base : msg_;
    // MakeRoom frees big_ when it allocates, but the message may still be in there. So the old
    // memory is held until the copy is done.
    std::unique_ptr<uint8_t[]> before = std::move(big_);
    if (!MakeRoom(headRoom, prefix_.msgLen)) {
      big_ = std::move(before);
      return ENOMEM;
    }
    // The old and the new place can overlap when both are in tmpArea_.
    memmove(msg_, from, msgInHead_);
  }
  // The buffer holds the message now. Otherwise the vector would be sent again as bulk data.
  if (isVector) iovlen_ = dataLen_ = 0;
  if (sectionLen == 0) return 0;
  // This comes first because MsgSection() starts IvLen bytes earlier once it is set.
  sealedWith_ = seal.cipher;
  prefix_.msgLen = sectionLen;
  prefix_.msgXor = 0;
  return sealedWith_->EncryptSection(MsgSection(), sectionLen);
}

void OutgoingFrame::Unseal() {
  if (!sealedWith_) return;
  StringRef plain;
  sealedWith_->DecryptSection(MsgSection(), MsgSectionLen(), &plain);
  sealedWith_.reset();
  prefix_.msgLen = msgInHead_;
  prefix_.msgXor = ComputeXor(msg_, msgInHead_);
}

// What is left of the head is its tail, so it is located from the end. If 30 of 36 bytes are
// written and 2 are data, the head's last 4 bytes come first.
int OutgoingFrame::Rest(iovec* out, int max, uint64_t* bytes) const {
  if (max == 0) return 0;
  const size_t head = HeadLeft();
  if (head == 0) return data_.Fill(out, max, dataLen_, bytes);
  out[0] = {MsgSection() + MsgSectionLen() - head, head};
  *bytes += head;
  return 1 + data_.Fill(out + 1, max - 1, dataLen_, bytes);
}

void OutgoingFrame::Advance(uint64_t written) {
  // Must be read before left_ changes. With 10 bytes of head left, 25 written bytes move the
  // vectors on by 15.
  const size_t head = HeadLeft();
  left_ -= written;
  if (written > head) data_.Advance(written - head);
}

}  // namespace vorl::fs
