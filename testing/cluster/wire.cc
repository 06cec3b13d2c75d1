// A frame on a plain connection:
//
//   totalLen  4 bytes, big-endian     bytes that follow this field; 0: no frame
//   hdrLen    2 bytes, big-endian
//   msgLen    3 bytes, little-endian
//   hdrXor    1 byte                  XOR of the header's bytes
//   msgXor    1 byte                  XOR of the message's bytes
//   header    hdrLen bytes            RpcHeader
//   message   msgLen bytes
//   bulk      the rest

#include "testing/cluster/wire.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace vorl::fs::standin {
namespace {

constexpr size_t PrefixLen = 11;
constexpr size_t TotalLenLen = 4;  // the bytes that totalLen doesn't count
constexpr size_t MinHdrLen = 10;
constexpr size_t MaxHdrLen = 150;
constexpr size_t MaxMsgLen = 0xfffffe;
constexpr size_t MaxTotalLen = 0x82010007;
constexpr size_t ReadAhead = 64 * 1024;

uint8_t Xor(const std::string& bytes) {
  uint8_t sum = 0;
  for (char byte : bytes) sum ^= byte;
  return sum;
}

// Sends all of it, unless the peer is gone: then the reading side ends, too.
void SendFully(int socket, iovec* parts, int count) {
  msghdr out = {};
  out.msg_iov = parts;
  out.msg_iovlen = count;
  while (out.msg_iovlen > 0) {
    ssize_t sent = sendmsg(socket, &out, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0) return;
    while (out.msg_iovlen > 0 && static_cast<size_t>(sent) >= out.msg_iov->iov_len) {
      sent -= out.msg_iov->iov_len;
      ++out.msg_iov;
      --out.msg_iovlen;
    }
    if (out.msg_iovlen == 0) return;
    out.msg_iov->iov_base = static_cast<char*>(out.msg_iov->iov_base) + sent;
    out.msg_iov->iov_len -= sent;
  }
}

iovec Part(const std::string& bytes) {
  return {const_cast<char*>(bytes.data()), bytes.size()};
}

}  // namespace

