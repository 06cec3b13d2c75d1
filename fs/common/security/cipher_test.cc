/*
 * Tests Cipher against a fixed ciphertext, against its own output under various cuts, and against
 * changed data, wrong keys and bad sizes. The fixture holds a cipher with the key bytes 0 to 31,
 * and its helpers cut texts into small vectors so that text and tag cross their borders. Two more
 * tests cover the IV counter of the thread, which SetNextIV overwrites to make results
 * predictable. The order matters for the first test, which needs a process whose counter hasn't
 * started.
 */
#include "fs/common/security/cipher.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <numeric>
#include <string>
#include <vector>

#include "fs/common/fork_testing.h"
#include "fs/common/random.h"
#include "fs/common/security/security_testing.h"

namespace vorl::fs {
namespace {

// Wraps after 255, so long texts repeat every 256 bytes.
std::string Count(uint8_t from, int length) {
  std::string bytes(length, 0);
  std::iota(bytes.begin(), bytes.end(), from);
  return bytes;
}

// Writes into the thread's own counter, whose value the next encryption on this thread uses as its
// IV.
void SetNextIV(const std::string& iv) {
  iv.copy(reinterpret_cast<char*>(GetThreadSpecificIV()), 16);
}

// Cuts `bytes` into vectors. The first one has `first` bytes, all others have
// `rest`.
std::vector<iovec> Cut(std::string* bytes, size_t first, size_t rest) {
  std::vector<iovec> cut;
  for (size_t at = 0, size = first; at < bytes->size(); at += size, size = rest) {
    // The last vector gets only what is left: 35 bytes cut by 17 and 7 give 17, 7, 7 and 4.
    cut.push_back({bytes->data() + at, std::min(size, bytes->size() - at)});
  }
  return cut;
}

class CipherTest : public ::testing::Test {
 protected:
  CipherTest() { EXPECT_EQ(0, cipher_.SetKey(MakeKey(Count(0, 32)))); }

  // Encrypts from vectors of seven bytes into such vectors. Only the first
  // output vector is longer, for it has to hold the IV.
  std::string EncryptCut(std::string plain) {
    std::string out(plain.size() + 32, 0);
    // 17 is the IV and one byte of ciphertext, the least that Decrypt accepts in a first vector.
    const std::vector<iovec> from = Cut(&plain, 7, 7), to = Cut(&out, 17, 7);
    int length = -1;
    EXPECT_EQ(0, cipher_.Encrypt(from.data(), from.size(), to.data(), to.size(), &length));
    EXPECT_EQ(out.size(), length);
    return out;
  }

  int Decrypt(std::string sealed, std::string* plain) {
    plain->assign(sealed.size() - 32, 0);
    const std::vector<iovec> from = Cut(&sealed, 17, 5), to = Cut(plain, 7, 7);
    int length = -1;
    const int err = cipher_.Decrypt(from.data(), from.size(), to.data(), to.size(), &length);
    // On failure `length` must keep its -1, for Decrypt sets it only when it succeeds.
    EXPECT_EQ(err ? -1 : plain->size(), length);
    return err;
  }

