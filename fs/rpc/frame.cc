#include "fs/rpc/frame.h"

#include <endian.h>

#include <cerrno>
#include <cstring>

#include "fs/rpc/rpc_trace.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr uint64_t MaxMsgPayloadLen = 0x7fffffff;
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
    // Peers may leave anything in the third byte.
    prefix.ticketLen = in[1] | in[2] << 8;
    in += 4;
  }
  prefix.hdrLen = in[0] << 8 | in[1];
  prefix.msgLen = Get24(in + 2);
  prefix.hdrXor = in[5];
  prefix.msgXor = in[6];
  return prefix;
}

FramePrefix::Fault FramePrefix::Check(bool secure) const {
  if (totalLen < MinTotalLen || totalLen > MaxTotalLen) return Fault::TotalLen;
  if (hdrLen < MinHdrLen || hdrLen > MaxHdrLen) return Fault::HdrLen;
  // totalLen counts the rest of the prefix too.
  if (uint64_t{totalLen} + 4 < Size(secure) + SectionsLen()) return Fault::Sections;
  return Fault::None;
}

uint8_t ComputeXor(const uint8_t* bytes, size_t size) {
  const uint32_t words = XorCrc32::ComputeAt(bytes, 0, size);
  return words ^ words >> 8 ^ words >> 16 ^ words >> 24;
}

bool ValidateRpcHeader(const FramePrefix& prefix, const uint8_t* section, RpcHeader* hdr) {
  if (ComputeXor(section, prefix.hdrLen) != prefix.hdrXor) {
    RPC_TRACE(1, "hdr xor failed\n");
    return false;
  }
  if (!hdr->ParsePartialFromArray(section, prefix.hdrLen)) {
    RPC_TRACE(1, "hdr parse failed\n");
    return false;
  }
  if (!hdr->IsInitialized() || hdr->version() != 1) {
    RPC_TRACE(1, "Rpc header is incorrect\n");
    return false;
  }
  return true;
}

void LimitHeader(RpcHeader* hdr, uint32_t keep) {
  auto* ips = hdr->mutable_ipaddr();
  while (hdr->ByteSizeLong() > MaxHdrLen && ips->size() > 1) {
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
  msgInHead_ = 0;
  msg_ = tmpArea_ + HeadRoom;
  prefix_ = {};

  if (msg) {
    if (!msg->IsInitialized()) return EINVAL;
    msgInHead_ = msg->ByteSizeLong();
    if (msgInHead_ > MaxMsgLen) return E2BIG;
    if (msgInHead_ > TmpAreaLen) {
      big_.reset(new uint8_t[HeadRoom + msgInHead_]);
      msg_ = big_.get() + HeadRoom;
    }
    msg->SerializeWithCachedSizesToArray(msg_);
    prefix_.msgLen = msgInHead_;
    prefix_.msgXor = ComputeXor(msg_, msgInHead_);
  } else if (iovlen == 1) {
    if (dataLen_ > MaxMsgLen) return E2BIG;
    prefix_.msgLen = dataLen_;
    prefix_.msgXor = ComputeXor(static_cast<const uint8_t*>(iov->iov_base), dataLen_);
  }
  return 0;
}

int OutgoingFrame::SetHeader(const RpcHeader& hdr) {
  const size_t hdrLen = hdr.ByteSizeLong();
  if (hdrLen < MinHdrLen || hdrLen > MaxHdrLen) return HeaderFault;
  uint8_t* section = msg_ - hdrLen;
  hdr.SerializeWithCachedSizesToArray(section);

  size_ = left_ = PlainPrefixLen + hdrLen + msgInHead_ + dataLen_;
  prefix_.totalLen = size_ - 4;
  prefix_.hdrLen = hdrLen;
  prefix_.hdrXor = ComputeXor(section, hdrLen);
  prefix_.Write(false, section - PlainPrefixLen);
  data_ = IovCursor(iov_, iovlen_);
  return 0;
}

int OutgoingFrame::Rest(iovec* out, int max, uint64_t* bytes) const {
  if (max == 0) return 0;
  const size_t head = HeadLeft();
  if (head == 0) return data_.Fill(out, max, dataLen_, bytes);
  out[0] = {msg_ + msgInHead_ - head, head};
  *bytes += head;
  return 1 + data_.Fill(out + 1, max - 1, dataLen_, bytes);
}

void OutgoingFrame::Advance(uint64_t written) {
  const size_t head = HeadLeft();
  left_ -= written;
  if (written > head) data_.Advance(written - head);
}

}  // namespace vorl::fs
