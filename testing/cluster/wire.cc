// A frame:
//
//   totalLen   4 bytes, big-endian     bytes that follow this field; 0: no frame
//   sealed     1 byte                  1: header and message are         } on secure
//   ticketLen  3 bytes, little-endian                                    } connections
//   hdrLen     2 bytes, big-endian
//   msgLen     3 bytes, little-endian
//   hdrXor     1 byte                  XOR of the header's bytes, 0 if they are sealed
//   msgXor     1 byte                  XOR of the message's bytes, 0 if they are sealed
//   ticket     ticketLen bytes
//   header     hdrLen bytes            RpcHeader
//   message    msgLen bytes
//   bulk       the rest                never sealed
//
// Header and message are sealed apart from each other. Nothing in a frame tells
// whether it has the four bytes of secure connections.

#include "testing/cluster/wire.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <utility>

#include "testing/cluster/seal.h"

namespace vorl::fs::standin {
namespace {

constexpr size_t PlainPrefixLen = 11;
constexpr size_t SecurePrefixLen = 15;
constexpr size_t TotalLenLen = 4;  // the bytes that totalLen doesn't count
constexpr size_t MaxTicketLen = 0xffff;
constexpr size_t MinHdrLen = 10;
constexpr size_t MaxHdrLen = 150;
constexpr size_t MaxMsgLen = 0xfffffe;
constexpr size_t MaxTotalLen = 0x82010007;
constexpr size_t ReadAhead = 64 * 1024;

// No bytes give 0.
uint8_t Xor(const std::string& bytes) {
  uint8_t sum = 0;
  for (char byte : bytes) sum ^= byte;
  return sum;
}

// Sends all parts. Stops without an error if the peer is gone: the thread that reads notices it,
// too.
void SendFully(int socket, iovec* parts, int count) {
  msghdr out = {};
  out.msg_iov = parts;
  out.msg_iovlen = count;
  while (out.msg_iovlen > 0) {
    // Without MSG_NOSIGNAL, writing to a connection that the peer has closed would raise SIGPIPE
    // and end the process.
    ssize_t sent = sendmsg(socket, &out, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0) return;
    // Skips the parts that went out whole; the rest of `sent` falls into the next one. With parts
    // of 20 and 100 bytes and 50 sent, the first is dropped and the second goes on at byte 30,
    // with 70 left.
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

// The cast is only for iovec, which has no const pointer; sendmsg() doesn't write there. `bytes`
// must outlive the result.
iovec Part(const std::string& bytes) {
  return {const_cast<char*>(bytes.data()), bytes.size()};
}

}  // namespace

Wire::Wire(int socket, KeyFinder findKeys)
    : socket_(socket), findKeys_(std::move(findKeys)), ahead_(ReadAhead) {
  const int on = 1;
  // Small frames leave at once instead of waiting until earlier data is acknowledged.
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

Wire::~Wire() {
  close(socket_);
}

void Wire::ShutDown() {
  // Set before shutdown(), so that a reader woken by it finds the flag. The descriptor stays open
  // until the destructor, so its number can't be given to another file while a thread still uses
  // it.
  isShut_ = true;
  shutdown(socket_, SHUT_RDWR);
}

bool Wire::ReadFully(char* to, size_t size) {
  while (size > 0) {
    // After ShutDown() nothing more is read. The client sends unanswered requests again elsewhere,
    // and an old copy that is still in this socket would undo later changes.
    if (isShut_) return false;
    if (aheadBegin_ < aheadEnd_) {
      const size_t taken = std::min(size, aheadEnd_ - aheadBegin_);
      memcpy(to, &ahead_[aheadBegin_], taken);
      aheadBegin_ += taken;
      to += taken;
      size -= taken;
      continue;
    }
    // ahead_ is empty here, so reading past it keeps the bytes in order. Large reads thus save a
    // copy; small ones fill ahead_ with whatever has arrived, maybe several frames.
    const bool direct = size >= ahead_.size();
    const ssize_t got = direct ? read(socket_, to, size) : read(socket_, &ahead_[0], ahead_.size());
    if (got < 0 && errno == EINTR) continue;
    // The end of the stream and an error look the same to the caller: no complaint is set.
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

// Returns false so that a failed check can complain and return in one statement.
bool Wire::Complain(const std::string& text) {
  complaint_ = text;
  return false;
}

bool Wire::ReadSection(size_t size, std::string* section) {
  section->resize(size);
  return ReadFully(section->data(), size);
}

size_t Wire::PrefixLen() const {
  return findKeys_ ? SecurePrefixLen : PlainPrefixLen;
}

bool Wire::ReadPrefix(Prefix* prefix) {
  uint8_t raw[SecurePrefixLen];
  size_t totalLen;
  do {
    if (!ReadFully(reinterpret_cast<char*>(raw), PrefixLen())) return false;
    // The first byte is widened before its shift because 0x82 << 24, which MaxTotalLen allows,
    // doesn't fit in an int.
    totalLen = size_t{raw[0]} << 24 | raw[1] << 16 | raw[2] << 8 | raw[3];
  } while (totalLen == 0);
  const uint8_t* at = raw + TotalLenLen;
  if (findKeys_) {
    prefix->sealed = at[0] & 1;
    prefix->ticketLen = at[1] | at[2] << 8 | at[3] << 16;
    // Skips the four bytes of secure connections, so that the offsets below hold for both kinds.
    at += SecurePrefixLen - PlainPrefixLen;
  }
  prefix->hdrLen = at[0] << 8 | at[1];
  prefix->msgLen = at[2] | at[3] << 8 | at[4] << 16;
  prefix->hdrXor = at[5];
  prefix->msgXor = at[6];
  // On a secure connection, a ticket of 200 bytes, a header of 40 and a message of 100 give 15 - 4
  // + 200 + 40 + 100 = 351. A totalLen of 1375 then leaves 1024 bytes of bulk.
  const size_t headLen =
      PrefixLen() - TotalLenLen + prefix->ticketLen + prefix->hdrLen + prefix->msgLen;
  // Checked before any section is allocated. If totalLen could be below headLen, the subtraction
  // for bulkLen would wrap around to a huge size.
  if (prefix->ticketLen > MaxTicketLen || prefix->hdrLen < MinHdrLen ||
      prefix->hdrLen > MaxHdrLen || prefix->msgLen > MaxMsgLen || totalLen < headLen ||
      totalLen > MaxTotalLen) {
    return Complain("lengths that can't be: total " + std::to_string(totalLen) + ", ticket " +
                    std::to_string(prefix->ticketLen) + ", header " +
                    std::to_string(prefix->hdrLen) + ", message " + std::to_string(prefix->msgLen));
  }
  prefix->bulkLen = totalLen - headLen;
  return true;
}

// A frame with a bad ticket skips CheckRequest(), since its header is empty. It therefore leaves
// lastSequence_ and connid_ as they were.
bool Wire::ReadHead(Frame* request) {
  return ReadSections(request) && (request->badTicket || CheckRequest(*request));
}

bool Wire::ReadSections(Frame* frame) {
  Prefix prefix;
  std::string header;
  if (!ReadPrefix(&prefix) || !ReadSection(prefix.ticketLen, &frame->ticket) ||
      !ReadSection(prefix.hdrLen, &header) || !ReadSection(prefix.msgLen, &frame->message)) {
    return false;
  }
  // The bulk is still unread. ReadBulk() must take it before the next head is read, or its bytes
  // would pass for a prefix. This holds for frames with a bad ticket, too.
  bulkLeft_ = prefix.bulkLen;
  if (prefix.hdrXor != (prefix.sealed ? 0 : Xor(header))) {
    return Complain("wrong check byte of the header");
  }
  if (prefix.msgXor != (prefix.sealed ? 0 : Xor(frame->message))) {
    return Complain("wrong check byte of the message");
  }
  // The caller may reuse the frame. An old key would make a request in the clear look sealed to
  // CheckRequest().
  frame->key.clear();
  frame->badTicket = prefix.sealed && !UnsealHeader(frame, &header);
  // With a ticket, the caller gets the frame and can answer it; without one, the stream ends here.
  if (frame->badTicket) return !frame->ticket.empty() || Complain("sealed with an unknown key");
  if (prefix.sealed) {
    std::optional<std::string> message = Unseal(frame->key, frame->message);
    if (!message) return Complain("a message that can't be unsealed");
    frame->message = std::move(*message);
  }
  return frame->header.ParseFromString(header) || Complain("a header that isn't one");
}

// Tries the keys that are known for this frame's ticket. Keeps the right one in frame->key.
bool Wire::UnsealHeader(Frame* frame, std::string* header) {
  for (std::string& key : findKeys_(frame->ticket)) {
    // Unsealing the header is the test of a key. The message is then unsealed with the same key
    // and no other is tried.
    if (std::optional<std::string> text = Unseal(key, *header)) {
      *header = std::move(*text);
      frame->key = std::move(key);
      return true;
    }
  }
  frame->header.Clear();
  return false;
}

// Remembers the sequence and the id only after all checks have passed. lastSequence_ is 0 until
// the first request is accepted, so a request with sequence 0 is refused.
bool Wire::CheckRequest(const Frame& request) {
  const RpcHeader& header = request.header;
  if (findKeys_ && request.key.empty()) return Complain("a request in the clear");
  if (findKeys_ && !header.has_connid()) return Complain("no connection's id");
  if (lastSequence_ > 0 && !request.ticket.empty()) return Complain("a second ticket");
  if (header.version() != 1 || !header.request()) return Complain("a header of no request");
  // Gaps are fine: after 5, a 9 passes, but 5 and 4 don't.
  if (header.sequence() <= lastSequence_) return Complain("a sequence that doesn't rise");
  if (lastSequence_ > 0 && header.connid() != connid_) return Complain("another connection's id");
  lastSequence_ = header.sequence();
  connid_ = header.connid();
  return true;
}

// Call this once for each head: bulkLeft_ isn't reset, so a second call would eat into the next
// frame.
bool Wire::ReadBulk(Frame* request) {
  request->bulk.resize(bulkLeft_);
  return ReadFully(request->bulk.data(), bulkLeft_);
}

std::string Wire::EncodeHead(const Frame& frame) const {
  const bool sealed = !frame.key.empty();
  std::string header = frame.header.SerializePartialAsString();
  if (sealed) header = Seal(frame.key, header);
  const std::string sealedMessage = sealed ? Seal(frame.key, frame.message) : "";
  // The reference saves copying a message that isn't sealed. The lengths below are those after
  // sealing.
  const std::string& message = sealed ? sealedMessage : frame.message;

  std::string head;
  head.reserve(SecurePrefixLen + frame.ticket.size() + header.size() + message.size());
  // The cast keeps the lowest byte of each value, so the shifts need no masks. A length of 300
  // (0x12c) becomes 01 2c for hdrLen and 2c 01 00 for msgLen.
  const auto append = [&head](std::initializer_list<size_t> bytes) {
    for (size_t byte : bytes) head += static_cast<char>(byte);
  };
  const size_t ticketLen = frame.ticket.size();
  const size_t hdrLen = header.size();
  const size_t msgLen = message.size();
  const size_t totalLen =
      PrefixLen() - TotalLenLen + ticketLen + hdrLen + msgLen + frame.bulk.size();
  append({totalLen >> 24, totalLen >> 16, totalLen >> 8, totalLen});
  // Depends on the connection, not on `sealed`: a frame in the clear has these bytes, too, as
  // PrefixLen() counts them.
  if (findKeys_) append({sealed, ticketLen, ticketLen >> 8, ticketLen >> 16});
  append({hdrLen >> 8, hdrLen, msgLen, msgLen >> 8, msgLen >> 16});
  if (sealed) {
    append({0, 0});
  } else {
    append({Xor(header), Xor(message)});
  }
  return head.append(frame.ticket).append(header).append(message);
}

std::string Wire::Encode(const Frame& frame) const {
  return EncodeHead(frame) + frame.bulk;
}

void Wire::Write(const Frame& frame) {
  const std::string head = EncodeHead(frame);
  iovec parts[] = {Part(head), Part(frame.bulk)};
  // Taken after sealing, so that threads wait only for each other's sending. Without it, frames
  // could mix when a send is partial.
  std::lock_guard<std::mutex> hold(writeMtx_);
  SendFully(socket_, parts, frame.bulk.empty() ? 1 : 2);
}

void Wire::WriteBytes(const std::string& bytes, bool oneByOne) {
  std::lock_guard<std::mutex> hold(writeMtx_);
  // Empty `bytes` make the step 0, but then the loop doesn't run. The lock is held across all
  // steps, so no other frame gets between single bytes.
  const size_t step = oneByOne ? 1 : bytes.size();
  for (size_t sent = 0; sent < bytes.size(); sent += step) {
    iovec part = {const_cast<char*>(&bytes[sent]), step};
    SendFully(socket_, &part, 1);
  }
}

}  // namespace vorl::fs::standin