Wire::Wire(int socket) : socket_(socket), ahead_(ReadAhead) {
  const int on = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

Wire::~Wire() {
  close(socket_);
}

void Wire::ShutDown() {
  shutdown(socket_, SHUT_RDWR);
}

bool Wire::ReadFully(char* to, size_t size) {
  while (size > 0) {
    if (aheadBegin_ < aheadEnd_) {
      const size_t taken = std::min(size, aheadEnd_ - aheadBegin_);
      memcpy(to, &ahead_[aheadBegin_], taken);
      aheadBegin_ += taken;
      to += taken;
      size -= taken;
      continue;
    }
    const bool direct = size >= ahead_.size();
    const ssize_t got = direct ? read(socket_, to, size) : read(socket_, &ahead_[0], ahead_.size());
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    if (direct) {
      to += got;
      size -= got;
    } else {
      aheadBegin_ = 0;
      aheadEnd_ = got;
    }
  }
  return true;
}

bool Wire::Complain(const std::string& text) {
  complaint_ = text;
  return false;
}

bool Wire::ReadSection(size_t size, uint8_t check, const char* name, std::string* section) {
  section->resize(size);
  if (!ReadFully(section->data(), size)) return false;
  return Xor(*section) == check || Complain(std::string("wrong check byte of the ") + name);
}

bool Wire::ReadPrefix(Prefix* prefix) {
  uint8_t raw[PrefixLen];
  size_t totalLen;
  do {
    if (!ReadFully(reinterpret_cast<char*>(raw), PrefixLen)) return false;
    totalLen = size_t{raw[0]} << 24 | raw[1] << 16 | raw[2] << 8 | raw[3];
  } while (totalLen == 0);
  prefix->hdrLen = raw[4] << 8 | raw[5];
  prefix->msgLen = raw[6] | raw[7] << 8 | raw[8] << 16;
  prefix->hdrXor = raw[9];
  prefix->msgXor = raw[10];
  const size_t headLen = PrefixLen - TotalLenLen + prefix->hdrLen + prefix->msgLen;
  if (prefix->hdrLen < MinHdrLen || prefix->hdrLen > MaxHdrLen || prefix->msgLen > MaxMsgLen ||
      totalLen < headLen || totalLen > MaxTotalLen) {
    return Complain("lengths that can't be: total " + std::to_string(totalLen) + ", header " +
                    std::to_string(prefix->hdrLen) + ", message " + std::to_string(prefix->msgLen));
  }
  prefix->bulkLen = totalLen - headLen;
  return true;
}

bool Wire::ReadHead(Frame* request) {
  return ReadSections(request) && CheckHeader(request->header);
}

bool Wire::ReadSections(Frame* frame) {
  Prefix prefix;
  std::string header;
  if (!ReadPrefix(&prefix)) return false;
  if (!ReadSection(prefix.hdrLen, prefix.hdrXor, "header", &header)) return false;
  if (!ReadSection(prefix.msgLen, prefix.msgXor, "message", &frame->message)) return false;
  bulkLeft_ = prefix.bulkLen;
  return frame->header.ParseFromString(header) || Complain("a header that isn't one");
}

bool Wire::CheckHeader(const RpcHeader& header) {
  if (header.version() != 1 || !header.request()) return Complain("a header of no request");
  if (header.sequence() <= lastSequence_) return Complain("a sequence that doesn't rise");
  if (lastSequence_ > 0 && header.connid() != connid_) return Complain("another connection's id");
  lastSequence_ = header.sequence();
  connid_ = header.connid();
  return true;
}

bool Wire::ReadBulk(Frame* request) {
  request->bulk.resize(bulkLeft_);
  return ReadFully(request->bulk.data(), bulkLeft_);
}

std::string Wire::EncodeHead(const Frame& reply) const {
  const std::string header = reply.header.SerializePartialAsString();
  const size_t hdrLen = header.size();
  const size_t msgLen = reply.message.size();
  const size_t totalLen = PrefixLen - TotalLenLen + hdrLen + msgLen + reply.bulk.size();
  const uint8_t prefix[PrefixLen] = {static_cast<uint8_t>(totalLen >> 24),
                                     static_cast<uint8_t>(totalLen >> 16),
                                     static_cast<uint8_t>(totalLen >> 8),
                                     static_cast<uint8_t>(totalLen),
                                     static_cast<uint8_t>(hdrLen >> 8),
                                     static_cast<uint8_t>(hdrLen),
                                     static_cast<uint8_t>(msgLen),
                                     static_cast<uint8_t>(msgLen >> 8),
                                     static_cast<uint8_t>(msgLen >> 16),
                                     Xor(header),
                                     Xor(reply.message)};
  std::string head;
  head.reserve(PrefixLen + hdrLen + msgLen);
  head.append(reinterpret_cast<const char*>(prefix), PrefixLen);
  return head.append(header).append(reply.message);
}

std::string Wire::Encode(const Frame& reply) const {
  return EncodeHead(reply) + reply.bulk;
}

void Wire::Write(const Frame& reply) {
  const std::string head = EncodeHead(reply);
  iovec parts[] = {Part(head), Part(reply.bulk)};
  std::lock_guard<std::mutex> hold(writeMtx_);
  SendFully(socket_, parts, reply.bulk.empty() ? 1 : 2);
}

void Wire::WriteBytes(const std::string& bytes, bool oneByOne) {
  std::lock_guard<std::mutex> hold(writeMtx_);
  const size_t step = oneByOne ? 1 : bytes.size();
  for (size_t sent = 0; sent < bytes.size(); sent += step) {
    iovec part = {const_cast<char*>(&bytes[sent]), step};
    SendFully(socket_, &part, 1);
  }
}

}  // namespace vorl::fs::standin
