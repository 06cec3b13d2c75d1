#include "fs/rpc/compression.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <thread>

#include "fs/common/compress/compression_type.h"
#include "fs/common/compress/compressor.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

// Starts an operation and answers the code that its callback gets, which must run on this thread.
// `atOnce` tells whether it ran before `start` returned.
template <class Start>
int Await(Start start, bool* atOnce = nullptr) {
  struct Outcome {
    std::thread::id caller = std::this_thread::get_id();
    int err = -1000;
  } outcome;
  CompressionWA wa;
  const auto done = [](void* arg, int err) {
    auto* outcome = static_cast<Outcome*>(arg);
    EXPECT_EQ(std::this_thread::get_id(), outcome->caller);
    outcome->err = err;
  };
  start(done, &outcome, &wa);
  if (atOnce) *atOnce = outcome.err != -1000;
  while (outcome.err == -1000) GlobalDispatch::Dispatch(false);
  return outcome.err;
}

// Only one Compression object of a process may have threads.
Compression& WithThreads() {
  static Compression compression;
  GlobalDispatch::SetMyCpuQid(CpuQ_IOMgr, 0);
  EXPECT_EQ(compression.Initialize(10), 0);
  return compression;
}

TEST(Compression, LeavesLargeWorkToAnotherThread) {
  Compression inLine;
  Compression& withThreads = WithThreads();
  constexpr size_t Small = Compression::MinLenForCtxSwitch;
  const struct {
    const char* what;
    Compression* compression;
    size_t size;
    bool atOnce;
  } kCases[] = {
      {"small", &withThreads, Small, true},
      {"large", &withThreads, Small + 1, false},
      {"large, without threads", &inLine, Small + 1, true},
  };
  Key key;
  key.set_key(std::string(32, 'k'));
  for (const auto& c : kCases) {
    std::string plain(c.size, 'p'), secret(c.size + 32, ' ');
    const iovec from = {plain.data(), plain.size()}, to = {secret.data(), secret.size()};
    int size = 0;
    bool atOnce = false;
    const auto encrypt = [&](auto... end) {
      c.compression->EncryptDecryptCommon(true, &key, &from, 1, &to, 1, &size, end...);
    };
    EXPECT_EQ(Await(encrypt, &atOnce), 0) << c.what;
    EXPECT_EQ(atOnce, c.atOnce) << c.what;
  }

  std::thread::id worker;
  const auto work = [&] {
    worker = std::this_thread::get_id();
    return 7;
  };
  EXPECT_EQ(Await([&](auto... end) { withThreads.RunWorker(work, end...); }), 7);
  EXPECT_NE(worker, std::this_thread::get_id());
}

TEST(Compression, DoesTheSameWithAndWithoutThreads) {
  Compression inLine;
  Compression& withThreads = WithThreads();
  for (Compression* compression : {&inLine, &withThreads}) {
    SCOPED_TRACE(compression == &inLine ? "in line" : "with threads");
    const std::string block(CompressChunkSize, 'b');
    std::string packed(CompressChunkSize, ' ');
    iovec in = {packed.data(), packed.size()};
    uint16_t length = 0;
    uint32_t crc = 0;
    EXPECT_EQ(Await([&](auto... end) {
                compression->Compress(CompressionType::LZ4, block.data(), block.size(), &in, 1,
                                      &length, &crc, end...);
              }),
              0);
    iovec halves[] = {{packed.data(), 8}, {packed.data() + 8, length - 8u}};
    std::string out(CompressChunkSize, ' ');
    const auto unpack = [&](uint32_t sum) {
      return Await([&](auto... end) {
        compression->DecompressAndVerifyCRC(CompressionType::LZ4, halves, 2, out.data(), out.size(),
                                            sum, end...);
      });
    };
    EXPECT_EQ(unpack(crc + 1), EBADE);
    EXPECT_EQ(out, std::string(CompressChunkSize, ' '));
    EXPECT_EQ(unpack(crc), 0);
    EXPECT_EQ(out, block);
    EXPECT_EQ(Await([&](auto... end) {
                compression->Decompress(CompressionType::OFF, halves, 2, out.data(), out.size(),
                                        end...);
              }),
              EINVAL);

    Key key;
    key.set_key(std::string(32, 'k'));
    std::string plain(1 << 20, 'p'), secret((1 << 20) + 32, ' '), again(1 << 20, ' ');
    const iovec from = {plain.data(), plain.size()}, middle = {secret.data(), secret.size()},
                to = {again.data(), again.size()};
    int size = 0;
    EXPECT_EQ(Await([&](auto... end) {
                compression->EncryptDecryptCommon(true, &key, &from, 1, &middle, 1, &size, end...);
              }),
              0);
    EXPECT_EQ(Await([&](auto... end) {
                compression->EncryptDecryptCommon(false, &key, &middle, 1, &to, 1, &size, end...);
              }),
              0);
    EXPECT_TRUE(again == plain);

    GetattrResponse message;
    message.set_status(5);
    uint8_t buffer[2];
    unsigned actual = 0;
    const auto serialize = [&](unsigned room) {
      return Await([&](auto... end) {
        compression->SerializeResponse(&message, buffer, room, &actual, end...);
      });
    };
    EXPECT_EQ(serialize(1), ENOMEM);
    EXPECT_EQ(actual, 2u);
    EXPECT_EQ(serialize(2), 0);
    EXPECT_EQ(buffer[1], 5);
  }
}

}  // namespace
}  // namespace vorl::fs