  Cipher cipher_;
};

// The first test here, for others would start the counter of this process.
TEST(IvCounter, StartsInAForkedChildThoughItsParentWasJustStartingIt) {
  for (int i = 0; i < 5; ++i) {
    const pid_t process = fork();
    // _exit keeps the child from running the exit handlers and the remaining tests of its parent.
    if (process == 0) _exit(ForkDuring([] { GetThreadSpecificIV(); }) != 0);
    int status;
    ASSERT_EQ(process, waitpid(process, &status, 0));
    EXPECT_EQ(0, status);
  }
}

TEST_F(CipherTest, WritesWhatPeersRead) {
  const std::string golden =
      "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeffd9037fb0ba3ff2a485864f02eee7f2959bf71b";
  SetNextIV(Count(0xf0, 16));
  EXPECT_EQ(golden, Hex(EncryptCut("abc")));

  std::string section = std::string(16, 0) + "abc" + std::string(16, 0);
  // The first encryption moved the counter on, so it is set back to get the same bytes again.
  SetNextIV(Count(0xf0, 16));
  EXPECT_EQ(0, cipher_.EncryptSection(reinterpret_cast<uint8_t*>(section.data()), section.size()));
  EXPECT_EQ(golden, Hex(section));
}

TEST_F(CipherTest, CutsMakeNoDifference) {
  for (int size : {1, 6, 7, 8, 16, 100, 1000, 8192}) {
    const std::string plain = Count(size, size);
    std::string sealed = EncryptCut(plain), back;
    EXPECT_EQ(0, Decrypt(sealed, &back)) << size;
    EXPECT_EQ(plain, back);
    StringRef same;
    // Decrypt above got a copy, so `sealed` still holds the ciphertext for this second way.
    EXPECT_EQ(
        0, cipher_.DecryptSection(reinterpret_cast<uint8_t*>(sealed.data()), sealed.size(), &same));
    EXPECT_EQ(plain, same.view());
  }
}

TEST_F(CipherTest, NoticesEveryChange) {
  const std::string sealed = EncryptCut("abc");
  std::string plain;
  for (size_t i = 0; i < sealed.size(); ++i) {
    std::string changed = sealed;
    // Flips one bit in each of the 35 bytes in turn, and so touches the IV, the ciphertext and the
    // tag.
    changed[i] ^= 1;
    EXPECT_EQ(EINVAL, Decrypt(changed, &plain)) << "byte " << i;
  }
}

TEST_F(CipherTest, AnotherKeyMayBeTriedOnASection) {
  std::string section = EncryptCut("for the next key");
  auto* bytes = reinterpret_cast<uint8_t*>(section.data());
  StringRef plain;
  ASSERT_EQ(0, cipher_.SetKey(MakeKey(Count(1, 32))));
  // This failure has to restore the section, or the right key below would fail as well.
  EXPECT_EQ(EINVAL, cipher_.DecryptSection(bytes, section.size(), &plain));
  ASSERT_EQ(0, cipher_.SetKey(MakeKey(Count(0, 32))));
  EXPECT_EQ(0, cipher_.DecryptSection(bytes, section.size(), &plain));
  EXPECT_EQ("for the next key", plain.view());

  // These sizes are too short for IV and tag and are refused before any byte is read.
  for (size_t size = 1; size < 32; ++size) {
    EXPECT_EQ(EINVAL, cipher_.DecryptSection(bytes, size, &plain)) << size;
  }
  EXPECT_EQ(0, cipher_.DecryptSection(bytes, 0, &plain));
  EXPECT_TRUE(plain.empty());
}

TEST_F(CipherTest, RefusesWhatItCantDo) {
  std::string memory(100, 0);
  struct Case {
    const char* what;
    std::vector<iovec> in, out;
    int encrypt, decrypt;
  };
  char* const m = memory.data();
  // Each case gives the input, the output and the answers of Encrypt and Decrypt. 50 bytes need 82
  // when encrypted, so 81 are too few; decrypted they give 18, so 17 are too few. In the case of
  // the cut IV the totals suffice, 66 + 32 against 100, so that only the cut can be the reason.
  const Case kCases[] = {
      {"nothing", {{m, 0}}, {{m, 0}}, 0, 0},
      {"one byte short", {{m, 50}}, {{m, 81}}, ENOSPC, EINVAL},
      {"one byte short for the plain text", {{m, 50}}, {{m, 17}}, ENOSPC, ENOSPC},
      {"no memory", {{m, 50}, {nullptr, 1}}, {{m, 100}}, EINVAL, EINVAL},
      {"no memory for the output", {{m, 50}}, {{nullptr, 100}}, EINVAL, EINVAL},
      {"an IV that is cut", {{m, 16}, {m, 50}}, {{m, 15}, {m, 85}}, EINVAL, EINVAL},
      {"more than 256 MiB", {{m, (256 << 20) + 1}}, {{m, 100}}, E2BIG, ENOSPC},
  };
  for (const Case& c : kCases) {
    int length = 0;
    EXPECT_EQ(c.encrypt,
              cipher_.Encrypt(c.in.data(), c.in.size(), c.out.data(), c.out.size(), &length))
        << c.what;
    EXPECT_EQ(c.decrypt,
              cipher_.Decrypt(c.in.data(), c.in.size(), c.out.data(), c.out.size(), &length))
        << c.what;
    EXPECT_EQ(0, length);
  }
  // Claims far more than the 100 bytes behind `m`, which works only because the sizes are refused
  // before any data is read.
  const iovec large = {m, (256 << 20) + 1}, small = {m, 100};
  int length;
  // With `encryptAll` the size passes the limit, and the short output is what fails.
  EXPECT_EQ(ENOSPC, cipher_.Encrypt(&large, 1, &small, 1, &length, true));
  EXPECT_EQ(EINVAL, cipher_.SetKey(MakeKey(Count(0, 31))));
  EXPECT_EQ(EINVAL, Cipher().Encrypt(&small, 1, &small, 1, &length));
}

TEST(IvCounter, GrowsWithTheDataAndIsNoLoopForAForkedChild) {
  struct Case {
    uint32_t length;
    const char* from;
    const char* to;
  };
  // The step depends on the length: 1 for no data, 0x100 for one byte and 0x10000 for 300 bytes.
  // The second case carries into higher bytes, and the last one wraps around at the top without
  // touching the low byte.
  const Case kCases[] = {
      {0, "000000000000000000000000000000ff", "00000000000000000000000000000100"},
      {1, "00000000000000000000000012ffff34", "00000000000000000000000013000034"},
      {300, "00000000000000000000000000000000", "00000000000000000000000000010000"},
      {1, "ffffffffffffffffffffffffffffff07", "00000000000000000000000000000007"},
  };
  for (const Case& c : kCases) {
    std::string from;
    for (int i = 0; i < 16; ++i) from += std::stoi(std::string(c.from + 2 * i, 2), nullptr, 16);
    SetNextIV(from);
    std::string iv(16, 0);
    GetAndUpdateIV(reinterpret_cast<uint8_t*>(iv.data()), c.length);
    // The caller gets the counter as it was before the step.
    EXPECT_EQ(c.from, Hex(iv));
    EXPECT_EQ(c.to, Hex(std::string(reinterpret_cast<char*>(GetThreadSpecificIV()), 16)));
  }

  const std::string mine(reinterpret_cast<char*>(GetThreadSpecificIV()), 16);
  // A child that went on with its parent's counter would use the same IVs, which GCM doesn't
  // forgive under one key. It exits with 1 if its counter equals the parent's.
  const pid_t child = fork();
  if (child == 0)
    _exit(mine.compare(0, 16, reinterpret_cast<char*>(GetThreadSpecificIV()), 16) == 0);
  int status;
  ASSERT_EQ(child, waitpid(child, &status, 0));
  EXPECT_EQ(0, status);
  EXPECT_EQ(mine, std::string(reinterpret_cast<char*>(GetThreadSpecificIV()), 16));
}

}  // namespace
}  // namespace vorl::fs
