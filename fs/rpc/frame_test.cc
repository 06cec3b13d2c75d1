/*
 * Tests frames from both ends: they are built with SetMessage and SetHeader, drained through Rest
 * and Advance, and taken apart again with FramePrefix and the header functions. Two frames given
 * as hex pin the byte layout, for a round trip alone wouldn't notice if both directions changed
 * together. The other tests cover limits, short writes, and repeated transmission with new keys
 * and tickets. Written plays the part of the socket.
 */
#include "fs/rpc/frame.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "fs/proto/common.pb.h"

namespace vorl::fs {
namespace {

std::string Hex(const std::string& bytes) {
  std::string hex;
  // Unsigned, since bytes from 0x80 on could otherwise give a negative index.
  for (unsigned char c : bytes) {
    hex += "0123456789abcdef"[c >> 4];
    hex += "0123456789abcdef"[c & 15];
  }
  return hex;
}

std::string FromHex(const std::string& hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) bytes += std::stoi(hex.substr(i, 2), nullptr, 16);
  return bytes;
}

const uint8_t* Bytes(const std::string& s) {
  return reinterpret_cast<const uint8_t*>(s.data());
}

// Answers all bytes of the frame, which are taken out of it in steps of at most `step` bytes.
std::string Written(OutgoingFrame* frame, uint64_t step = UINT64_MAX) {
  // A frame can have more pieces than these three vectors, so the loop asks Rest again after each
  // Advance. Cutting `some` down to `step` imitates a socket that takes only part of what it is
  // offered.
  std::string out;
  while (frame->left() > 0) {
    iovec iov[3];
    uint64_t bytes = 0;
    const int count = frame->Rest(iov, 3, &bytes);
    std::string some;
    for (int i = 0; i < count; ++i)
      some.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
    EXPECT_EQ(some.size(), bytes);
    some.resize(std::min<uint64_t>(some.size(), step));
    frame->Advance(some.size());
    out += some;
  }
  return out;
}

// The values are fixed, so the section has the same 23 bytes each time, which WritesAKnownRequest
// relies on.
RpcHeader Header() {
  RpcHeader hdr;
  hdr.set_version(1);
  hdr.set_epoch(1);
  hdr.set_program_proc(RadaProgramId << 16 | 3);
  hdr.set_sequence(1);
  hdr.set_callid(1);
  hdr.set_request(true);
  hdr.set_connid(1);
  hdr.set_flags(11);
  return hdr;
}

Key Message(const std::string& key) {
  Key msg;
  msg.set_key(key);
  return msg;
}

// The single vector becomes the message. The frame has 11 + 23 + 2 = 36 bytes, so totalLen is 32,
// or 0x20, and the message's check byte is 08 ^ 05 = 0d.
TEST(Frame, WritesAKnownRequest) {
  iovec msg = {const_cast<char*>("\x08\x05"), 2};
  OutgoingFrame frame;
  ASSERT_EQ(frame.SetMessage(nullptr, 1, &msg), 0);
  ASSERT_EQ(frame.SetHeader(Header()), 0);
  EXPECT_EQ(Hex(Written(&frame)),
            "000000200017020000e10d080115010000001d03002909200128013001600190010b0805");
}

// A totalLen of 0x21 means 37 bytes in all. Less 11 for the prefix, 20 for the header and 2 for
// the message, 4 bytes of bulk data remain.
TEST(Frame, ReadsAKnownReply) {
  const std::string reply =
      FromHex("0000002100140200007a08080115010000001d030029092001280130006001080044415441");
  const FramePrefix prefix = FramePrefix::Read(false, Bytes(reply));
  ASSERT_EQ(prefix.Check(false), FramePrefix::Fault::None);
  RpcHeader hdr;
  ASSERT_TRUE(ValidateRpcHeader(prefix, Bytes(reply) + PlainPrefixLen, &hdr));
  EXPECT_FALSE(hdr.request());
  EXPECT_EQ(hdr.program_proc(), 2345u << 16 | 3);
  EXPECT_EQ(prefix.msgLen, 2u);
  EXPECT_EQ(prefix.BulkLen(false), 4u);

  // Each bit of the header section counts.
  for (size_t i = 0; i < prefix.hdrLen; ++i) {
    std::string damaged = reply;
    // One flipped bit changes the section's XOR, so the check byte refuses it before anything is
    // parsed.
    damaged[PlainPrefixLen + i] ^= 1;
    EXPECT_FALSE(ValidateRpcHeader(prefix, Bytes(damaged) + PlainPrefixLen, &hdr)) << i;
  }
}

TEST(Frame, HeaderNeedsItsFields) {
  // The check byte is right here, so that a refusal comes from the header's fields.
  const auto reads = [](const RpcHeader& hdr) {
    const std::string section = hdr.SerializePartialAsString();
    FramePrefix prefix;
    prefix.hdrLen = section.size();
    prefix.hdrXor = ComputeXor(Bytes(section), section.size());
    RpcHeader out;
    return ValidateRpcHeader(prefix, Bytes(section), &out);
  };
  EXPECT_TRUE(reads(Header()));
  RpcHeader hdr = Header();
  hdr.clear_callid();
  EXPECT_FALSE(reads(hdr));
  hdr = Header();
  hdr.set_version(2);
  EXPECT_FALSE(reads(hdr));
}

// The lengths and check bytes use each value from 01 to 0d once, so a swapped byte shows.
// ticketLen has to fit into two bytes, because Read ignores the third.
TEST(Frame, PrefixHasBothForms) {
  FramePrefix prefix;
  prefix.totalLen = 0x01020304;
  prefix.ticketLen = 0x0506;
  prefix.hdrLen = 0x0708;
  prefix.msgLen = 0x090a0b;
  prefix.hdrXor = 0x0c;
  prefix.msgXor = 0x0d;
  prefix.encryptMsg = true;
  for (bool secure : {false, true}) {
    std::string bytes(FramePrefix::Size(secure), 0);
    prefix.Write(secure, reinterpret_cast<uint8_t*>(bytes.data()));
    EXPECT_EQ(Hex(bytes), secure ? "01020304010605000708"
                                   "0b0a090c0d"
                                 : "010203040708"
                                   "0b0a090c0d");
    const FramePrefix back = FramePrefix::Read(secure, Bytes(bytes));
    EXPECT_EQ(back.totalLen, prefix.totalLen);
    EXPECT_EQ(back.ticketLen, secure ? prefix.ticketLen : 0);
    EXPECT_EQ(back.hdrLen, prefix.hdrLen);
    EXPECT_EQ(back.msgLen, prefix.msgLen);
    EXPECT_EQ(back.hdrXor, prefix.hdrXor);
    EXPECT_EQ(back.msgXor, prefix.msgXor);
    EXPECT_EQ(back.encryptMsg, secure);
  }
}

TEST(Frame, ChecksWhatPeersSend) {
  using Fault = FramePrefix::Fault;
  // totalLen counts 7 bytes of a plain prefix and 11 of a secure one. The secure frame that fits
  // has 101 + 4 = 105 bytes and needs 15 + 40 + 20 + 30 = 105, so one more byte of ticket is too
  // much. A received msgLen may be 0xffffff, one more than SetMessage allows.
  const struct {
    const char* what;
    uint32_t totalLen, ticketLen, hdrLen, msgLen;
    bool secure;
    Fault fault;
  } kCases[] = {
      {"shorter than any frame", 11, 0, 10, 0, false, Fault::TotalLen},
      {"longer than any frame", MaxTotalLen + 1, 0, 10, 0, false, Fault::TotalLen},
      {"the longest frame", MaxTotalLen, 0, 150, 0xffffff, false, Fault::None},
      {"header too short", 100, 0, 9, 0, false, Fault::HdrLen},
      {"header too long", 1000, 0, 151, 0, false, Fault::HdrLen},
      {"no bulk data", 7 + 20 + 30, 0, 20, 30, false, Fault::None},
      {"message one byte too long", 7 + 20 + 30, 0, 20, 31, false, Fault::Sections},
      {"sections fill what totalLen counts of the prefix", 50, 0, 20, 30, false, Fault::Sections},
      {"secure, no bulk data", 11 + 40 + 20 + 30, 40, 20, 30, true, Fault::None},
      {"secure, ticket one byte too long", 11 + 40 + 20 + 30, 41, 20, 30, true, Fault::Sections},
  };
  for (const auto& c : kCases) {
    FramePrefix prefix;
    prefix.totalLen = c.totalLen;
    prefix.ticketLen = c.ticketLen;
    prefix.hdrLen = c.hdrLen;
    prefix.msgLen = c.msgLen;
    EXPECT_EQ(prefix.Check(c.secure), c.fault) << c.what;
  }
}

TEST(Frame, WritesInAnySteps) {
  // The empty vector must not stop the writing, and `c` alone is longer than the largest step.
  std::string a = "some", b = "bulk data", c(5000, 'x');
  const iovec data[] = {
      {a.data(), a.size()}, {nullptr, 0}, {b.data(), b.size()}, {c.data(), c.size()}};
  for (size_t msgSize : {0, 100, 5000}) {
    const Key msg = Message(std::string(msgSize, 'm'));
    OutgoingFrame frame;
    ASSERT_EQ(frame.SetMessage(&msg, 4, data), 0);
    ASSERT_EQ(frame.SetHeader(Header()), 0);
    const std::string whole = Written(&frame);
    const FramePrefix prefix = FramePrefix::Read(false, Bytes(whole));
    EXPECT_EQ(prefix.totalLen + 4, whole.size());
    EXPECT_EQ(prefix.BulkLen(false), a.size() + b.size() + c.size());
    EXPECT_EQ(whole.substr(PlainPrefixLen + prefix.hdrLen), msg.SerializeAsString() + a + b + c);

    // The frame is sent again on another connection, whose socket takes `step` bytes at once.
    for (uint64_t step : {1, 7, 4096}) {
      // SetHeader has to rewind both the head and the vectors, without another SetMessage.
      ASSERT_EQ(frame.SetHeader(Header()), 0);
      EXPECT_EQ(Written(&frame, step), whole) << msgSize << " in steps of " << step;
    }
  }
}

std::shared_ptr<Cipher> CipherFor(char byte) {
  Key key;
  key.set_key(std::string(Cipher::KeyLen, byte));
  auto cipher = std::make_shared<Cipher>();
  cipher->SetKey(key);
  return cipher;
}

TEST(Frame, IsEncryptedAnewForEachConnection) {
  std::string bulk = "bulk data";
  for (size_t msgSize : {0, 100, 500, 5000}) {
    for (bool raw : {false, true}) {
      const Key msg = Message(std::string(msgSize, 'm'));
      std::string text = msg.SerializeAsString();
      // If `raw`, the message is the only vector and there is no bulk data. Seal then has to copy
      // it into the frame.
      const iovec data[] = {{raw ? text.data() : bulk.data(), raw ? text.size() : bulk.size()}};
      OutgoingFrame frame;
      ASSERT_EQ(frame.SetMessage(raw ? nullptr : &msg, 1, data), 0);
      // One frame serves all passes, so each must undo the encryption of the one before. With
      // msgSize 500 the message has 503 bytes: it fits into tmpArea_ without a ticket, but moves
      // to the heap for one of 100 bytes. After 3000, the ticket of 0 finds more head room than it
      // needs.
      for (size_t ticketLen : {0, 100, 3000, 0, 65535}) {
        SCOPED_TRACE(testing::Message() << msgSize << ' ' << raw << ' ' << ticketLen);
        // The low byte of ticketLen fills the key, such as 184 for 3000, so the key changes from
        // pass to pass.
        const std::shared_ptr<Cipher> cipher = CipherFor(ticketLen);
        const std::string ticket(ticketLen, 't');
        const FrameSeal seal = {cipher, StringRef(ticket)};
        ASSERT_EQ(frame.SetHeader(Header(), &seal), 0);
        std::string whole = Written(&frame, 50);
        const FramePrefix prefix = FramePrefix::Read(true, Bytes(whole));
        ASSERT_EQ(prefix.Check(true), FramePrefix::Fault::None);
        EXPECT_TRUE(prefix.encryptMsg);
        EXPECT_EQ(prefix.hdrXor | prefix.msgXor, 0);
        EXPECT_EQ(whole.substr(SecurePrefixLen, prefix.ticketLen), ticket);
        auto* section = reinterpret_cast<uint8_t*>(&whole[SecurePrefixLen + ticketLen]);
        StringRef plain;
        RpcHeader hdr;
        ASSERT_EQ(cipher->DecryptSection(section, prefix.hdrLen, &plain), 0);
        EXPECT_TRUE(ParseRpcHeader(plain, &hdr));
        section += prefix.hdrLen;
        ASSERT_EQ(cipher->DecryptSection(section, prefix.msgLen, &plain), 0);
        EXPECT_EQ(plain.ToString(), text);
        EXPECT_EQ(whole.substr(whole.size() - prefix.BulkLen(true)), raw ? "" : bulk);
      }
    }
  }
}

TEST(Frame, KeepsTheAddressThatThePeerSees) {
  // 1 is the first address, 7 is tried with the smaller limit for encryption, 32 is the last and
  // has to move forward at each removal, and 99 isn't in the list and mustn't be added.
  for (uint32_t seen : {1u, 7u, 32u, 99u}) {
    RpcHeader hdr = Header();
    for (uint32_t i = 1; i <= 32; ++i) hdr.add_ipaddr(i << 28 | i);
    const bool encrypted = seen == 7;
    LimitHeader(&hdr, seen << 28 | seen, encrypted);
    const size_t len = hdr.ByteSizeLong() + (encrypted ? Cipher::Overhead : 0);
    EXPECT_LE(len, MaxHdrLen);
    // No more is removed than necessary: if the last address to go took up to 6 bytes, a length of
    // at least 151 came down to no less than 145.
    EXPECT_GT(len, MaxHdrLen - 6);
    const auto& ips = hdr.ipaddr();
    EXPECT_EQ(std::count(ips.begin(), ips.end(), seen << 28 | seen), seen <= 32) << seen;
  }
}

TEST(Frame, RefusesWhatReceiversWould) {
  OutgoingFrame frame;
  // The required fields are missing. 7 is E2BIG, the same answer as for a message that is too
  // long.
  EXPECT_EQ(frame.SetMessage(&RpcHeader::default_instance()), 7);
  // The key's tag and length take 5 bytes.
  const Key longest = Message(std::string(0xfffffe - 5, 'k'));
  // This one has exactly MaxMsgLen bytes when serialized, and the next has one more.
  EXPECT_EQ(frame.SetMessage(&longest), 0);
  const Key tooLong = Message(std::string(0xfffffe - 4, 'k'));
  EXPECT_EQ(frame.SetMessage(&tooLong), 7);
  std::string bytes(0xffffff, 'v');
  const iovec vector = {bytes.data(), bytes.size()};
  EXPECT_EQ(frame.SetMessage(nullptr, 1, &vector), 7);

  const std::string ticket(MaxTicketLen + 1, 't');
  const FrameSeal seal = {CipherFor('k')}, longTicket = {seal.cipher, StringRef(ticket)};
  EXPECT_EQ(frame.SetMessage(&longest), 0);
  EXPECT_EQ(frame.SetHeader(Header(), &seal), 7) << "encrypted it is longer";
  // Without a message, only the ticket of 65536 bytes can cause the refusal that follows.
  EXPECT_EQ(frame.SetMessage(nullptr), 0);
  EXPECT_EQ(frame.SetHeader(Header(), &longTicket), 7);
  RpcHeader hdr = Header();
  while (hdr.ByteSizeLong() <= MaxHdrLen) hdr.add_ipaddr(0x7f000001);
  // SetHeader doesn't shorten the header itself. Without LimitHeader, more than 150 bytes end in
  // HeaderFault.
  EXPECT_EQ(frame.SetHeader(hdr), 3);
}

}  // namespace
}  // namespace vorl::fs
